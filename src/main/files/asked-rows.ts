/**
 * Answers what pages ask about the lines of an open file. A page names the rows that it shows; what it asks about others is
 * refused here and nowhere else, with the rows in force in the reply. Who names none is answered as things stand.
 */

import type { Asked } from '../../bridge/families/in-force.ts';
import type { Failure } from '../../bridge/families/replies.ts';
import type { PageId } from '../../bridge/transport.ts';
import type { Rows, RowsName } from '../../core/app/reading.ts';
import type { FileView } from './file-view.ts';
import type { FileRegistry } from './open-files.ts';
import { replyOf } from './replies.ts';
import type { BigFileSession } from './session.ts';

interface InForce {
  readonly rows?: Rows;
}

/** `empty`: the reply without anything in it, to which a message is added when the request fails or is refused. */
type Ask<Of, More> = <Reply extends object, Empty extends object>(
  page: PageId,
  asked: Asked,
  empty: Empty,
  work: (of: Of) => Reply | Promise<Reply>,
) => Promise<(Reply & More) | (Empty & Failure & InForce)>;

export interface AskedRows {
  /** For what depends on the rows: where each stands, and how many there are. */
  readonly ofRows: Ask<FileView, unknown>;
  /** For what is the same in whatever order a window shows the lines. */
  readonly ofLines: Ask<BigFileSession, unknown>;
  /** For other rows: the reply tells those in force afterwards, whatever has come of it. */
  readonly change: Ask<FileView, InForce>;
  /** For a new file that is about to be made of the lines: fails when the page shows others. */
  expectLines(page: PageId, asked: Asked): void;
}

const OTHERS = '文件或它的编码刚刚换过，请再试一次';

type Fits = (rows: Rows, shown: RowsName) => boolean;

const areSameLines: Fits = ({ reading }, shown) => reading.id === shown.reading;
const areSameRows: Fits = (rows, shown) => areSameLines(rows, shown) && rows.id === shown.rows;

export function createAskedRows({ viewOf, sessionFor }: FileRegistry): AskedRows {
  function refusal<Empty extends object>(page: PageId, { path, shown }: Asked, empty: Empty, fits: Fits) {
    const rows = shown && viewOf(page, path).rows;
    return rows && !fits(rows, shown) ? { ...empty, error: OTHERS, rows } : null;
  }

  const answer =
    <Of>(fits: Fits, find: (page: PageId, path: string) => Of): Ask<Of, unknown> =>
    (page, asked, empty, work) =>
      replyOf(empty, async () => {
        const refused = refusal(page, asked, empty, fits);
        if (refused) return refused;
        const reply = await replyOf(empty, () => work(find(page, asked.path)));
        // The lines may have become others while they were read.
        return refusal(page, asked, empty, fits) ?? reply;
      });

  return {
    expectLines(page, asked) {
      if (refusal(page, asked, {}, areSameLines)) throw new Error(OTHERS);
    },
    ofRows: answer(areSameRows, viewOf),
    ofLines: answer(areSameLines, (_page, path) => sessionFor(path)),
    change: (page, asked, empty, work) =>
      replyOf(empty, async () => {
        const refused = refusal(page, asked, empty, areSameLines);
        if (refused) return refused;
        const view = viewOf(page, asked.path);
        const reply = await replyOf(empty, () => work(view));
        return { ...reply, rows: view.rows };
      }),
  };
}
