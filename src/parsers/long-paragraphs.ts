/**
 * Cuts a paragraph that would keep every reader waiting into several, at the end of a line or a sentence. Ordinary ones
 * stay as they are, so the same file gives the same paragraphs.
 */

import type { ParagraphLook } from '../core/book/document.ts';
import { PART_LENGTH } from '../core/book/parts.ts';

interface Paragraph {
  readonly text: string;
  readonly look?: ParagraphLook | null;
}

/** `next` is where the one behind it begins: blanks between them are gone. */
type Stretch = readonly [from: number, next: number];

/** A paragraph that goes on has the text and the look of its stretch, and nothing else of the first. */
export function cutLongParagraphs<Kind extends Paragraph>(
  paragraphs: readonly Kind[],
  goingOn: (first: Kind) => Kind,
): readonly Kind[] {
  if (paragraphs.every(({ text }) => text.length <= PART_LENGTH)) return paragraphs;
  return paragraphs.flatMap((paragraph) => {
    const { text, look } = paragraph;
    if (text.length <= PART_LENGTH) return [paragraph];
    return stretchesOf(text, look?.breaks?.map(({ at }) => at) ?? []).map(([from, next]) => {
      const stretch = text.slice(from, next).trimEnd();
      return {
        ...(from === 0 ? paragraph : goingOn(paragraph)),
        text: stretch,
        ...(look && { look: lookWithin(look, [from, next], stretch.length) }),
      };
    });
  });
}

/** Where a long paragraph may be parted, from the best places to the worst. */
const ENDS = [/\n/g, /[。！？；…][”’」』）]*|[.!?;](?=\s)/g, /\s/g];

function stretchesOf(text: string, lineEnds: readonly number[]): readonly Stretch[] {
  const stretches: Stretch[] = [];
  let from = 0;
  let line = 0;
  while (text.length - from > PART_LENGTH) {
    const middle = from + PART_LENGTH / 2;
    const last = from + PART_LENGTH;
    while ((lineEnds[line] ?? last) < last) line += 1;
    const lineEnd = lineEnds[line - 1] ?? 0;
    const to = lineEnd > middle ? lineEnd : middle + endWithin(text.slice(middle, last));
    const next = to + text.slice(to).search(/\S/);
    stretches.push([from, next]);
    from = next;
  }
  return [...stretches, [from, Number.POSITIVE_INFINITY]];
}

/** Where to cut a text that goes on; never between the two halves of a character. */
function endWithin(text: string): number {
  for (const end of ENDS) {
    const last = [...text.matchAll(end)].at(-1);
    if (last) return last.index + last[0].length;
  }
  return /[\ud800-\udbff]$/.test(text) ? text.length - 1 : text.length;
}

function lookWithin(look: ParagraphLook, [from, next]: Stretch, length: number): ParagraphLook {
  const place = (offset: number) => Math.min(Math.max(offset - from, 0), length);
  const placed = <Item extends { readonly at: number }>(items?: readonly Item[]) =>
    items?.filter(({ at }) => at >= from && at < next).map((item) => ({ ...item, at: place(item.at) }));
  const clipped = <Item extends { readonly start: number; readonly end: number }>(items?: readonly Item[]) =>
    items
      ?.filter(({ start, end }) => start < next && (end > from || start >= from))
      .map((item) => ({ ...item, start: place(item.start), end: place(item.end) }));
  const { inset, breaks, spans, pictures, references, emptyCells } = look;
  return {
    ...(from === 0 ? look : inset && { inset }),
    ...(breaks && { breaks: placed(breaks)!.filter(({ at }) => at > 0 && at < length) }),
    ...(spans && { spans: clipped(spans)! }),
    ...(pictures && { pictures: placed(pictures)! }),
    ...(references && { references: clipped(references)! }),
    ...(emptyCells && { emptyCells: placed(emptyCells)! }),
  };
}
