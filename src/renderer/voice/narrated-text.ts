/** Texts and tables, read aloud by the lines of their file. */

import type { KoviReader } from '../../bridge/api.ts';
import { withoutReturns } from '../../core/text/line-ends.ts';
import type { TextSpeechUnit } from '../../core/voice/blocks.ts';
import {
  type Beginning,
  type LineFetcher,
  type TextPlace,
  TextUnitSource,
} from '../../core/voice/text-source.ts';
import type { TextViews } from '../shell/text-mode/text-page.ts';
import type { Narrated } from './narrated.ts';

/**
 * Shown as a refusal before reading starts, and thrown by `fetchLines` when a filter is found in
 * the middle of it.
 */
const FILTERED = '过滤或排序后的内容不能朗读，请先恢复显示全部内容';

export function narrateText(
  { textView: view, textFog }: Pick<TextViews, 'textView' | 'textFog'>,
  path: string,
  { readLines }: Pick<KoviReader['bigfile'], 'readLines'>,
): Narrated<TextSpeechUnit> {
  // Asks again from the first line it still lacks while answers come back cut. Line numbers have
  // to run on without a gap: asked from 10, an answer numbered 10, 11, 14 fails at the third,
  // where 12 is due. Without this check a filter set during reading would make it jump through the
  // file.
  const fetchLines: LineFetcher = async (start, count) => {
    const lines: string[] = [];
    while (lines.length < count) {
      const next = start + lines.length;
      const reply = await readLines(path, next, count - lines.length);
      if (reply.error !== undefined) throw new Error(reply.error);
      if (reply.originalLineNumbers.some((line, index) => line !== next + index)) throw new Error(FILTERED);
      lines.push(...reply.lines.map(withoutReturns));
      // Long lines fill an answer before it has all that were asked for.
      if (!reply.cut || reply.lines.length === 0) break;
    }
    // May be shorter than `count`: an answer that is not cut, or has no lines, ends the loop.
    return lines;
  };
  const sourceAtPlace = (place: TextPlace, beginning?: Beginning) =>
    new TextUnitSource(fetchLines, place, beginning);

  return {
    get host() {
      return view.readingHost;
    },
    beginning: { domain: 'text', line: 0 },
    area: () => view.readingHost.getBoundingClientRect(),
    refusal: () => (view.filterActive ? FILTERED : null),
    sourceAt: (place) => sourceAtPlace({ line: place?.line ?? 0, col: place?.col ?? 0 }),
    sourceInView: () => sourceAtPlace(view.placeInView() ?? { line: 0, col: 0 }, 'next sentence'),
    sourceFrom: ({ startLine, startCol }) => sourceAtPlace({ line: startLine, col: startCol }, 'character'),
    // `endCol` is the last character of the sentence itself, so the next one is looked for one
    // column further on.
    sourceAfter: ({ endLine, endCol }) => sourceAtPlace({ line: endLine, col: endCol + 1 }, 'character'),
    sourceAtPoint(x, y) {
      const place = view.placeAtPoint(x, y);
      return place && sourceAtPlace(place);
    },
    // Column 0 is left out of the record; `sourceAt` reads a missing column as 0 again.
    placeOf: ({ startLine: line, startCol: col }) => ({ domain: 'text', line, ...(col > 0 && { col }) }),
    reveal: (unit) => view.revealSpoken(unit),
    clearFog({ startLine, startCol, endLine, endCol }) {
      if (view.options.fog !== 'on') return;
      for (let line = startLine; line <= endLine; line++) {
        const to = line === endLine ? endCol + 1 : Number.POSITIVE_INFINITY;
        textFog.revealAt(line, line === startLine ? startCol : 0, to);
      }
    },
    mark: (unit) => view.markSpoken(unit),
  };
}
