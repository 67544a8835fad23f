/**
 * The lines of a text have become others, or are read otherwise, by this window's doing or by another's. What the window has
 * made of the text stays its own: the mode, the lines that were chosen and their order, and the very line at the top. The old
 * rows and a rendered document stay on the screen until the new ones are there.
 */

import type { EncodingInfo } from '../../../bridge/families/encoding.ts';
import { mayFail } from '../../../core/app/faults.ts';
import type { Rows } from '../../../core/app/reading.ts';
import type { SwitchableMode } from '../../../core/view/modes.ts';
import type { Place } from '../../text-view/json/json-rows.ts';
import type { JsonFolded } from '../../text-view/modes.ts';
import type { FileLine, ScreenRow } from '../../text-view/numberings.ts';
import type { TextFile } from '../open-file.ts';
import type { TextPage } from './text-page.ts';
import type { ViewModes } from './view-modes.ts';

/** How a window shows a text, beside its options. */
export interface Standing {
  readonly mode: SwitchableMode;
  readonly rows: Rows | null;
  readonly place: Place;
  /** Null for a row that was not read yet. */
  readonly line: FileLine | null;
  /** The row at the top, and how many pixels of it are above the edge. */
  readonly row: ScreenRow;
  readonly above: number;
  readonly folds: JsonFolded;
}

export interface ReadAgain {
  /** How the window shows the text, or is about to show it again. */
  standing(): Standing;
  /** The text has just been opened again: until `comeBack` or `stay`, this is how it is about to show. */
  expect(closed: AbortSignal, to: Standing): void;
  /** As it shows now. */
  stay(): void;
  /** A person chooses other lines: the way back leaves these as they are. */
  chosenByHand(): void;
  /** Once the lines of now are on the screen, at the same one: shows them as before. */
  comeBack(closed: AbortSignal, to: Standing): Promise<void>;
  /** The rows in force are others, and the screen still shows the old ones. */
  follow(closed: AbortSignal, before: Standing): Promise<void>;
  /** The same lines in another encoding, which all windows of the file read them in. */
  readAs(file: TextFile, encoding: EncodingInfo, before: Standing): Promise<void>;
  /** `order` shows the lines of now as a table was ordered before. False where it hasn't. */
  setOrder(order: (before: Standing) => Promise<boolean>): void;
}

/** Where choosing takes longer, all lines show until it is done. */
const LONGEST_OLD_MS = 1000;

interface Way {
  readonly to: Standing;
  readonly closed: AbortSignal;
  /** A person has chosen other lines since it began. */
  isChosenByHand?: boolean;
}

/** `mayChoose`: no person has chosen other lines since, and the file is still open. */
type Step = (mayChoose: () => boolean) => unknown;

export function createReadAgain(page: TextPage & { readonly viewModes: ViewModes }): ReadAgain {
  const { textView, modes, viewModes } = page;
  let order: Parameters<ReadAgain['setOrder']>[0] = async () => false;
  /** The way back that the window is on, and where it leads. */
  let way: Way | null = null;
  let latest = Promise.resolve();

  /** Step by step, until the file closes or a later way takes over, which leads to the same end. Done with the last one. */
  function lead(closed: AbortSignal, to: Standing, steps: readonly Step[]): Promise<void> {
    const own: Way = { to, closed };
    way = own;
    const isOnIt = () => way === own && !closed.aborted;
    const mayChoose = () => isOnIt() && !own.isChosenByHand;
    async function walk(): Promise<void> {
      try {
        for (const step of steps) if (isOnIt()) await step(mayChoose);
      } finally {
        if (way === own) way = null;
      }
    }
    const done: Promise<void> = walk().then(() => (latest === done ? undefined : latest));
    latest = done;
    return done;
  }

  /** Among the lines of now, in the order of before. False where all show. */
  async function chooseAgain(to: Standing, mayChoose: () => boolean): Promise<boolean> {
    if (await order(to)) return true;
    const query = to.rows?.query ?? null;
    try {
      // Whoever asks for the file once more meanwhile is shown all of its lines, and may be refused it after all.
      while (query !== null && mayChoose()) {
        const { active, error } = await textView.applyFilter(query);
        if (active || error !== undefined) return active;
      }
      return false;
    } catch (error) {
      mayFail(error);
      if (!mayChoose()) return false;
      // Another file is at the path by now, in which nothing can be looked for: the lines can only show whole.
      page.showStatus('文件已被其他程序改动，过滤已取消，请刷新后再试');
      await textView.applyFilter('');
      return false;
    }
  }

  async function showAgain({ mode, place, above, rows, folds }: Standing): Promise<void> {
    modes.returnTo(place);
    const isUnchanged = rows !== null && rows.reading.id === textView.rows?.reading.id;
    if (mode !== 'plain') await viewModes.renewViewMode(mode, isUnchanged ? folds : undefined);
    else if (above > 0) textView.list.scrollBy(above);
  }

  const follow: ReadAgain['follow'] = (closed, to) =>
    lead(closed, to, [
      // Its rows were made of the old lines, and can't be read on.
      () => to.mode === 'json' && modes.setViewMode('plain'),
      async (mayChoose) => {
        const slow = setTimeout(() => textView.showAllMeanwhile(), LONGEST_OLD_MS);
        const areChosen = await chooseAgain(to, mayChoose).finally(() => clearTimeout(slow));
        if (!areChosen && mayChoose()) await textView.applyFilter('');
      },
      () => to.line === null && textView.gotoLine(to.row),
      () => textView.parts.json?.reset(),
      // Whoever follows a line into these rows needs them at hand.
      () => textView.list.render(true),
      () => showAgain(to),
    ]);

  return {
    setOrder(make) {
      order = make;
    },
    standing() {
      if (way && !way.closed.aborted) {
        return way.isChosenByHand ? { ...way.to, rows: textView.rows } : way.to;
      }
      return {
        mode: textView.viewMode,
        rows: textView.rows,
        place: modes.place(),
        line: textView.fileLine,
        row: textView.list.currentLine,
        above: textView.viewMode === 'plain' ? textView.pixelsAbove : 0,
        folds: modes.folds,
      };
    },
    expect(closed, to) {
      way = { to, closed };
    },
    stay() {
      way = null;
    },
    chosenByHand() {
      if (way) way.isChosenByHand = true;
    },
    comeBack(closed, to) {
      // Refused what it has asked, the text may be on the way to other rows already.
      if (textView.areRowsOld) return follow(closed, to);
      return lead(closed, to, [(mayChoose) => chooseAgain(to, mayChoose), () => showAgain(to)]);
    },
    readAs: (file, encoding, to) =>
      lead(file.closed, to, [
        // It was made from the old text. A rendered document stays until the new one is there.
        () => to.mode === 'json' && viewModes.switchViewMode('plain'),
        () => textView.reloadContent(),
        (mayChoose) => chooseAgain(to, mayChoose),
        () => page.change({ encoding, jsonShape: modes.detectJson({ name: file.path }) }),
        () => to.mode === 'markdown' && viewModes.renewViewMode(to.mode),
      ]),
    follow,
  };
}
