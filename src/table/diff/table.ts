/** A table as it is compared: what is known of its header, and its lines. */

import { withoutReturns } from '../../core/text/line-ends.ts';
import { endsInQuotes } from '../quotes.ts';

export interface TableHeader {
  /** Lines above the data. */
  readonly depth: number;
  readonly names: readonly string[];
  /** The names are numbers: the table has none of its own. */
  readonly synthetic: boolean;
  readonly delim: string;
}

export interface ComparedTable extends TableHeader {
  readonly lineCount: number;
  /** Lines by their number in the file, as they stand there. */
  readLines(start: number, count: number): readonly string[];
}

const LINES_AT_ONCE = 4096;

export const dataRowCount = ({ lineCount, depth }: ComparedTable) => Math.max(0, lineCount - depth);

export interface DataLine {
  readonly line: number;
  /** The line without its end. */
  readonly text: string;
  readonly hasReturn: boolean;
}

/** Some cells go on over several lines: these are no rows, and what stands first in them is no key. */
export class RecordsOverLines extends Error {}

/** Fails where a line of data isn't a record of its own. */
export function* dataLines({
  depth,
  delim,
  lineCount,
  readLines,
}: ComparedTable): Generator<DataLine, void, void> {
  let isInQuotes = false;
  for (let start = 0; start < lineCount; start += LINES_AT_ONCE) {
    const texts = readLines(start, Math.min(LINES_AT_ONCE, lineCount - start));
    for (const [at, line] of texts.entries()) {
      const isData = start + at >= depth;
      if (isInQuotes && isData) throw new RecordsOverLines();
      const text = withoutReturns(line);
      isInQuotes = endsInQuotes(text, delim, isInQuotes);
      if (isData) yield { line: start + at, text, hasReturn: text.length < line.length };
    }
  }
}
