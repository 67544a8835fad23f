/**
 * The sentences of a book, in the places that notes and fog use: chapter, paragraph, and the sentence within it. A stored
 * place holds no text, so after a change of the book it leads to what stands there now.
 */

import type { DocumentModel, TextSpan, TextSpanKind } from '../book/document.ts';
import { noteReferences } from '../book/footnotes.ts';
import type { DocAnchor } from '../project/narration.ts';
import { sentencesIn } from '../text/sentences.ts';
import { piecesOf } from './pieces.ts';
import type { SpeechUnit, UnitSource } from './source.ts';
import { cleanLineForSpeech } from './speakable.ts';

/** `index` counts over the whole book. Pieces of a very long sentence share its place. */
export interface DocSpeechUnit extends SpeechUnit, DocAnchor {
  /** Where it stands in its paragraph. */
  readonly start: number;
  readonly end: number;
}

/** What a reader would pass over: readings of characters that are read themselves, what is struck out, what isn't seen. */
const UNSPOKEN: ReadonlySet<TextSpanKind> = new Set(['rt', 'rp', 's', 'hidden']);

/** Blanks out stretches of a text, which keeps its length. */
function silenced(text: string, stretches: readonly Pick<TextSpan, 'start' | 'end'>[]): string {
  let spoken = '';
  for (const { start, end } of stretches.toSorted((a, b) => a.start - b.start)) {
    // One may lie within another.
    spoken += text.slice(spoken.length, start);
    spoken += ' '.repeat(Math.max(0, end - spoken.length));
  }
  return spoken + text.slice(spoken.length);
}

export function buildDocUnits(chapters: DocumentModel['chapters']): DocSpeechUnit[] {
  const units: DocSpeechUnit[] = [];
  chapters.forEach(({ paragraphs, looks }, chapter) => {
    const references = noteReferences({ title: '', chapters }, chapter);
    paragraphs.forEach((whole, paragraph) => {
      const beside = looks?.[paragraph]?.spans?.filter(({ kind }) => UNSPOKEN.has(kind)) ?? [];
      // A note that stands with its sign is read by whoever presses that.
      const note = looks?.[paragraph]?.sign === 'note' ? [{ start: 0, end: whole.length }] : [];
      const silent = [...(references.get(paragraph) ?? []), ...beside, ...note];
      const spoken = cleanLineForSpeech(silenced(whole, silent));
      let sentence = 0;
      for (const [from, to] of sentencesIn(whole)) {
        if (spoken.slice(from, to).trim() === '') continue;
        for (const [start, end] of piecesOf(spoken, from, to)) {
          const text = spoken.slice(start, end).trim();
          if (text !== '')
            units.push({ index: units.length, text, chapter, paragraph, sentence, start, end });
        }
        sentence++;
      }
    });
  });
  return units;
}

/** The sentence at a place, else what stands nearest behind it; −1 behind the last one. */
export function docAnchorToUnitIndex(units: readonly DocSpeechUnit[], anchor: DocAnchor): number {
  const { chapter, paragraph, sentence } = anchor;
  const inParagraph = (unit: DocSpeechUnit) => unit.chapter === chapter && unit.paragraph === paragraph;
  const exact = units.findIndex((unit) => inParagraph(unit) && unit.sentence === sentence);
  if (exact >= 0) return exact;
  return units.findIndex(
    (unit) => unit.chapter > chapter || (unit.chapter === chapter && unit.paragraph >= paragraph),
  );
}

export class DocUnitSource implements UnitSource<DocSpeechUnit> {
  private readonly units: readonly DocSpeechUnit[];
  private cursor: number;

  constructor(units: readonly DocSpeechUnit[], start = 0) {
    this.units = units;
    this.cursor = Math.max(0, start);
  }

  nextUnit(): DocSpeechUnit | null {
    return this.units[this.cursor++] ?? null;
  }
}
