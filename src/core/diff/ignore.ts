/** What makes no difference between two lines of a comparison. Carriage returns at their end never do. */

import { withoutReturns } from '../text/line-ends.ts';

export type DiffIgnore = 'none' | 'whitespace' | 'case';
export const DEFAULT_DIFF_IGNORE: DiffIgnore = 'none';

/** What is compared of a line. */
export function normalizeLine(line: string, ignore: DiffIgnore = DEFAULT_DIFF_IGNORE): string {
  const text = withoutReturns(line);
  if (ignore === 'whitespace') return text.replace(/\s+/g, '');
  return ignore === 'case' ? text.toLowerCase() : text;
}
