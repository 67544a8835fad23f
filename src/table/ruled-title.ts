/**
 * Payment services write many lines about the account above a bill, then 「--------交易记录明细列表--------」, and below it the names
 * of the columns. No other table is known by such a title.
 */

import { splitRow } from './cells.ts';
import { detectDelimiter } from './delimiter.ts';
import { areTitles, filledIn } from './titles.ts';

/** The lines at the top in which the title is looked for. */
const MOST_LINES = 40;
const RULE = '---';

export interface NamesBelowTitle {
  readonly line: number;
  readonly delim: string;
}

/** Null where no such title stands, or a table has begun above it. */
export function namesBelowRuledTitle(
  lines: readonly string[],
  delim?: string | null,
): NamesBelowTitle | null {
  for (let line = 1; line <= MOST_LINES && line < lines.length; line++) {
    if (!isRuledTitle(lines[line - 1]!)) continue;
    const found = { line, delim: delim || detectDelimiter([lines[line]!]) };
    const names = splitRow(lines[line]!, found.delim);
    if (names.length === 1 || filledIn(names) <= names.length / 2) continue;
    const above = lines.slice(0, line).map((text) => splitRow(text, found.delim));
    return areTitles(above, names.length) && !names.some(isValue) ? found : null;
  }
  return null;
}

/** Alone in its line, but for the delimiters that spreadsheets write behind it. */
function isRuledTitle(line: string): boolean {
  if (!line.slice(0, 2 * RULE.length).includes(RULE)) return false;
  const [title, ...others] = line.split(/[,;\t|]/).map((cell) => cell.replaceAll('"', '').trim());
  return title!.startsWith(RULE) && title!.endsWith(RULE) && /[^-\s]/.test(title!) && !others.some(Boolean);
}

/** A log has such titles as well, and below them its first entry with a time. */
const isValue = (cell: string) => /^\s*\[?\d/.test(cell);
