/** How the columns of two tables write decimals, found out for those where it makes a difference. */

import { splitColumn } from '../cells.ts';
import type { DecimalMarks } from '../compare.ts';
import { type DecimalMark, decimalMarkOf } from '../numbers.ts';
import type { MatchedColumn } from './columns.ts';
import type { TablePair } from './header.ts';
import { type ComparedTable, dataLines } from './table.ts';

export class ColumnMarks {
  readonly #tables: TablePair;
  /** By column, on each side. */
  readonly #known = [new Map<number, DecimalMark>(), new Map<number, DecimalMark>()] as const;

  constructor(tables: TablePair) {
    this.#tables = tables;
  }

  of(side: 0 | 1, col: number): DecimalMark {
    const known = this.#known[side].get(col) ?? readMark(this.#tables[side], col);
    this.#known[side].set(col, known);
    return known;
  }

  readonly ofBoth = ({ aCol, bCol }: MatchedColumn): DecimalMarks => [this.of(0, aCol), this.of(1, bCol)];

  /** What has been found out: nobody needed any other. */
  found({ aCol, bCol }: MatchedColumn): DecimalMarks {
    return [this.#known[0].get(aCol) ?? '.', this.#known[1].get(bCol) ?? '.'];
  }
}

function readMark(table: ComparedTable, col: number): DecimalMark {
  const texts: string[] = [];
  for (const { text } of dataLines(table)) {
    const cell = text.includes(',') ? splitColumn(text, table.delim, col) : '';
    if (cell.includes(',')) texts.push(cell);
  }
  return decimalMarkOf(texts, table.delim);
}
