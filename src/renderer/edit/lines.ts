/**
 * Reads the lines around a place of a file that is edited, few enough for typing never to wait. A line comes whole or not
 * at all, however long it is.
 */

import type { KoviReader } from '../../bridge/api.ts';
import type { EditLoadFailure, EditWindow, EditWindowRequest } from '../../bridge/families/edit.ts';
import { haveSameLines } from '../../core/app/file-version.ts';

export type Facts = Pick<EditWindow, 'stamp' | 'totalLines' | 'encoding' | 'endsWithNewline'>;

export interface ReadLines extends Facts {
  readonly ok: true;
  readonly start: number;
  readonly lines: readonly string[];
}

export interface Lines {
  /** The lines from one on; nothing at the end of the file. */
  after(line: number): Promise<ReadLines | EditLoadFailure>;
  /** Up to a line, without it. */
  before(line: number): Promise<ReadLines | EditLoadFailure>;
  /** The lines on both sides of one, and in any case this one itself. */
  around(line: number): Promise<ReadLines | EditLoadFailure>;
}

/** What one read adds. A field of 60,000 characters takes a third of a frame for each key. */
const PART = 30_000;
/** Many short lines cost as much as few long ones. */
const LINE_COST = 10;
const MOST_LINES = 5000;
const ATTEMPTS = 3;

/** What a field has to bear with these lines, in characters. */
export function weightOf(lines: readonly string[]): number {
  return lines.reduce((sum, line) => sum + line.length + LINE_COST, 0);
}

/** As many lines as weigh no more, and at least one; from the beginning, or from the end. */
export function upToWeight(
  lines: readonly string[],
  most: number,
  side: 'first' | 'last',
): readonly string[] {
  let weight = 0;
  let count = 0;
  for (; count < lines.length; count++) {
    weight += weightOf([lines.at(side === 'first' ? count : -1 - count)!]);
    if (weight > most && count > 0) break;
  }
  return side === 'first' ? lines.slice(0, count) : lines.slice(lines.length - count);
}

export function createLines(koviReader: Pick<KoviReader, 'editLoad'>, path: string): Lines {
  /** The encoding of the lines that were read first; all others are read in it, too. */
  let encoding: EditWindow['encoding'] | undefined;
  /** About as many lines as have fitted last time. */
  let wanted = 1000;

  async function read(
    request: EditWindowRequest,
    side: 'first' | 'last',
  ): Promise<ReadLines | EditLoadFailure> {
    for (;;) {
      const maxLines = wanted;
      const window = await koviReader.editLoad(path, { ...request, maxLines, ...(encoding && { encoding }) });
      if (window.ok) {
        ({ encoding } = window);
        const lines = upToWeight(window.lines, PART, side);
        if (lines.length < window.lines.length) wanted = lines.length + 1;
        else if (lines.length === maxLines) wanted = Math.min(MOST_LINES, 2 * maxLines);
        const start = side === 'first' ? window.startLine : window.endLine - lines.length;
        return { ...window, start, lines };
      }
      if (window.code !== 'window-too-heavy' || maxLines === 1) return window;
      wanted = Math.ceil(maxLines / 2);
    }
  }

  const after = (line: number) => read({ startLine: line }, 'first');
  const before = (line: number) => read({ endLine: line }, 'last');

  return {
    after,
    before,
    async around(line) {
      for (let attempt = 1; ; attempt++) {
        const [above, below] = [await before(line), await after(line)];
        if (!below.ok) return below;
        // The line above may be too long for any window.
        if (!above.ok) return below;
        if (haveSameLines(above.stamp, below.stamp))
          return { ...below, start: above.start, lines: [...above.lines, ...below.lines] };
        if (attempt === ATTEMPTS) {
          const error = '文件正在被其他程序写入，请稍候再编辑';
          return { ok: false, code: 'stamp-mismatch', error };
        }
      }
    },
  };
}
