/**
 * Makes the browser's profile folder ready for a start, under our own single-instance lock: what an earlier browser
 * left behind there would hang the new one or hand our window to it.
 */
import { mkdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isRecord } from '../../core/project/stored-json.ts';

const LEFTOVERS = ['SingletonLock', 'SingletonSocket', 'SingletonCookie', 'DevToolsActivePort'];
/** How long a browser takes to write its last data after its application was killed. */
const LONGEST_END_MS = 5000;

/**
 * What a new profile starts with. No switch of the command line keeps the browser from offering to translate what is
 * read, to fill in or keep what is typed, or from marking its spelling.
 */
const SETTINGS = {
  translate: { enabled: false },
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  browser: { enable_spellchecking: false },
};

/** Nobody is served yet, and the browser waits for this: no step hands over to the event loop without need. */
export async function prepareProfile(folder: string): Promise<void> {
  const settingsFile = path.join(folder, 'Default', 'Preferences');
  if (!hasSettings(settingsFile)) {
    mkdirSync(path.dirname(settingsFile), { recursive: true, mode: 0o700 });
    writeFileSync(settingsFile, JSON.stringify(SETTINGS));
  }
  const until = Date.now() + LONGEST_END_MS;
  while (isInUse(folder) && Date.now() < until) await sleep(20);
  for (const name of LEFTOVERS) rmSync(path.join(folder, name), { force: true });
}

/** A start on a full disk leaves an empty file, for which the browser would take what it thinks best ever after. */
function hasSettings(file: string): boolean {
  try {
    return isRecord(JSON.parse(readFileSync(file, 'utf8')));
  } catch {
    return false;
  }
}

/** Whether the browser named by the profile's lock ("host-pid") still runs; known on Linux only. */
function isInUse(folder: string): boolean {
  try {
    const owner = readlinkSync(path.join(folder, 'SingletonLock'));
    const pid = /-(\d+)$/.exec(owner)?.[1];
    return pid !== undefined && readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(folder);
  } catch {
    // No lock, or no such process any more.
    return false;
  }
}
