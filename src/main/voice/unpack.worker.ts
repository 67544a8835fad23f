/** Decompresses one archive and pipes it into `tar`. Ends without an error when all of it is unpacked. */

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, openSync, readSync } from 'node:fs';
import { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { workerData } from 'node:worker_threads';
import { decompressBzip2 } from '../../parsers/bzip2.ts';
import type { Unpacking } from './unpack.ts';

const { tar, archive, folder } = workerData as Unpacking;
const fd = openSync(archive, 'r');
// In the folder, so that no path has to pass through the program's own idea of characters.
const program = spawn(tar, ['-xf', '-'], { cwd: folder, stdio: ['pipe', 'ignore', 'pipe'] });
const ended = Promise.all([once(program, 'close'), text(program.stderr)]);
try {
  await pipeline(Readable.from(decompressBzip2((into) => readSync(fd, into))), program.stdin);
} catch (error) {
  // Once it has the last file it reads no further.
  if ((error as NodeJS.ErrnoException).code !== 'EPIPE') throw error;
} finally {
  closeSync(fd);
}
const [[code], lastWords] = await ended;
if (code !== 0) throw new Error(lastWords.trim().split('\n').at(-1) || `tar ${code}`);
