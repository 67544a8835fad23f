/**
 * What a launch of the application opens: the files it names, counted from the folder it was started in, else where
 * reading stopped last time.
 */
import { statSync } from 'node:fs';
import path from 'node:path';
import { putBack } from '../../bigfile/replace-file.ts';
import type { WindowIntent } from '../../bridge/families/app.ts';
import { type InitialIntent, initialIntentFromArgv } from '../../core/app/open-args.ts';
import type { Launch } from '../../platform/system/instance-lock.ts';
import type { AppContext } from '../context.ts';
import { bringWindowToFront } from './front.ts';
import { fileOf } from './start-answers.ts';
import { type CreateWindow, INTENT_EMPTY } from './windows.ts';

/** A window that closes so soon after a launch has come to it was closing before: the launch wants another one. */
const ALREADY_CLOSING_MS = 500;

export type LaunchContext = Pick<AppContext, 'desktop' | 'recentFolders' | 'startMark'>;

/** What a launch opens, with absolute paths. Of several files it is only the first: a person may have selected hundreds. */
export function intentOfLaunch({ argv, cwd }: Launch): InitialIntent {
  const absolute = (file: string) => path.resolve(cwd, file);
  const intent = initialIntentFromArgv(argv, {
    allowAny: true,
    isFile: (file) => isRealFile(absolute(file)),
  });
  if (intent.kind === 'file') return { kind: 'file', path: absolute(intent.path) };
  if (intent.kind === 'diff') {
    return { kind: 'diff', pathA: absolute(intent.pathA), pathB: absolute(intent.pathB) };
  }
  return intent;
}

function isRealFile(file: string): boolean {
  try {
    putBack(file);
    return statSync(file).isFile();
  } catch {
    return false;
  }
}

/** Opens what the launch names. One that names nothing brings the application forward, or goes on where reading stopped. */
export async function openLaunch(
  context: LaunchContext,
  createWindow: CreateWindow,
  launch: Launch,
): Promise<void> {
  const { desktop, startMark } = context;
  const named = intentOfLaunch(launch);
  const open = desktop.windows();
  const [first] = open;
  if (!first) {
    const intent = named.kind === 'restore' ? await whereReadingStopped(context) : named;
    const file = fileOf(intent);
    if (file !== null) startMark.begin(file);
    createWindow(intent).onClosed(startMark.endLaunch);
    return;
  }
  // Near the last one: near the first, each would lie exactly over the one before.
  const window = named.kind === 'restore' ? first : createWindow(named, open.at(-1));
  void bringWindowToFront(window, desktop.windows);
  if (!open.includes(window)) return;
  const stop = window.onClosed(() => void openLaunch(context, createWindow, launch));
  setTimeout(stop, ALREADY_CLOSING_MS).unref();
}

async function whereReadingStopped({ recentFolders, startMark }: LaunchContext): Promise<WindowIntent> {
  const [last, unshown] = await Promise.all([recentFolders.getMostRecent(), startMark.unshownFile()]);
  if (!last) return INTENT_EMPTY;
  if (last.filePath !== null && last.filePath === unshown) {
    // Whatever becomes of the offer, no later start opens the file by itself.
    await recentFolders.recordActivity({ root: last.root });
    return { kind: 'offer', path: unshown };
  }
  return { kind: 'restore', root: last.root, filePath: last.filePath, position: last.position };
}
