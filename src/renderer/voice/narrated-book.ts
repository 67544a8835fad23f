/** Books, read aloud by their sentences. */

import {
  buildDocUnits,
  type DocSpeechUnit,
  DocUnitSource,
  docAnchorToUnitIndex,
} from '../../core/voice/document-source.ts';
import { BEFORE_WORDS } from '../../core/voice/speakable.ts';
import type { NarratedReader } from '../shell/open-file.ts';
import type { Box, Narrated, NarrationPlace } from './narrated.ts';
import { fromFirstWord } from './sentence-mark.ts';

const EDGE_PX = 1;

export function narrateBook(reader: NarratedReader): Narrated<DocSpeechUnit> {
  const { viewport } = reader;
  const units = buildDocUnits(reader.doc?.chapters ?? []);
  const from = (index: number) => new DocUnitSource(units, index);

  const placeOf = ({ chapter, paragraph, sentence, index }: DocSpeechUnit): NarrationPlace => ({
    domain: 'doc',
    anchor: { chapter, paragraph, sentence },
    unitIndex: index,
  });

  /** Pages lie side by side, and the window may have room for more than the one that shows. */
  function area(): Box {
    const [view, page] = [viewport, reader.content].map((element) => element.getBoundingClientRect());
    return {
      left: Math.max(view!.left, page!.left),
      right: Math.min(view!.right, page!.right),
      top: Math.max(view!.top, page!.top),
      bottom: Math.min(view!.bottom, page!.bottom),
    };
  }

  /** The blank before it may hang at the end of the page before. */
  function firstWordOf({ chapter, paragraph, start, end }: DocSpeechUnit): number {
    const text = reader.doc?.chapters[chapter]?.paragraphs[paragraph] ?? '';
    return start === 0 ? 0 : start + BEFORE_WORDS.exec(text.slice(start, end))![0].length;
  }

  /** The lines of the sentence, without the blank before it. */
  function linesOf(unit: DocSpeechUnit): readonly DOMRect[] {
    const sentence = reader.setNarrationHighlight(unit);
    return sentence ? [...fromFirstWord(sentence).getClientRects()] : [];
  }

  return {
    host: viewport,
    beginning: units[0] ? placeOf(units[0]) : { domain: 'doc' },
    area,
    refusal: () => (units.length === 0 ? '这本书没有可以朗读的文字' : null),
    sourceAt(place) {
      // The number of a sentence counts all before it, and a book may have gained some since.
      if (place?.anchor) return from(docAnchorToUnitIndex(units, place.anchor));
      return from(place?.unitIndex ?? 0);
    },
    sourceInView() {
      const { chapter, paragraph, offset } = reader.firstPlace();
      const text = reader.doc?.chapters[chapter]?.paragraphs[paragraph] ?? '';
      // The blank before a sentence may hang at the end of the page before.
      const start = text.slice(0, offset).trimEnd().length;
      const index = units.findIndex(
        (unit) =>
          unit.chapter > chapter ||
          (unit.chapter === chapter &&
            (unit.paragraph > paragraph || (unit.paragraph === paragraph && unit.start >= start))),
      );
      return from(index < 0 ? units.length - 1 : index);
    },
    sourceFrom: ({ index }) => from(index),
    sourceAfter: ({ index }) => from(index + 1),
    sourceAtPoint(x, y) {
      const place = reader.placeAtPoint(x, y);
      if (!place) return null;
      const { chapter, paragraph, offset } = place;
      const index = units.findIndex(
        (unit) => unit.chapter === chapter && unit.paragraph === paragraph && unit.end > offset,
      );
      return index < 0 ? null : from(index);
    },
    placeOf,
    reveal(unit) {
      if (!isShown(area(), linesOf(unit))) reader.reveal({ ...unit, offset: firstWordOf(unit) });
      return true;
    },
    shareOnPage(unit) {
      const { right } = area();
      const lines = linesOf(unit);
      const widthOf = (some: readonly DOMRect[]) => some.reduce((sum, { width }) => sum + width, 0);
      return widthOf(lines.filter(({ left }) => left < right)) / widthOf(lines);
    },
    revealEnd: (unit) => void reader.reveal({ ...unit, offset: unit.end - 1 }),
    clearFog: ({ chapter, paragraph, start, end }) => void reader.revealAt(chapter, paragraph, start, end),
    mark(unit) {
      const sentence = reader.setNarrationHighlight(unit);
      return sentence ? [sentence] : [];
    },
  };
}

/**
 * Whether the first of these lines is on the page, and none below it: the last ones may stand on the next page. Edges are
 * read back in fractions of a px where the display is scaled.
 */
function isShown(area: Box, lines: readonly Box[]): boolean {
  const [first] = lines;
  const begins = first && first.left >= area.left - EDGE_PX && first.left < area.right;
  return !!begins && first.top >= area.top - EDGE_PX && lines.at(-1)!.bottom <= area.bottom + EDGE_PX;
}
