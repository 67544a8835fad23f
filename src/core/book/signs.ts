/**
 * Signs: pictures that are paragraphs of their own, and yet stand in a line as its characters do. They are drawn in it, and
 * veiled with it.
 */

import type { Chapter, ParagraphLook, TextPicture } from './document.ts';

/** Null for a paragraph that is none. Alone on its line, such a picture is a figure. */
export function signAt({ assets, looks, paragraphs }: Chapter, paragraph: number): TextPicture | null {
  const [asset, look, next] = [assets?.[paragraph], looks?.[paragraph], looks?.[paragraph + 1]];
  if (!asset || !look?.sign || (look.joins !== 'line' && next?.joins !== 'line')) return null;
  const alt = paragraphs[paragraph]!;
  return { at: 0, asset, alt, isSmall: true, isNote: look.sign === 'note' && alt !== '' };
}

/** The words for it are no part of the line: filled up, that would have a gap for each of them. */
export const lookOfSign = (sign: TextPicture): ParagraphLook => ({
  pictures: [sign],
  spans: [{ start: 0, end: sign.alt.length, kind: 'hidden' }],
});

/** The text that a sign goes with: the nearest in its line, rather before it than behind it. */
export function textBeside(chapter: Chapter, sign: number): number | null {
  return (
    [-1, 1].map((step) => lineFrom(chapter, sign, step).find((at) => !signAt(chapter, at))).find(isThere) ??
    null
  );
}

/** The signs that may go with a text. */
export function signsBeside(chapter: Chapter, text: number): readonly number[] {
  return [-1, 1].flatMap((step) => {
    const line = lineFrom(chapter, text, step);
    const end = line.findIndex((at) => !signAt(chapter, at));
    return end < 0 ? line : line.slice(0, end);
  });
}

const isThere = (at: number | undefined) => at !== undefined;

/** So many signs in a row are no longer looked through. */
const REACH = 20;

/** The paragraphs that share the line with this one, in one direction. */
function lineFrom({ looks }: Chapter, paragraph: number, step: number): readonly number[] {
  const line: number[] = [];
  const joins = (at: number) => looks?.[step < 0 ? at : at + 1]?.joins === 'line';
  for (let at = paragraph; joins(at) && line.length < REACH; ) line.push((at += step));
  return line;
}
