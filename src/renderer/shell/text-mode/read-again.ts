/**
 * A text is read again, by this window or by another. What the window has made of it stays its own: the mode, the lines that
 * were chosen, and the very line at the top. A rendered document stays on the screen until the new one is there.
 */

import type { EncodingInfo } from '../../../bridge/families/encoding.ts';
import type { Rows } from '../../../core/app/reading.ts';
import type { SwitchableMode } from '../../../core/view/modes.ts';
import type { Place } from '../../text-view/json/json-rows.ts';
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
}

export interface ReadAgain {
  standing(): Standing;
  /** Once the lines of now are on the screen, at the same one: shows them as before. */
  comeBack(to: Standing): Promise<void>;
  /** The rows in force are others, and the screen still shows the old ones. Ends early with the file. */
  follow(closed: AbortSignal, before: Standing): Promise<void>;
  /** The same lines in another encoding, which all windows of the file read them in. */
  readAs(file: TextFile, encoding: EncodingInfo): Promise<void>;
  /** Calls back when the text shows as before: what else was made of its rows can be made again. */
  onBack(listener: (before: Standing) => void): void;
}

export function createReadAgain(page: TextPage & { readonly viewModes: ViewModes }): ReadAgain {
  const { textView, modes, viewModes } = page;
  const listeners: ((before: Standing) => void)[] = [];

  async function comeBack(to: Standing): Promise<void> {
    const query = to.rows?.query ?? null;
    if (query !== null && !textView.filterActive) await textView.applyFilter(query);
    modes.returnTo(to.place);
    if (to.mode !== 'plain') await viewModes.renewViewMode(to.mode);
    else if (to.above > 0) textView.list.scrollBy(to.above);
    for (const tell of listeners) tell(to);
  }

  let changes = 0;

  async function readAs(file: TextFile, encoding: EncodingInfo): Promise<void> {
    const change = ++changes;
    const mode = textView.viewMode;
    const steps = [
      // It was made from the old text. A rendered document stays until the new one is there.
      async () => mode === 'json' && viewModes.switchViewMode('plain'),
      () => textView.reloadContent(),
      () => textView.filterAgain(),
      async () => page.change({ encoding, jsonShape: modes.detectJson({ name: file.path }) }),
      async () => mode === 'markdown' && viewModes.renewViewMode(mode),
    ];
    for (const step of steps) if (!file.closed.aborted && change === changes) await step();
  }

  return {
    readAs,
    standing: () => ({
      mode: textView.viewMode,
      rows: textView.rows,
      place: modes.place(),
      line: textView.fileLine,
      row: textView.list.currentLine,
      above: textView.viewMode === 'plain' ? textView.pixelsAbove : 0,
    }),
    comeBack,
    onBack: (listener) => void listeners.push(listener),
    async follow(closed, shown) {
      let before = shown;
      const filter = () =>
        textView.applyFilter(before.rows?.query ?? '').catch(async () => {
          // Matches are looked for at the path, where another file is by now: the old lines can only show whole.
          before = { ...before, rows: null };
          await textView.applyFilter('');
          page.showStatus('文件已被其他程序改动，过滤已取消，请刷新后再试');
        });
      const steps = [
        // Its rows were made of the old lines, and can't be read on.
        async () => before.mode === 'json' && modes.setViewMode('plain'),
        filter,
        async () => before.line === null && textView.gotoLine(before.row),
        () => textView.reloadContent(),
        () => comeBack(before),
      ];
      for (const step of steps) if (!closed.aborted) await step();
    },
  };
}
