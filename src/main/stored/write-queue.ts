/**
 * One queue of writes for each folder, whoever writes to it: a step starts once every earlier one has ended,
 * however it ended. A queue is forgotten when it runs empty.
 */

import { mayFail } from '../../core/app/faults.ts';

const tails = new Map<string, Promise<unknown>>();

export function enqueue<T>(folder: string, step: () => Promise<T>): Promise<T> {
  const result = (tails.get(folder) ?? Promise.resolve()).then(step);
  const tail = result.catch(mayFail).then(() => {
    if (tails.get(folder) === tail) tails.delete(folder);
  });
  tails.set(folder, tail);
  return result;
}

/** Completes when the steps queued so far have ended. */
export const queuedStepsEnded = async (folder: string): Promise<void> => void (await tails.get(folder));

/** Completes when nothing is left to write, writes queued in the meantime included. */
export async function projectWritesSettled(): Promise<void> {
  while (tails.size > 0) await Promise.all(tails.values());
}
