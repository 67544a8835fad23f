/**
 * Which words of a changed line have changed: both texts as short pieces, equal or their own. Lines that are too long, or
 * that have too little in common, get their common beginning and end instead.
 */

import { myersMatches } from './matching.ts';

/** UTF-16 units of each side of a changed line whose words are compared. */
const MAX_INLINE_DIFF_CHARS = 600;
const MAX_INLINE_EDIT_DISTANCE = 256;
const MAX_INLINE_WORK = 2_000_000;

export const INLINE_KIND = Object.freeze({ EQUAL: 'eq', DELETE: 'del', INSERT: 'ins' });
export type InlineKind = (typeof INLINE_KIND)[keyof typeof INLINE_KIND];

export interface InlineSegment {
  readonly kind: InlineKind;
  readonly text: string;
}

/** The pieces of each side make up its text; those that are equal make up the same text on both. */
export interface InlineDiff {
  readonly a: readonly InlineSegment[];
  readonly b: readonly InlineSegment[];
  /** Only the common beginning and end were looked for. */
  readonly truncated: boolean;
}

export interface InlineOptions {
  readonly maxChars?: number;
  readonly maxDistance?: number;
}

/** White space, words of ASCII letters and digits, and every other character by itself. */
function tokenize(text: string): readonly string[] {
  return text.match(/\s+|\w+|./gsu) ?? [];
}

export function inlineDiff(
  a: string,
  b: string,
  { maxChars = MAX_INLINE_DIFF_CHARS, maxDistance = MAX_INLINE_EDIT_DISTANCE }: InlineOptions = {},
): InlineDiff {
  if (a === b) return { a: joined([equal(a)]), b: joined([equal(b)]), truncated: false };
  if (Math.max(a.length, b.length) > maxChars) return commonEnds(a, b);
  const [inA, inB] = [tokenize(a), tokenize(b)];
  const matches = myersMatches(inA, inB, maxDistance, { remaining: MAX_INLINE_WORK });
  if (!matches) return commonEnds(a, b);
  return {
    a: cutAt(matches.a, inA, INLINE_KIND.DELETE),
    b: cutAt(matches.b, inB, INLINE_KIND.INSERT),
    truncated: false,
  };
}

const equal = (text: string): InlineSegment => ({ kind: INLINE_KIND.EQUAL, text });

function cutAt(matched: Int32Array, tokens: readonly string[], own: InlineKind): readonly InlineSegment[] {
  const isMatched = new Set(matched);
  return joined(tokens.map((text, at) => (isMatched.has(at) ? equal(text) : { kind: own, text })));
}

/** No piece is empty, and no two neighbours are of one kind. */
function joined(pieces: readonly InlineSegment[]): readonly InlineSegment[] {
  const segments: InlineSegment[] = [];
  for (const piece of pieces) {
    const last = segments.at(-1);
    if (last?.kind === piece.kind) segments.splice(-1, 1, { ...piece, text: last.text + piece.text });
    else if (piece.text !== '') segments.push(piece);
  }
  return segments;
}

/** Whole characters only. */
function commonEnds(a: string, b: string): InlineDiff {
  const [inA, inB] = [[...a], [...b]];
  const shorter = Math.min(inA.length, inB.length);
  let start = 0;
  while (start < shorter && inA[start] === inB[start]) start++;
  let tail = 0;
  while (tail < shorter - start && inA.at(-1 - tail) === inB.at(-1 - tail)) tail++;
  const sideOf = (characters: readonly string[], own: InlineKind) => {
    const end = characters.length - tail;
    return joined([
      equal(characters.slice(0, start).join('')),
      { kind: own, text: characters.slice(start, end).join('') },
      equal(characters.slice(end).join('')),
    ]);
  };
  return {
    a: sideOf(inA, INLINE_KIND.DELETE),
    b: sideOf(inB, INLINE_KIND.INSERT),
    truncated: true,
  };
}

/** The share of what both sides have in common, white space aside: unrelated sentences share their spaces, too. */
export function inlineEqualRate({ a, b }: Pick<InlineDiff, 'a' | 'b'>): number {
  const sizeOf = (segments: readonly InlineSegment[]) =>
    segments.reduce((sum, { text }) => sum + text.replace(/\s+/g, '').length, 0);
  const larger = Math.max(sizeOf(a), sizeOf(b));
  return larger === 0 ? 1 : sizeOf(a.filter(({ kind }) => kind === INLINE_KIND.EQUAL)) / larger;
}

/** Both sides as one text in reading order: what was deleted stands before what came in its place. */
export function mergeInlineSegments({ a, b }: Pick<InlineDiff, 'a' | 'b'>): readonly InlineSegment[] {
  /** By place in the common text, what one side alone has there. */
  const ownOf = (segments: readonly InlineSegment[]) => {
    const own = new Map<number, string>();
    let place = 0;
    for (const { kind, text } of segments) {
      if (kind === INLINE_KIND.EQUAL) place += text.length;
      else own.set(place, (own.get(place) ?? '') + text);
    }
    return own;
  };
  const [deleted, inserted] = [ownOf(a), ownOf(b)];
  const common = a.reduce((all, { kind, text }) => (kind === INLINE_KIND.EQUAL ? all + text : all), '');
  const places = [...new Set([0, ...deleted.keys(), ...inserted.keys()])].sort((x, y) => x - y);
  return joined(
    places.flatMap((place, at) => [
      { kind: INLINE_KIND.DELETE, text: deleted.get(place) ?? '' },
      { kind: INLINE_KIND.INSERT, text: inserted.get(place) ?? '' },
      equal(common.slice(place, places[at + 1])),
    ]),
  );
}
