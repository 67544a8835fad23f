/** Books, read aloud by their sentences. */

import {
  buildDocUnits,
  type DocSpeechUnit,
  DocUnitSource,
  docAnchorToUnitIndex,
} from '../../core/speech/document-source.ts';
import type { NarratedReader } from '../shell/open-file.ts';
import type { Narrated } from './narrated.ts';

export function narrateBook(reader: NarratedReader): Narrated<DocSpeechUnit> {
  const { viewport } = reader;
  const units = buildDocUnits(reader.doc?.chapters ?? []);
  const from = (index: number) => new DocUnitSource(units, index);

  return {
    host: viewport,
    refusal: () => (units.length === 0 ? '这本书没有可以朗读的文字' : null),
    sourceAt(place) {
      // The number of a sentence counts all before it, and a book may have gained some since.
      if (place?.anchor) return from(docAnchorToUnitIndex(units, place.anchor));
      return from(place?.unitIndex ?? 0);
    },
    sourceFrom: ({ index }) => from(index),
    sourceFor: from,
    sourceAtPoint(x, y) {
      const place = reader.placeAtPoint(x, y);
      if (!place) return null;
      const { chapter, paragraph, offset } = place;
      const index = units.findIndex(
        (unit) => unit.chapter === chapter && unit.paragraph === paragraph && unit.end > offset,
      );
      return index < 0 ? null : from(index);
    },
    placeOf({ chapter, paragraph, sentence, index }) {
      return { domain: 'doc', anchor: { chapter, paragraph, sentence }, unitIndex: index };
    },
    reveal(unit) {
      const [box] = reader.setNarrationHighlight(unit)?.getClientRects() ?? [];
      const { left, right, top, bottom } = viewport.getBoundingClientRect();
      const isShown = box && box.left >= left && box.left < right && box.top >= top && box.bottom <= bottom;
      if (!isShown) reader.reveal({ chapter: unit.chapter, paragraph: unit.paragraph, offset: unit.start });
      return true;
    },
    clearFog: ({ chapter, paragraph, start, end }) => void reader.revealAt(chapter, paragraph, start, end),
    mark(unit) {
      const sentence = reader.setNarrationHighlight(unit);
      return sentence ? [sentence] : [];
    },
  };
}
