/**
 * Lines too long for the screen: whether one fits its pane, and which stretch of a very long one is drawn. A minified file
 * is one line of a million characters, and what has changed in it is one word.
 */

/** Longer lines are drawn in part. */
export const LONGEST_DRAWN_LINE = 10_000;

export interface Stretch {
  readonly text: string;
  /** Where it begins in the line, in UTF-16 units. */
  readonly from: number;
  /** The line goes on behind it. */
  readonly more: boolean;
}

/** A part of a line, from one place to another, as far as it can be drawn. */
export function partOf(line: string, from: number, to: number): Stretch {
  const start = isInsideCharacter(line, from) ? from - 1 : from;
  const text = cutText(
    line.slice(start, start + LONGEST_DRAWN_LINE + 1),
    Math.min(LONGEST_DRAWN_LINE, to - start),
  );
  return { text, from: start, more: start + text.length < line.length };
}

/** At most so many UTF-16 units, and only whole characters. */
export function cutText(text: string, most: number): string {
  return text.slice(0, isInsideCharacter(text, most) ? most - 1 : most);
}

const isInsideCharacter = (text: string, at: number) =>
  at > 0 && /^[\ud800-\udbff][\udc00-\udfff]$/.test(text.slice(at - 1, at + 1));

const WIDE =
  /[\u1100-\u115f\u2329\u232a\u2e80-\u303e\u3040-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff00-\uff60\uffe0-\uffe6\u{1f300}-\u{1f9ff}\u{20000}-\u{3fffd}]/u;

/**
 * The columns that a text takes on the screen, counted until they are more than `limit`. Columns of tables are measured
 * otherwise, by `visualWidth`: their widths are kept, and must not change with what this counts.
 */
export function textUnits(text: string | null | undefined, limit = Number.POSITIVE_INFINITY): number {
  let units = 0;
  for (const character of text ?? '') {
    units += WIDE.test(character) ? 2 : 1;
    if (units > limit) break;
  }
  return units;
}
