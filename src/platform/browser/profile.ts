/**
 * Makes the browser's profile folder ready for a start, under our own single-instance lock: what an earlier browser
 * left behind there would hang the new one or hand our window to it.
 */
import { mkdir, readFile, readlink, rm } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

const LEFTOVERS = ['SingletonLock', 'SingletonSocket', 'SingletonCookie', 'DevToolsActivePort'];
/** How long a browser takes to write its last data after its application was killed. */
const LONGEST_END_MS = 5000;

export async function prepareProfile(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true });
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
