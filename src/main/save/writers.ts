/**
 * Other programs that write to a file. A save puts a new file in its place, and whoever has the old one open goes on
 * writing there, where nobody will ever read it.
 */

import { readdirSync, readFileSync, readlinkSync, statSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { versionOfOpen } from '../../bigfile/file-version.ts';
import { mayFail } from '../../core/app/faults.ts';
import type { FileVersion } from '../../core/app/file-version.ts';

/** Null: nobody writes. "unknown": some programs let nobody see what they have open. */
export type Writer = { readonly name: string } | 'unknown' | null;

const WRITE_ONLY = 1;
const READ_AND_WRITE = 2;
const ACCESS_MODE = 3;

/** Only Linux tells. Looks at one program after the other, and lets others through in between. */
export async function writerOf(fd: number): Promise<Writer> {
  // Elsewhere a folder of this name is somebody's own.
  if (process.platform !== 'linux') return 'unknown';
  const file = { ...versionOfOpen(fd), number: openFile('/proc/self', `${fd}`)?.number };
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

interface SoughtFile extends FileVersion {
  readonly number: string | undefined;
}

function writes(process: string, { device, inode, number }: SoughtFile): boolean {
  return readdirSync(`${process}/fd`).some((open) => {
    const facts = openFile(process, open);
    if (!facts?.isWritten || facts.number !== number) return false;
    const found = statSync(`${process}/fd/${open}`, { bigint: true, throwIfNoEntry: false });
    return found?.ino === inode && found.dev === device;
  });
}

/**
 * What the system itself knows of an open file, without asking the file's disk: a share that hangs would hold up the save of any
 * other file. Null for what is no file, and for one that was closed just now. `number`: that of the inode; old systems don't tell.
 */
function openFile(process: string, open: string) {
  try {
    if (!readlinkSync(`${process}/fd/${open}`).startsWith('/')) return null;
    const facts = readFileSync(`${process}/fdinfo/${open}`, 'utf8');
    const mode = Number.parseInt(/^flags:\s*(\d+)/m.exec(facts)?.[1] ?? '0', 8) & ACCESS_MODE;
    const isWritten = mode === WRITE_ONLY || mode === READ_AND_WRITE;
    return { isWritten, number: /^ino:\s*(\d+)/m.exec(facts)?.[1] };
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    return null;
  }
}
