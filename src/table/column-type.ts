/**
 * The type of a column, from the values that real tables have: some are missing, and numbers that begin as whole ones may have
 * decimals further down. Whatever checks cells asks here which are right.
 */

import { analyseColumn, type ColumnAnalysis } from './cell-structures.ts';
import { type ColumnSpec, parseBy } from './grammar.ts';
import {
  type Amount,
  decimalMarkOf,
  isMissing,
  isWhole,
  numbersOf,
  partsThousands,
  readAmount,
} from './numbers.ts';

/** Values of a column that are looked at for its structure. */
export const MAX_SAMPLE_PER_COLUMN = 200;

/** `sample`: the first values that are not blank. `all`: at least those of the whole column that are more than digits. */
export function analyseValues(
  sample: readonly string[],
  all: readonly string[],
  delim: string,
): ColumnAnalysis {
  const known = sample.filter((value) => !isMissing(value));
  if (known.length > 0 && known.every(readPlain)) {
    return { ...analyseColumn(known), defaultSpec: { k: 'atom', t: all.some(isDecimal) ? 'float' : 'int' } };
  }
  const analysis = analyseColumn(sample);
  const isTakenApart = analysis.recommended.length > 0 && areSurelyNumbers(known, all, delim);
  if (!isTakenApart) return analysis;
  const defaultSpec = analysis.atomFallback?.spec ?? { k: 'raw' };
  return { ...analysis, recommended: [], verdict: 'unknown', ambiguity: null, defaultSpec };
}

/**
 * Whether the commas and signs in a column belong to numbers, as in 「1.234,50 €」, and part no values. 「1,234」 alone may as
 * well be a list, and so may 「1,5」 but in a table whose cells are parted by semicolons: those leave the comma to decimals.
 */
function areSurelyNumbers(known: readonly string[], all: readonly string[], delim: string): boolean {
  const mark = decimalMarkOf(all, delim === ';' ? delim : ',');
  const isTelling = (value: string) => {
    const amount = readAmount(value, mark);
    return amount !== null && (amount.unit !== '' || !isWhole(amount));
  };
  return numbersOf(known, mark) !== null && known.some(isTelling);
}

/** Null for a number with a unit or parted thousands. */
function readPlain(text: string): Amount | null {
  const amount = readAmount(text);
  return amount?.unit === '' && !partsThousands(text) ? amount : null;
}

function isDecimal(text: string): boolean {
  // Most whole numbers are told at once.
  const amount = /[.e]/i.test(text) ? readPlain(text) : null;
  return amount !== null && !isWhole(amount);
}

/** Whether a cell is right in a column of this type. Among numbers the words for what is missing are, and spaces are no fault. */
export function isRight(spec: ColumnSpec, text: string): boolean {
  return isNumberIn(spec, text) || parseBy(spec, text).ok;
}

/** False for every text in a column that isn't one of numbers. */
export function isNumberIn(spec: ColumnSpec, text: string): boolean {
  if (spec.k !== 'atom' || (spec.t !== 'int' && spec.t !== 'float')) return false;
  return isMissing(text) || (readPlain(text) !== null && (spec.t === 'float' || !isDecimal(text)));
}
