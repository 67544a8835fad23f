/** What the system that runs the tests can do, asked of it: a test leaves out what can't be shown there. */

import { execFileSync } from 'node:child_process';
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

const ACCESS_LIST = 'system.posix_acl_access';

/** What `python` answers, run with the file; null where that can't be done. */
function ofAccessList(path: string, python: string): string | null {
  try {
    const program = `import os, struct, sys\nfile, name = sys.argv[1:]\n${python}`;
    return execFileSync('python3', ['-c', program, path, ACCESS_LIST], { encoding: 'utf8', stdio: 'pipe' });
  } catch {
    return null;
  }
}

/** Lets one other person read and write a file that is closed to its group. Null where the system has no such lists. */
export const giveAccessList = (path: string) =>
  ofAccessList(
    path,
    `entries = [(1, 6, -1), (2, 6, 12345), (4, 0, -1), (16, 6, -1), (32, 0, -1)]
os.setxattr(file, name, struct.pack('<I', 2) + b''.join(struct.pack('<HHi', *entry) for entry in entries))`,
  );

export const accessListOf = (path: string) => ofAccessList(path, 'print(os.getxattr(file, name).hex())');
