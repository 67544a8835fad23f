/** How a page asks for the comparisons of its window. */

import type { Handlers, Pusher } from '../../bridge/handlers.ts';
import { replyOf } from '../files/replies.ts';
import { answerHunks, answerRows, answerStatuses } from './answers.ts';
import type { Comparisons } from './comparisons.ts';
import { foldJson } from './json-nodes.ts';

export interface DiffContext {
  readonly handlers: Pick<Handlers, 'handle'> & Pusher;
  readonly comparisons: Comparisons;
}

/**
 * Inside the callbacks given to replyOf a failure, such as comparisonOf's for a pair that the
 * window doesn't compare, becomes an answer: the empty one given first, with the error beside it.
 * A call moved out of its callback would lose that.
 */
export function registerDiffChannels({ handlers, comparisons }: DiffContext): void {
  const { handle, push } = handlers;
  const { comparisonOf } = comparisons;

  // Answers once it is known how the pair can be compared. The result comes later, as the push
  // diff:done or diff:error.
  handle('diff:open', (page, { pathA, pathB, ...options }) =>
    replyOf({}, () => comparisons.open(page, { pathA, pathB }, options)),
  );
  handle('diff:read-rows', (page, { start, count, ...pair }) =>
    replyOf({ rows: [], total: 0, ready: false }, () => answerRows(comparisonOf(page, pair), start, count)),
  );
  handle('diff:read-part', (page, { row, sought, ...pair }) =>
    replyOf({}, () => comparisonOf(page, pair).readPart(row, sought)),
  );
  handle('diff:summary', (page, pair) =>
    replyOf({ ready: false as const }, () => comparisonOf(page, pair).summary()),
  );
  handle('diff:statuses', (page, pair) =>
    replyOf({ statuses: [], total: 0, ready: false }, () => answerStatuses(comparisonOf(page, pair))),
  );
  handle('diff:hunks', (page, { from, most, ...pair }) =>
    replyOf({ hunks: [], total: 0, ready: false }, () =>
      answerHunks(comparisonOf(page, pair), { from, most }),
    ),
  );
  handle('diff:json-fold', (page, { key, side, ...pair }) =>
    replyOf({}, () => {
      // Without a result `shown` is null, and so the page gets the same error as for a node that
      // can't be folded.
      const { shown } = comparisonOf(page, pair);
      return (shown && foldJson(shown.result, key, side)) ?? { error: '这个节点不能折叠' };
    }),
  );
  handle('diff:search', (page, { pathA, pathB, ...options }) => {
    const pair = { pathA, pathB };
    return replyOf({ ok: false as const }, () =>
      comparisonOf(page, pair).search(options, {
        // The pair goes with each push: a window may have several comparisons open, and the page
        // must tell whose hits these are.
        batch: (batch) => push(page, 'diff:search-batch', { ...pair, ...batch }),
        done: (end) => push(page, 'diff:search-done', { ...pair, ...end }),
      }),
    );
  });
  handle('diff:search-cancel', (page, pair) =>
    replyOf({ ok: false as const }, () => {
      comparisonOf(page, pair).stopSearch();
      return { ok: true as const };
    }),
  );
  handle('diff:reconfigure', (page, { pathA, pathB, ...change }) =>
    replyOf({}, () => ({
      ok: true as const,
      changed: comparisonOf(page, { pathA, pathB }).reconfigure(change),
    })),
  );
  handle('diff:cancel', (page, pair) =>
    replyOf({ ok: false as const }, () => ({ ok: comparisonOf(page, pair).cancel(), ...pair })),
  );
  // Needs no replyOf: close passes over a pair that it doesn't find, so closing twice is answered
  // with ok as well.
  handle('diff:close', (page, pair) => {
    comparisons.close(page, pair);
    return { ok: true };
  });
}
