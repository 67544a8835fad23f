/** Decompresses one archive and pipes it into `tar`. Ends without an error when all of it is unpacked. */

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, openSync, readSync } from 'node:fs';
import { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { workerData } from 'node:worker_threads';
import { mayFail } from '../../core/app/faults.ts';
import { decompressBzip2 } from '../../parsers/bzip2.ts';
import type { Unpacking } from './unpack.ts';

const { tar, archive, folder } = workerData as Unpacking;
// In the folder, so that no path has to pass through the program's own idea of characters.
const program = spawn(tar, ['-xf', '-'], { cwd: folder, stdio: ['pipe', 'ignore', 'pipe'] });
const ended = Promise.all([once(program, 'close'), text(program.stderr)]);
let damage: unknown = null;

function* content() {
  const fd = openSync(archive, 'r');
  try {
    yield* decompressBzip2((into) => readSync(fd, into));
  } catch (error) {
    damage = error;
    throw error;
  } finally {
    closeSync(fd);
  }
}

// The program closes its pipe once it has the last file, whatever follows: what it says at its end counts.
await pipeline(Readable.from(content()), program.stdin).catch(mayFail);
const [[code], lastWords] = await ended;
if (damage) throw damage;
if (code !== 0) throw new Error(lastWords.trim().split('\n').at(-1) || `tar ${code}`);
