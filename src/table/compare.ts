/**
 * When two cells count as equal though their texts differ: by value where the whole cell, or a part of a list, is a number,
 * and letter by letter for names, versions and codes. A false alarm costs a report its credit, so the check of a value lives
 * with what a double can't hold.
 */

import { type AtomType, type ColumnSpec, looksBoolean, parseBy, serializeBy } from './grammar.ts';
import { type DecimalMark, hasLeadingZeros, isSameAmount, isWhole, readAmount } from './numbers.ts';

export type CompareMode = 'numeric' | 'exact' | 'structural';

const ATOM_COMPARE: Readonly<Record<AtomType, CompareMode>> = {
  int: 'numeric',
  float: 'numeric',
  bool: 'numeric',
  string: 'exact',
  uuid: 'exact',
};

export function defaultCompareMode(spec: ColumnSpec | null): CompareMode {
  const allOf = (specs: readonly ColumnSpec[]) =>
    specs.some((each) => defaultCompareMode(each) === 'exact') ? 'exact' : 'numeric';
  switch (spec?.k) {
    case 'atom':
      return ATOM_COMPARE[spec.t] ?? 'exact';
    case 'list':
      return defaultCompareMode(spec.item);
    case 'pair':
      return allOf([spec.key, spec.val]);
    case 'tuple':
      return allOf(spec.items);
    case 'decode':
      return 'structural';
    default:
      return 'exact';
  }
}

type AreEqual = (a: string, b: string) => boolean;

/** How the columns of two cells write decimals. */
export type DecimalMarks = readonly [a: DecimalMark, b: DecimalMark];

const POINTS: DecimalMarks = ['.', '.'];
/** What parts the values of a list: a point, a dash or a blank may belong to a version, a date or a name. */
const BETWEEN_VALUES = /([;|#:])/;

export function equalUnder(
  mode: string,
  a: string,
  b: string,
  spec: ColumnSpec | null = null,
  [markA, markB] = POINTS,
): boolean {
  return areEqual(mode, a, b, spec, () =>
    pairwise(a, b, BETWEEN_VALUES, (x, y) => {
      const [inA, inB] = [amountOf(x, markA), amountOf(y, markB)];
      return inA !== null && inB !== null && isSameAmount(inA, inB);
    }),
  );
}

/**
 * The same text for cells that are equal, but for the last digits of decimals: equal rows are found by it. `markOf` is asked
 * where a comma may part decimals.
 */
export function commonForm(mode: string, text: string, markOf: () => DecimalMark): string {
  const words = text.replace(/[A-Za-z0-9]+/g, (word) => (looksBoolean(word) ? word.toLowerCase() : word));
  if (mode !== 'numeric') return words;
  const formOf = (part: string) => {
    const amount = amountOf(part, part.includes(',') && readAmount(part, ',') ? markOf() : '.');
    if (!amount) return part;
    const { numeral, unit, value } = amount;
    // Whole numbers may have more digits than a double.
    return unit + (isWhole(amount) && numeral.length > 15 ? numeral : value.toPrecision(15));
  };
  return words.split(BETWEEN_VALUES).map(formOf).join('');
}

/** Null for what is a text, however much it looks like a number. */
function amountOf(text: string, mark: DecimalMark) {
  const amount = text === text.trim() ? readAmount(text, mark) : null;
  return amount && hasLeadingZeros(amount) ? null : amount;
}

function areEqual(
  mode: string,
  a: string,
  b: string,
  spec: ColumnSpec | null,
  byNumbers: () => boolean,
): boolean {
  if (a === b || equalAsBooleans(a, b)) return true;
  if (mode === 'numeric') return byNumbers();
  if (mode !== 'structural' || !spec) return false;
  const [inA, inB] = [parseBy(spec, a), parseBy(spec, b)];
  return inA.ok && inB.ok && deepEqual(inA.v, inB.v);
}

/** Whether two texts differ only in how their booleans are written, and have some. */
function equalAsBooleans(a: string, b: string): boolean {
  let hasBoolean = false;
  const areEqualWords = pairwise(a, b, /([^A-Za-z0-9]+)/, (x, y) => {
    const areBooleans = looksBoolean(x) && looksBoolean(y);
    hasBoolean ||= areBooleans;
    return x === y || (areBooleans && x.toLowerCase() === y.toLowerCase());
  });
  return areEqualWords && hasBoolean;
}

/** Cuts both at the same kind of separators, which must match as well. */
function pairwise(a: string, b: string, separators: RegExp, equal: AreEqual): boolean {
  const [inA, inB] = [a.split(separators), b.split(separators)];
  return inA.length === inB.length && inA.every((part, i) => part === inB[i] || equal(part, inB[i]!));
}

/** Whether two parsed values are equal; the order of a record's fields makes no difference. */
export function deepEqual(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (typeof a === 'number' && typeof b === 'number') {
    const [inA, inB] = [readAmount(String(a)), readAmount(String(b))];
    return inA !== null && inB !== null && isSameAmount(inA, inB);
  }
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return false;
  if (Array.isArray(a) !== Array.isArray(b)) return false;
  const [inA, inB] = [Object.entries(a), b as Readonly<Record<string, unknown>>];
  return (
    inA.length === Object.keys(inB).length &&
    inA.every(([name, value]) => Object.hasOwn(inB, name) && deepEqual(value, inB[name]))
  );
}

export type RoundTrip =
  | { readonly ok: true; readonly parsed: unknown; readonly back: string }
  | {
      readonly ok: false;
      readonly reason: 'parse-failed' | 'serialize-failed' | 'mismatch';
      readonly parsed?: unknown;
      readonly back?: string;
    };

/** Whether a spec really understands a text: read, written back, and the same. */
export function roundTrip(
  spec: ColumnSpec,
  text: string,
  mode: string = defaultCompareMode(spec),
): RoundTrip {
  const read = parseBy(spec, text);
  if (!read.ok) return { ok: false, reason: 'parse-failed' };
  const parsed = read.v;
  const back = serializeBy(spec, parsed);
  if (back === null) return { ok: false, parsed, reason: 'serialize-failed' };
  // Numbers were read as doubles: what they can't hold is no fault of the value. What parts them is told by the column's type.
  const asDoubles: AreEqual = (a, b) => a !== '' && b !== '' && Number(a) === Number(b);
  return areEqual(mode, text, back, spec, () => pairwise(text, back, /([^\d.eE+-]+)/, asDoubles))
    ? { ok: true, parsed, back }
    : { ok: false, parsed, back, reason: 'mismatch' };
}
