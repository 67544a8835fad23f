/**
 * Other programs that write to a file. A save puts a new file in its place, and whoever has the old one open goes on
 * writing there, where nobody will ever read it.
 */

import { type BigIntStats, fstatSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { mayFail } from '../../core/app/faults.ts';

/** Null: nobody writes. "unknown": some programs let nobody see what they have open. */
export type Writer = { readonly name: string } | 'unknown' | null;

const WRITE_ONLY = 1;
const READ_AND_WRITE = 2;
const ACCESS_MODE = 3;

/** Only Linux tells. Looks at one program after the other, and lets others through in between. */
export async function writerOf(fd: number): Promise<Writer> {
  const file = fstatSync(fd, { bigint: true });
  const processes = await readdir('/proc').catch(mayFail);
  if (!processes) return 'unknown';
  let isCertain = true;
  for (const process of processes) {
    if (!/^\d+$/.test(process) || process === OWN) continue;
    try {
      if (writes(`/proc/${process}`, file)) {
        return { name: readFileSync(`/proc/${process}/comm`, 'utf8').trim() };
      }
    } catch (error) {
      // One that has ended meanwhile writes nothing.
      if (!ENDED.includes((error as NodeJS.ErrnoException).code)) isCertain = false;
    }
    await nextTurn();
  }
  return isCertain ? null : 'unknown';
}

const OWN = String(process.pid);
const ENDED: readonly unknown[] = ['ENOENT', 'ESRCH'];

function writes(process: string, { dev, ino }: BigIntStats): boolean {
  return readdirSync(`${process}/fd`).some((open) => {
    const found = statSync(`${process}/fd/${open}`, { bigint: true, throwIfNoEntry: false });
    if (found?.ino !== ino || found.dev !== dev) return false;
    const facts = readFileSync(`${process}/fdinfo/${open}`, 'latin1');
    const mode = Number.parseInt(/^flags:\s*(\d+)/m.exec(facts)?.[1] ?? '0', 8) & ACCESS_MODE;
    return mode === WRITE_ONLY || mode === READ_AND_WRITE;
  });
}
