/**
 * Keeps a run from the sources and an installed one apart: each has a name and a user-data folder of its own, so that
 * nothing of one leaks into the other.
 */
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';

const SUFFIXES = { dev: '-dev', stable: '' } as const;

export type ChannelId = keyof typeof SUFFIXES;
const CHANNEL_IDS = Object.keys(SUFFIXES) as readonly ChannelId[];

/** Lies beside the built main script in a packaged build. */
const PACKAGED_MARKER = 'packaged';
const USER_DATA_FLAG = '--user-data-dir=';

type Env = Readonly<Record<string, string | undefined>>;

export interface Build {
  readonly packaged: boolean;
  readonly version: string;
  /** The folder of the built main script; the page's files lie below it. */
  readonly folder: string;
}

/** What runs, where it keeps its data, and from where it was started. */
export interface Run extends Build {
  readonly channel: ChannelId;
  readonly name: string;
  readonly userDataDir: string;
  /** The command line names that folder. */
  readonly userDataNamed: boolean;
}

export function readBuild(folder: string): Build {
  const { version } = JSON.parse(readFileSync(path.join(folder, '../package.json'), 'utf8'));
  return { packaged: existsSync(path.join(folder, PACKAGED_MARKER)), version, folder };
}

/** KOVI_CHANNEL runs the sources with the installed build's data, to chase a fault that only that one shows. */
export function detectChannel({ packaged }: Pick<Build, 'packaged'>, env: Env = process.env): ChannelId {
  const named = env.KOVI_CHANNEL;
  if (!named) return packaged ? 'stable' : 'dev';
  const channel = CHANNEL_IDS.find((id) => id === named);
  if (!channel) throw new Error(`KOVI_CHANNEL 值非法：${named}。可选：${CHANNEL_IDS.join(' / ')}`);
  return channel;
}

/** A user-data folder named on the command line always wins. */
export function applyChannel(
  build: Build,
  channel: ChannelId,
  argv: readonly string[] = process.argv,
  appDataDir = systemAppDataDir(),
): Run {
  const name = `kovi-reader${SUFFIXES[channel]}`;
  const named = argv.find((argument) => argument.startsWith(USER_DATA_FLAG))?.slice(USER_DATA_FLAG.length);
  const userDataDir = named ? path.resolve(named) : path.join(appDataDir, name);
  return { ...build, channel, name, userDataDir, userDataNamed: Boolean(named) };
}

/** Where the system keeps what programs store for this person. */
function systemAppDataDir(platform = process.platform, env: Env = process.env): string {
  if (platform === 'win32') return env.APPDATA || path.join(homedir(), 'AppData', 'Roaming');
  if (platform === 'darwin') return path.join(homedir(), 'Library', 'Application Support');
  return env.XDG_CONFIG_HOME || path.join(homedir(), '.config');
}
