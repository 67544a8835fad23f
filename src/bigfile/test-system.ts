/** What the system that runs the tests can do, asked of it: a test leaves out what can't be shown there. */

import { lstatSync, mkdtempSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export const isWindows = process.platform === 'win32';

/** Windows lets only some people make links. */
export const hasLinks = canLink();

function canLink(): boolean {
  const folder = mkdtempSync(join(tmpdir(), 'kovi-links-'));
  try {
    symlinkSync(folder, join(folder, 'link'));
    return lstatSync(join(folder, 'link')).isSymbolicLink();
  } catch {
    return false;
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Puts a new file in the place of one that is open, as another program does when it saves. */
export function replaceAsOthersDo(from: string, to: string): void {
  if (isWindows) renameSync(to, `${to}.before`);
  renameSync(from, to);
  rmSync(`${to}.before`, { force: true });
}
