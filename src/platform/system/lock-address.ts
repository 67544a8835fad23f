/**
 * Where the single-instance lock of a user-data folder listens: a socket inside the folder, or a named pipe on
 * Windows. The same folder gives the same address, however its path is written.
 */
import { lstatSync, mkdirSync, realpathSync } from 'node:fs';
import { userInfo } from 'node:os';
import path from 'node:path';

/** The shortest limit of the systems for a socket's path is 104 bytes, its end mark included. */
export const MAX_SOCKET_PATH_BYTES = 103;

/** Creates the folder when it is missing. */
export async function lockAddress(userDataDir: string, platform = process.platform): Promise<string> {
  mkdirSync(userDataDir, { recursive: true });
  const folder = realpathSync.native(userDataDir);
  if (platform === 'win32') return `\\\\.\\pipe\\kovi-reader-${await digest(folder.toLowerCase())}`;
  const inside = path.join(folder, 'instance.sock');
  return Buffer.byteLength(inside) <= MAX_SOCKET_PATH_BYTES
    ? inside
    : path.join(privateFolder(), await digest(folder));
}

async function digest(text: string): Promise<string> {
  // Loaded only here: most starts need no digest.
  const { createHash } = await import('node:crypto');
  return createHash('sha256').update(text).digest('hex').slice(0, 32);
}

/** A short folder that no other user can put a socket into, the same in every session of this user. */
function privateFolder(): string {
  const { uid } = userInfo();
  const folder = `/tmp/kovi-reader-${uid}`;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const found = lstatSync(folder);
  if (!found.isDirectory() || found.uid !== uid || found.mode & 0o077) {
    throw new Error(`${folder} 不是只属于当前用户的文件夹，请删除它后再启动`);
  }
  return folder;
}
