/**
 * Lines are cut at their line feeds. Carriage returns before one are still there, and are no part of the text: some writers
 * leave several.
 */

/** Counted from the end: an expression would look at a row of returns within the line once for each of them. */
export function withoutReturns(line: string): string {
  let end = line.length;
  while (line[end - 1] === '\r') end--;
  return end === line.length ? line : line.slice(0, end);
}

/**
 * Whether a text that takes the place of another would end its line in the middle. Carriage returns that stood alone within
 * the old one were text and stay it; a further one, or one that comes to stand at the end, would not.
 */
export const breaksLine = (text: string, before = ''): boolean =>
  changesEnding(text, before) || countReturns(text) > countReturns(before);

/** Whether such a text would make two lines of one, or its end a part of the line's ending. */
export const changesEnding = (text: string, before = ''): boolean =>
  text.includes('\n') || (text.endsWith('\r') && !before.endsWith('\r'));

const countReturns = (text: string) => text.split('\r').length - 1;

/** A field would drop a carriage return that stands alone, or make a line break of it: there it is shown by this sign. */
export const RETURN_SIGN = '␍';

export const withReturnSigns = (text: string) => text.replaceAll('\r', RETURN_SIGN);
