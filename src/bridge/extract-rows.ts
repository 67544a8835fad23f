/**
 * The rows of an extract travel apart from the window's intent, in portions: in one message, or in the document of the new
 * window, they would hold up every other window.
 */

import { mayFail } from '../core/app/faults.ts';
import type { WindowIntent, WindowOpenReply } from './families/app.ts';
import type { ExtractRow } from './families/lines.ts';

const MOST_ROWS = 10_000;
/** In UTF-16 units. A longer row comes alone. */
const MOST_TEXT = 1024 * 1024;

/** What one message holds of the rows from `from` on; nothing behind the last one. */
export function portionOf(rows: readonly ExtractRow[], from: number): readonly ExtractRow[] {
  let to = from;
  for (let length = 0; to < rows.length && to - from < MOST_ROWS; to++) {
    length += rows[to]!.text.length;
    if (length > MOST_TEXT && to > from) break;
  }
  return rows.slice(from, to);
}

interface IntentCalls {
  open(intent?: WindowIntent): Promise<WindowOpenReply>;
  takeIntent(): Promise<WindowIntent | null>;
}

interface RowCalls {
  addRows(rows: readonly ExtractRow[]): Promise<unknown>;
  takeRows(from: number): Promise<readonly ExtractRow[]>;
}

/** The same two calls, for intents with all their rows. */
export function withRows(calls: IntentCalls & RowCalls): IntentCalls {
  let lastOpen: Promise<unknown> = Promise.resolve();

  async function openExtract(intent: WindowIntent & { readonly kind: 'extract' }): Promise<WindowOpenReply> {
    const { rows = [] } = intent;
    for (let from = 0; from < rows.length; ) {
      const portion = portionOf(rows, from);
      await calls.addRows(portion);
      from += portion.length;
    }
    return calls.open({ ...intent, rows: [] });
  }

  return {
    open(intent) {
      if (intent?.kind !== 'extract') return calls.open(intent);
      // The rows belong to the next extract that is opened: one after another.
      const open = lastOpen.then(() => openExtract(intent));
      lastOpen = open.catch(mayFail);
      return open;
    },
    async takeIntent() {
      const intent = await calls.takeIntent();
      if (intent?.kind !== 'extract') return intent;
      const rows: ExtractRow[] = [];
      for (let more = await calls.takeRows(0); more.length > 0; more = await calls.takeRows(rows.length)) {
        rows.push(...more);
      }
      return { ...intent, rows };
    },
  };
}
