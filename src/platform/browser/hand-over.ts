/**
 * Hands a command line to the running browser, as a second launch of its program would: without that launch, a window
 * opens in half the time. Works where the browser listens on a socket within our reach: not on Windows, and not with a
 * browser that lives in a file system of its own.
 */

import { readlink } from 'node:fs/promises';
import { connect } from 'node:net';
import path from 'node:path';
import { mayFail } from '../../core/app/faults.ts';

const ACCEPTED = 'ACK';

/** False when the browser doesn't take it. */
export async function handOver(profileDir: string, commandLine: readonly string[]): Promise<boolean> {
  // The link leads to a path that is short enough for a socket.
  const address = await readlink(path.join(profileDir, 'SingletonSocket')).catch(mayFail);
  if (address === null) return false;
  return new Promise((resolve) => {
    const socket = connect({ path: address });
    socket.setEncoding('utf8');
    socket.end(['START', process.cwd(), ...commandLine].join('\0'));
    socket.once('data', (answer) => resolve(String(answer).startsWith(ACCEPTED)));
    socket.once('error', () => resolve(false));
    socket.once('close', () => resolve(false));
  });
}
