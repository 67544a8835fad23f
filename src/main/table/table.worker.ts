/** Works on tables in a thread of its own, one piece at a time. */

import { parentPort } from 'node:worker_threads';
import { messageOf } from '../../core/project/json.ts';
import { TABLE_WORK, type WorkReply, type WorkRequest } from './work.ts';

const port = parentPort!;

port.on('message', ({ name, args }: WorkRequest) => {
  let reply: WorkReply;
  try {
    reply = { result: (TABLE_WORK[name] as (...args: readonly unknown[]) => unknown)(...args) };
  } catch (error) {
    reply = { error: messageOf(error) };
  }
  port.postMessage(reply);
});
