/*
 * Checks which values of TMPDIR survive the call: each candidate folder goes through in an
 * environment object of its own, and only the one that can hold the socket may keep its name.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { leaveUnusableTemporaryFolder } from './temporary-folder.ts';

it.skipIf(process.platform === 'win32')('leaves a folder in which the browser could not listen', () => {
  const folder = mkdtempSync('/tmp/kovi-');
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const make = (name: string, mode = 0o700) => {
    mkdirSync(path.join(folder, name));
    // The mode given to mkdir would be cut by the umask; chmod sets it exactly.
    chmodSync(path.join(folder, name), mode);
    return path.join(folder, name);
  };
  // Executable, so that it passes the access check and only the directory check can turn it down.
  writeFileSync(path.join(folder, 'file'), '', { mode: 0o755 });
  const folders = {
    good: make('good'),
    missing: path.join(folder, 'missing'),
    file: path.join(folder, 'file'),
    deep: make('x'.repeat(60)),
    // Nothing is closed to the system's own user.
    ...(process.getuid!() !== 0 && { closed: make('closed', 0o500) }),
  };
  const kept = Object.entries(folders).filter(([, TMPDIR]) => {
    const env = { TMPDIR };
    leaveUnusableTemporaryFolder(env);
    return env.TMPDIR !== undefined;
  });
  expect(kept.map(([name]) => name)).toEqual(['good']);
});
