/** A request about a file never fails as an exception: the reply says what went wrong. */

import type { Failure } from '../../bridge/families/replies.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';

/** `empty`: the channel's reply without anything in it, to which the message is added. Begins the work at once. */
export async function replyOf<Reply, Empty extends object>(
  empty: Empty,
  work: () => Reply | Promise<Reply>,
): Promise<Reply | (Empty & Failure)> {
  try {
    return await work();
  } catch (error) {
    return { ...empty, error: sentenceOf(error) };
  }
}
