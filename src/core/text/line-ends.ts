/** Lines are cut at their line feeds: a carriage return before one is still there, and is no part of the text. */

export const withoutReturn = (line: string): string => (line.endsWith('\r') ? line.slice(0, -1) : line);

/** For comparing: some writers leave several. */
export const withoutReturns = (line: string): string =>
  line.endsWith('\r') ? line.replace(/\r+$/, '') : line;
