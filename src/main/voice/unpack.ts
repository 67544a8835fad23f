/**
 * Unpacks archives with the system's own `tar`: never with a program of that name from a folder that a person has opened.
 * Not every `tar` knows bzip2, so a thread of ours decompresses.
 */

import { execFile } from 'node:child_process';
import { once } from 'node:events';
import path from 'node:path';
import { promisify } from 'node:util';
import { Worker } from 'node:worker_threads';

const tarProgram = (): string =>
  process.platform === 'win32' && process.env.SystemRoot
    ? path.join(process.env.SystemRoot, 'System32', 'tar.exe')
    : 'tar';

export const canUnpack = (): Promise<boolean> =>
  promisify(execFile)(tarProgram(), ['--version']).then(
    () => true,
    () => false,
  );

export interface Unpacking {
  readonly tar: string;
  readonly archive: string;
  readonly folder: string;
}

/** Unpacks into a folder that exists. `script`: the built thread, `dist/unpack.worker.js`. */
export async function extractTarBz2(script: string, archive: string, folder: string): Promise<void> {
  const workerData: Unpacking = { tar: tarProgram(), archive, folder };
  await once(new Worker(script, { workerData }), 'exit');
}
