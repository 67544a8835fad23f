/**
 * Makes the browser's profile folder ready for a start, under our own single-instance lock: what an earlier browser
 * left behind there would hang the new one or hand our window to it.
 */
import { mkdir, readFile, readlink, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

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

export async function prepareProfile(folder: string): Promise<void> {
  const settingsFolder = path.join(folder, 'Default');
  await mkdir(settingsFolder, { recursive: true });
  const settingsFile = path.join(settingsFolder, 'Preferences');
  await writeFile(settingsFile, JSON.stringify(SETTINGS), { flag: 'wx' }).catch(() => {});
  const until = Date.now() + LONGEST_END_MS;
  while ((await isInUse(folder)) && Date.now() < until) await sleep(20);
  await Promise.all(LEFTOVERS.map((name) => rm(path.join(folder, name), { force: true })));
}

/** Whether the browser named by the profile's lock ("host-pid") still runs; known on Linux only. */
async function isInUse(folder: string): Promise<boolean> {
  const owner = await readlink(path.join(folder, 'SingletonLock')).catch(() => '');
  const pid = /-(\d+)$/.exec(owner)?.[1];
  const commandLine = pid ? await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '') : '';
  return commandLine.includes(folder);
}
