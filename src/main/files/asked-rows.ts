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
  /** For a new file that is about to be made of the lines: fails when they are others by now. The window may show another file. */
  expectLines(asked: Asked): void;
}

const OTHERS = '文件或它的编码刚刚换过，请再试一次';

type Fits = (rows: Rows, shown: RowsName) => boolean;

const areSameLines: Fits = ({ reading }, shown) => reading.id === shown.reading;
const areSameRows: Fits = (rows, shown) => areSameLines(rows, shown) && rows.id === shown.rows;

export function createAskedRows({ viewOf, sessionFor, whileHeld }: FileRegistry): AskedRows {
  /** Finds the view once. After a wait the window may have left the file, and would get a new view that nobody drops. */
  function refusalOf<Empty extends object>(page: PageId, { path, shown }: Asked, empty: Empty, fits: Fits) {
    const view = shown && viewOf(page, path);
    return () => (view && !fits(view.rows, shown) ? { ...empty, error: OTHERS, rows: view.rows } : null);
  }

  const answer = <Reply extends object, Empty extends object>(
    page: PageId,
    asked: Asked,
    empty: Empty,
    fits: Fits,
    work: () => Reply | Promise<Reply>,
  ) =>
    replyOf(empty, async () => {
      const refusal = refusalOf(page, asked, empty, fits);
      const refused = refusal();
      if (refused) return refused;
      const reply = await replyOf(empty, work);
      // The lines may have become others while they were read.
      return refusal() ?? reply;
    });

  return {
    expectLines({ path, shown }) {
      if (shown && sessionFor(path).reading.id !== shown.reading) throw new Error(OTHERS);
    },
    ofRows: (page, asked, empty, work) =>
      answer(page, asked, empty, areSameRows, () => work(viewOf(page, asked.path))),
    ofLines: (page, asked, empty, work) =>
      answer(page, asked, empty, areSameLines, () => {
        // One that isn't open is not opened for this.
        sessionFor(asked.path);
        return whileHeld(asked.path, ({ session }) => work(session));
      }),
    change: (page, asked, empty, work) =>
      replyOf(empty, async () => {
        const refused = refusalOf(page, asked, empty, areSameLines)();
        if (refused) return refused;
        const view = viewOf(page, asked.path);
        const reply = await replyOf(empty, () => work(view));
        return { ...reply, rows: view.rows };
      }),
  };
}
