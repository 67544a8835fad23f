/** The folder for temporary files, which the environment names. */

import { accessSync, constants, statSync } from 'node:fs';
import path from 'node:path';
import { MAX_SOCKET_PATH_BYTES } from './lock-address.ts';

/** The browser listens there. Where it can't, it ends at once. */
const BROWSER_SOCKET = 'org.chromium.Chromium.XXXXXX/SingletonSocket';

/**
 * A session may have left the name of a folder that is gone, another user's, or too deep for a socket. Without a name, the
 * system's own folder is taken, by us and by all programs that we start.
 */
export function leaveUnusableTemporaryFolder(env = process.env): void {
  if (env.TMPDIR !== undefined && !isUsable(env.TMPDIR)) delete env.TMPDIR;
}

function isUsable(folder: string): boolean {
  try {
    accessSync(folder, constants.W_OK | constants.X_OK);
    const socket = path.resolve(folder, BROWSER_SOCKET);
    return statSync(folder).isDirectory() && Buffer.byteLength(socket) <= MAX_SOCKET_PATH_BYTES;
  } catch {
    return false;
  }
}
