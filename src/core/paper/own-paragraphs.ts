/**
 * How a text file parts its paragraphs by itself, told from some of its lines. Some texts break their lines at a fixed
 * width, as mails and old e-books do: what is set there as a paragraph would be a torn line.
 */

import { textUnits } from '../diff/long-lines.ts';

export interface OwnParagraphs {
  /** The columns that its lines fill, of which a Chinese character takes two. Null where a line is a paragraph. */
  readonly filled: number | null;
  /** Most of its paragraphs begin with an indent. */
  readonly isIndented: boolean;
}

/** Nobody breaks lines that are wider. */
const MOST_COLUMNS = 120;
/** What a line may lack of the full width, as a share: the next word had no room. */
const SHORTFALL = 0.15;
/** The share of the lines that must end at one width, among those that a paragraph goes on behind. */
const MOST = 0.6;
/** The share of all lines that may be wider than the full width, such as an address that can't be broken. */
const WIDER = 0.1;
/** The fewest lines that a paragraph must go on behind, and their share of all. Fewer are a heading or an address. */
const ENOUGH = { lines: 4, share: 0.2 };

export function ownParagraphsOf(lines: readonly string[]): OwnParagraphs {
  const texts = lines.map((line) => line.trimEnd());
  const count = texts.filter((text) => text !== '').length;
  const goingOn = texts.filter((text, at) => goesOn(text, texts[at + 1]));
  const hasEnough = goingOn.length >= Math.max(ENOUGH.lines, ENOUGH.share * count);
  const common = hasEnough ? commonWidth(goingOn.map(widthOf)) : null;
  // Behind a list of chapter names come wider lines.
  const isFilled = common !== null && texts.filter((text) => widthOf(text) > common).length <= WIDER * count;
  const filled = isFilled ? common : null;
  const begins = texts.filter((text, at) => text !== '' && !(filled && goesOn(texts[at - 1] ?? '', text)));
  const indented = begins.filter((text) => indentOf(text) > 0);
  return { filled, isIndented: indented.length > begins.length / 2 };
}

const widthOf = (text: string): number => textUnits(text, MOST_COLUMNS);

const indentOf = (text: string): number => text.length - text.trimStart().length;

/** An empty line or an indent begins another paragraph. */
const goesOn = (text: string, next = ''): boolean =>
  text !== '' && next !== '' && indentOf(next) <= indentOf(text);

/** The width at which most of the lines end, or nearly; null where there is none. */
function commonWidth(widths: readonly number[]): number | null {
  const endingAt = (full: number) =>
    widths.filter((width) => width <= full && width >= (1 - SHORTFALL) * full).length;
  const candidates = [...new Set(widths)].filter((width) => width <= MOST_COLUMNS).sort((a, b) => a - b);
  const common = candidates.findLast((full) => endingAt(full) > MOST * widths.length);
  return common ?? null;
}
