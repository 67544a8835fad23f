/**
 * Lines are cut at their line feeds. Carriage returns before one are still there, and are no part of the text: some writers
 * leave several.
 */

export const withoutReturns = (line: string): string =>
  line.endsWith('\r') ? line.replace(/\r+$/, '') : line;
