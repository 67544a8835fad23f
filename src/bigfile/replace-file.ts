/**
 * Puts a finished file in the place of another, or of none: whoever opens the path meets the old content or the new one.
 * Windows replaces no file that anybody has open, ourselves included, but lets it be moved aside. So there it takes two
 * steps, within one turn of the event loop; what a process leaves that ends between them is put back by `putBack`.
 */

import { existsSync, linkSync, lstatSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { mayFail } from '../core/app/faults.ts';
import { fnv1a } from '../core/project/digest.ts';
import { foldCase } from '../core/project/paths.ts';
import { TO_READ } from './opened-file.ts';

/** A virus scanner or a backup lets go of a file after some milliseconds. Nothing has been moved while we wait. */
const WAITS_MS: readonly number[] = [20, 40, 80, 160];
const REFUSALS: ReadonlySet<unknown> = new Set(['EPERM', 'EACCES', 'EBUSY']);

export interface ReplaceOptions {
  /** Called right before the file is replaced, in the same turn of the event loop. When it throws, nothing happens. */
  readonly check?: () => void;
  /** Gets the old file where it had to be moved aside, and calls `removeOld` later. Otherwise it goes at once. */
  readonly onAside?: (old: string) => void;
  /** The system's own, but for tests. */
  readonly rename?: (from: string, to: string) => void;
}

/**
 * Both paths lie on one disk. Fails as the file system does, and then the old file stands where it was. Whoever waits
 * for the answer goes on in the very turn in which the file was replaced.
 */
export async function replaceFile(
  from: string,
  to: string,
  { check, onAside = removeSoon, rename = renameSync }: ReplaceOptions = {},
): Promise<void> {
  // Elsewhere the old file is gone when it is closed for the last time. Of a large one that takes long: not in this turn.
  const old = process.platform === 'win32' ? null : await openOld(to);
  try {
    for (let tries = 0; ; tries++) {
      check?.();
      try {
        const aside = replaceAtOnce(from, to, rename);
        if (aside !== null) onAside(aside);
        return;
      } catch (error) {
        const wait = WAITS_MS[tries];
        if (wait === undefined || !isRefusal(error)) throw error;
        await pause(wait);
      }
    }
  } finally {
    void old?.close().catch(mayFail);
  }
}

const openOld = (path: string) => open(path, TO_READ).catch(mayFail);

const isRefusal = (error: unknown) => REFUSALS.has((error as NodeJS.ErrnoException).code);

/** Answers where the old file is now; null where it has none any more. */
function replaceAtOnce(from: string, to: string, rename: (from: string, to: string) => void): string | null {
  try {
    rename(from, to);
    return null;
  } catch (error) {
    if (!isRefusal(error) || !lstatSync(to, { throwIfNoEntry: false })?.isFile()) throw error;
  }
  // Moves nothing, but fails while another program holds the new file: then the old one stays where it is.
  rename(from, from);
  const aside = join(dirname(to), `${asidePrefix(to)}${Date.now()}${ASIDE}`);
  rename(to, aside);
  try {
    rename(from, to);
  } catch (error) {
    rename(aside, to);
    throw error;
  }
  const old = outOfTheWay(aside);
  kept.add(old);
  // What processes left behind that were killed.
  for (const left of [...asidesOf(to, ASIDE), ...asidesOf(to, REPLACED)]) {
    if (!kept.has(left)) removeSoon(left);
  }
  return old;
}

/** By its first name `putBack` would bring it back to the path once a person has moved the new file. */
function outOfTheWay(aside: string): string {
  const old = aside.slice(0, -ASIDE.length) + REPLACED;
  try {
    renameSync(aside, old);
    return old;
  } catch {
    return aside;
  }
}

/** Old files that are still there. */
const kept = new Set<string>();
process.on('exit', () => kept.forEach(removeOld));

/** Where a program has it open, Windows removes it as soon as that has closed it. */
export function removeOld(old: string): void {
  kept.delete(old);
  try {
    rmSync(old, { force: true });
  } catch (error) {
    mayFail(error);
  }
}

function removeSoon(old: string): void {
  kept.delete(old);
  void rm(old, { force: true, maxRetries: 5 }).catch(mayFail);
}

/**
 * Where no file is at the path, puts back the one that a process had moved aside and could not replace before it ended.
 * Answers whether there was one.
 */
export function putBack(path: string): boolean {
  if (existsSync(path)) return false;
  const aside = asidesOf(path, ASIDE).at(-1);
  if (aside === undefined) return false;
  try {
    // Unlike a rename it never takes the place of a file that has come meanwhile.
    linkSync(aside, path);
    rmSync(aside, { force: true });
  } catch {
    // Not every file system has links.
    if (!existsSync(path)) renameSync(aside, path);
  }
  return true;
}

const ASIDE = '.old';
const REPLACED = '.replaced';

/** Not the file's name with an ending: that could be longer than the file system allows. */
function asidePrefix(path: string): string {
  const name = foldCase(basename(path));
  return `.kovi-${fnv1a(name)}${fnv1a(`/${name}`)}-`;
}

/** The last one moved comes last. */
function asidesOf(path: string, ending: string): string[] {
  const folder = dirname(path);
  const prefix = asidePrefix(path);
  try {
    const names = readdirSync(folder).filter((name) => name.startsWith(prefix) && name.endsWith(ending));
    return names.sort().map((name) => join(folder, name));
  } catch {
    return [];
  }
}
