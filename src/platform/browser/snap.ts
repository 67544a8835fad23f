/**
 * Browsers that come as a snap, as Ubuntu's Chromium does. They see a person's files in the home folder but no hidden ones,
 * and have a folder of their own below `~/snap`.
 */
import { closeSync, openSync, readSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { fnv1a } from '../../core/project/digest.ts';

const SNAP = /\/snap\/bin\/([\w-]+)/;
/** Ubuntu's `chromium-browser` is a short script that starts the snap. */
const SCRIPT_BYTES = 2048;

/** The snap that the program starts; null for an ordinary program. */
export function snapOf(program: string): string | null {
  return (SNAP.exec(program) ?? SNAP.exec(scriptIn(program)))?.[1] ?? null;
}

function scriptIn(program: string): string {
  const bytes = Buffer.alloc(SCRIPT_BYTES);
  try {
    const fd = openSync(program, 'r');
    const length = readSync(fd, bytes, 0, bytes.length, 0);
    closeSync(fd);
    return bytes.subarray(0, 2).equals(Buffer.from('#!')) ? bytes.toString('latin1', 0, length) : '';
  } catch {
    return '';
  }
}

/** Where the browser keeps its profile: in this folder, unless it can't write there. */
export function reachableProfile(program: string, folder: string, home = homedir()): string {
  const snap = snapOf(program);
  const way = path.relative(home, folder);
  if (snap === null || (/^[^.]/.test(way) && !path.isAbsolute(way))) return folder;
  // One for each user-data folder: two browsers never share a profile.
  return path.join(home, 'snap', snap, 'common', `kovi-reader-${fnv1a(folder)}`);
}
