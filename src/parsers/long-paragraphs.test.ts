/*
 * Cuts texts longer than PART_LENGTH and checks where the pieces end and what they carry. One case
 * tries the places for a cut from best to worst, the other follows breaks, spans and pictures
 * across a cut.
 */
import { expect, it } from 'vitest';
import { PART_LENGTH } from '../core/book/parts.ts';
import { cutLongParagraphs } from './long-paragraphs.ts';

const cut = (text: string, look = {}) => cutLongParagraphs([{ text, look }], ({ text }) => ({ text, look }));

it.each<[at: string, piece: string, end: string]>([
  ['lines', '他走了。雪停了\n', '了'],
  ['sentences', '“雪停了。”他走 ', '”'],
  ['blanks', 'snow ', 'w'],
  ['characters', '𠮷', '\udfb7'],
])('cuts what nobody could wait for at the end of %s', (_, piece, end) => {
  // Two and a half parts take two cuts. The better end wins, so the text with lines is not cut at
  // its full stops.
  const text = piece.repeat((2.5 * PART_LENGTH) / piece.length).trim();
  const pieces = cut(text).map((paragraph) => paragraph.text);
  expect(pieces).toHaveLength(3);
  expect(pieces.slice(0, 2).map((each) => [each.length <= PART_LENGTH, each.at(-1)])).toEqual([
    [true, end],
    [true, end],
  ]);
  // Blanks at a cut are dropped, so only the rest is compared.
  expect(pieces.join('').replace(/\s/g, '')).toBe(text.replace(/\s/g, ''));
});

it('leaves what stands beside the text on its characters', () => {
  const line = `${'字'.repeat(999)} `;
  const text = line.repeat(250).trim();
  const at = 180_000;
  const breaks = Array.from({ length: 249 }, (_, index) => ({ at: 1000 * (index + 1), lines: 1, indent: 0 }));
  const marks = [at, 199_500].map((start) => ({ start, end: start + 900, kind: 'sup' as const }));
  const pictures = [at, text.length].map((at) => ({ at, asset: 'a.png', alt: '', isSmall: true }));
  // The last break below PART_LENGTH, at 199,000, becomes the cut. Behind it the mark from 199,500
  // starts at 500, the break on the cut itself is gone, and only the first piece has the marker.
  const [first, second] = cut(text, { marker: '1.', inset: 2, breaks, spans: marks, pictures });
  expect(first).toMatchObject({ look: { marker: '1.', inset: 2, pictures: [{ at }] } });
  expect(first!.text).toHaveLength(198_999);
  expect(second!.look).toEqual({
    inset: 2,
    breaks: breaks.slice(0, 50),
    spans: [{ start: 500, end: 1400, kind: 'sup' }],
    pictures: [{ at: second!.text.length, asset: 'a.png', alt: '', isSmall: true }],
  });
});
