/** Works on slices in a thread of its own, one at a time. The main thread ends it when an expression never does. */

import { parentPort, workerData } from 'node:worker_threads';
import { messageOf } from '../../core/app/faults.ts';
import { prepareWork } from './prepare.ts';
import type { SliceReply, SliceRequest, WorkerStart } from './protocol.ts';
import type { SliceWork } from './slices.ts';
import { ownBuffers } from './tasks.ts';

const port = parentPort!;
const beat = new Int32Array((workerData as WorkerStart).beat);
let work: SliceWork<unknown> | undefined;

port.on('message', ({ task, source, slice }: SliceRequest) => {
  let reply: SliceReply;
  // After a slice that failed inside an expression it would go on saying that one runs.
  Atomics.store(beat, 0, 0);
  try {
    if (task) work = prepareWork(task, beat);
    reply = { result: work!(source, slice) };
  } catch (error) {
    reply = { result: null, error: messageOf(error) };
  }
  port.postMessage(reply, ownBuffers(reply.result?.found));
});
