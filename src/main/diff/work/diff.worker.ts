/** Compares one pair of files after another in a thread of its own. */

import { parentPort } from 'node:worker_threads';
import { sentenceOf } from '../../../core/app/system-errors.ts';
import { compare } from './compare.ts';
import type { DiffJob, DiffMessage, DiffResult } from './job.ts';

const PROGRESS_MS = 100;

const port = parentPort!;
const send = (message: DiffMessage, buffers: ArrayBuffer[] = []) => port.postMessage(message, buffers);

/** The columns of the result, which change hands instead of being copied. */
function buffersOf({ runs, texts, json }: DiffResult): ArrayBuffer[] {
  const packed = [...(texts ?? []), ...(json ?? []).map(({ paths }) => paths)];
  const columns = [runs.rows, runs.status, runs.a, runs.b, ...packed.map(({ units }) => units)];
  return columns.map(({ buffer }) => buffer as ArrayBuffer);
}

port.on('message', async (job: DiffJob) => {
  let told = 0;
  try {
    const result = await compare(job, (phase, done, total, base, span) => {
      const now = performance.now();
      if (now - told < PROGRESS_MS) return;
      told = now;
      send({ progress: { phase, done, total, ratio: base + (total === 0 ? 1 : done / total) * span } });
    });
    send({ result }, buffersOf(result));
  } catch (error) {
    send({ error: sentenceOf(error) });
  }
});
