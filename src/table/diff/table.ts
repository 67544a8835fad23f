/** A table as it is compared: what is known of its header, and its lines. */

import { withoutReturns } from '../../core/text/line-ends.ts';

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
  /** Without its end. */
  readonly text: string;
  readonly hasReturn: boolean;
}

export function* dataLines(table: ComparedTable): Generator<DataLine, void, void> {
  for (let start = table.depth; start < table.lineCount; start += LINES_AT_ONCE) {
    const texts = table.readLines(start, Math.min(LINES_AT_ONCE, table.lineCount - start));
    for (const [at, line] of texts.entries()) {
      const text = withoutReturns(line);
      yield { line: start + at, text, hasReturn: text.length < line.length };
    }
  }
}
