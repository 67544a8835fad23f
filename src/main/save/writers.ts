/**
 * Other programs that write to a file. A save puts a new file in its place, and whoever has the old one open goes on
 * writing there, where nobody will ever read it.
 */

import {
  appendFileSync,
  type BigIntStats,
  fstatSync,
  readdirSync,
  readFileSync,
  readSync,
  statSync,
} from 'node:fs';
import { readdir } from 'node:fs/promises';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { LentFile } from '../../bigfile/line-index.ts';
import { mayFail } from '../../core/app/faults.ts';
import { PathMap } from '../../core/project/path-map.ts';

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

const PIECE_BYTES = 1024 * 1024;

/**
 * What a program has appended in the moment in which the file was replaced stands in the old one, and belongs behind the new
 * one. Answers how much of the old file is taken up.
 */
export function carryOver({ fd, size }: Pick<LentFile, 'fd' | 'size'>, path: string): number {
  let from = size;
  for (let left = fstatSync(fd).size - from; left > 0; left = fstatSync(fd).size - from) {
    const piece = Buffer.alloc(Math.min(left, PIECE_BYTES));
    const length = readSync(fd, piece, 0, piece.length, from);
    if (length === 0) break;
    appendFileSync(path, piece.subarray(0, length));
    from += length;
  }
  return from;
}

const WATCHED_MS = 60_000;
const LOOK_MS = 1000;

/** Keeps replaced files open for a while, to notice who still writes to one. */
export class ReplacedFiles {
  readonly #looks = new PathMap<(isLast: boolean) => void>();

  /** `onGrown` is called once at most. */
  watch(path: string, file: LentFile, onGrown: () => void): void {
    this.letGo(path);
    let left = WATCHED_MS / LOOK_MS;
    const look = (isLast: boolean) => {
      const hasGrown = fstatSync(file.fd).size > file.size;
      if (!hasGrown && !isLast) return;
      clearInterval(timer);
      this.#looks.delete(path);
      file.giveBack();
      if (hasGrown) onGrown();
    };
    const timer = setInterval(() => look(--left === 0), LOOK_MS).unref();
    this.#looks.set(path, look);
  }

  /** Their room on the disk is needed: that of one path, or of all. */
  letGo(path?: string): void {
    for (const each of path === undefined ? this.#looks.paths() : [path]) this.#looks.get(each)?.(true);
  }
}
