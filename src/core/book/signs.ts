/**
 * Signs: pictures that are paragraphs of their own, and yet stand in a line as its characters do. They are drawn in it, and
 * veiled with it. Where a book doesn't say how high a picture is, only its file tells, and that comes later.
 */

import type { Chapter, ParagraphLook, TextPicture } from './document.ts';

/** A higher picture, as it is in its file, is a figure between two lines. */
export const LINE_PICTURE_PX = 150;

/** The words for it are no part of the line: filled up, that would have a gap for each of them. */
export const lookOfSign = (sign: TextPicture): ParagraphLook => ({
  pictures: [sign],
  spans: [{ start: 0, end: sign.alt.length, kind: 'hidden' }],
});

/** So many signs in a row are no longer looked through. */
const REACH = 20;

export class Signs {
  readonly #isHigh: (asset: string) => boolean;

  /** `isHigh` tells which pictures are known to be higher than `LINE_PICTURE_PX`. */
  constructor(isHigh: (asset: string) => boolean) {
    this.#isHigh = isHigh;
  }

  /** Null for a paragraph that is none. Alone on its line, such a picture is a figure. */
  at({ assets, looks, paragraphs }: Chapter, paragraph: number): TextPicture | null {
    const [asset, look, next] = [assets?.[paragraph], looks?.[paragraph], looks?.[paragraph + 1]];
    if (!asset || look?.isHidden || (look?.joins !== 'line' && next?.joins !== 'line')) return null;
    if (!look?.sign && this.#isHigh(asset)) return null;
    const alt = paragraphs[paragraph]!;
    return {
      at: 0,
      asset,
      alt,
      isSmall: look?.sign !== undefined,
      isNote: look?.sign === 'note' && alt !== '',
    };
  }

  /** The text that a sign goes with: the nearest in its line, rather before it than behind it. */
  textBeside(chapter: Chapter, sign: number): number | null {
    const texts = [-1, 1].map((step) => lineFrom(chapter, sign, step).find((at) => !this.at(chapter, at)));
    return texts.find((text) => text !== undefined) ?? null;
  }

  /** The signs that may go with a text. */
  beside(chapter: Chapter, text: number): readonly number[] {
    return [-1, 1].flatMap((step) => {
      const line = lineFrom(chapter, text, step);
      const end = line.findIndex((at) => !this.at(chapter, at));
      return end < 0 ? line : line.slice(0, end);
    });
  }
}

/** The paragraphs that share the line with this one, in one direction. */
function lineFrom({ looks }: Chapter, paragraph: number, step: number): readonly number[] {
  const line: number[] = [];
  const joins = (at: number) => looks?.[step < 0 ? at : at + 1]?.joins === 'line';
  for (let at = paragraph; joins(at) && line.length < REACH; ) line.push((at += step));
  return line;
}
