/** Texts and tables, read aloud by the lines of their file. */

import type { KoviReader } from '../../bridge/api.ts';
import type { TextSpeechUnit } from '../../core/speech/blocks.ts';
import { type LineFetcher, type TextPlace, TextUnitSource } from '../../core/speech/text-source.ts';
import type { TextViews } from '../shell/text-mode/text-page.ts';
import type { Narrated } from './narrated.ts';

const FILTERED = '过滤或排序后的内容不能朗读，请先恢复显示全部内容';

export function narrateText(
  { textView: view, textFog }: Pick<TextViews, 'textView' | 'textFog'>,
  path: string,
  { readLines }: Pick<KoviReader['bigfile'], 'readLines'>,
): Narrated<TextSpeechUnit> {
  const fetchLines: LineFetcher = async (start, count) => {
    const lines: string[] = [];
    while (lines.length < count) {
      const next = start + lines.length;
      const reply = await readLines(path, next, count - lines.length);
      if (reply.error !== undefined) throw new Error(reply.error);
      if (reply.originalLineNumbers.some((line, index) => line !== next + index)) throw new Error(FILTERED);
      lines.push(...reply.lines);
      // Long lines fill an answer before it has all that were asked for.
      if (!reply.cut || reply.lines.length === 0) break;
    }
    return lines;
  };
  const sourceAtPlace = (place: TextPlace) => new TextUnitSource(fetchLines, place);

  return {
    host: view.host,
    refusal: () => (view.filterActive ? FILTERED : null),
    sourceAt: (place) => sourceAtPlace({ line: place?.line ?? 0, col: 0 }),
    sourceFrom: ({ startLine, startCol }) => sourceAtPlace({ line: startLine, col: startCol }),
    // Steps go by lines.
    sourceFor(index, current) {
      if (!current) return sourceAtPlace({ line: 0, col: 0 });
      return sourceAtPlace({ line: index > current.index ? current.endLine + 1 : current.startLine, col: 0 });
    },
    sourceAtPoint(x, y) {
      const place = view.placeAtPoint(x, y);
      return place && sourceAtPlace(place);
    },
    placeOf: ({ startLine }) => ({ domain: 'text', line: startLine }),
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
