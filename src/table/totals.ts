/** What the numbers among some cells come to, in words that are true to the last digit they show. */

import { type Amount, compareAmounts, type DecimalMark, readAmount, wholeOf } from './numbers.ts';

export interface Totals {
  readonly count: number;
  readonly empty: number;
  readonly numeric: number;
  /** Null without a number, and for numbers of different units: $5 and €5 come to nothing. */
  readonly figures: Readonly<Record<'sum' | 'average' | 'least' | 'greatest', string>> | null;
}

/** `marks`: the decimal mark of each column that the rows have cells of. */
export function totalsOf(rows: readonly (readonly string[])[], marks: readonly DecimalMark[]): Totals {
  const amounts: Amount[] = [];
  let [count, empty] = [0, 0];
  for (const cells of rows) {
    count += cells.length;
    for (const [at, cell] of cells.entries()) {
      const amount = readAmount(cell, marks[at]);
      if (amount) amounts.push(amount);
      else if (cell.trim() === '') empty++;
    }
  }
  return { count, empty, numeric: amounts.length, figures: figuresOf(amounts) };
}

function figuresOf(amounts: readonly Amount[]): Totals['figures'] {
  const [first] = amounts;
  if (!first || amounts.some(({ unit }) => unit !== first.unit)) return null;
  const sum = sumOf(amounts);
  const extreme = (sign: 1 | -1) => {
    const found = amounts.reduce((a, b) => (sign * compareAmounts(a, b) < 0 ? b : a));
    return wholeOf(found) ?? found.value;
  };
  const text = (value: number | bigint) => textOf(value, first.unit);
  return {
    sum: text(sum),
    average: text(Number(sum) / amounts.length),
    least: text(extreme(-1)),
    greatest: text(extreme(1)),
  };
}

function sumOf(amounts: readonly Amount[]): number | bigint {
  let [sum, size] = [0, 0];
  for (const { value } of amounts) {
    sum += value;
    size += Math.abs(value);
  }
  if (size <= Number.MAX_SAFE_INTEGER) return sum;
  // Doubles have too few digits: whole numbers are added up in full.
  let whole = 0n;
  for (const amount of amounts) {
    const next = wholeOf(amount);
    if (next === null) return sum;
    whole += next;
  }
  return whole;
}

/** Whole numbers in full, others with as many digits as a sum of doubles can be trusted with. */
function textOf(value: number | bigint, unit: string): string {
  const isExact = typeof value === 'bigint' || Number.isSafeInteger(value);
  const digits = String(isExact ? value : Number(value.toPrecision(12)));
  if (/[%‰]/.test(unit)) return digits + unit;
  return digits.startsWith('-') ? `-${unit}${digits.slice(1)}` : unit + digits;
}
