/**
 * When two cells count as equal though their texts differ: by value for numbers, letter by letter for names and ids. A false
 * alarm costs a report its credit, so the check of a value lives with the last digits of a decimal; two different whole
 * numbers are never equal, since phone numbers and order numbers are such.
 */

import { type AtomType, type ColumnSpec, looksBoolean, parseBy, serializeBy } from './grammar.ts';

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

export function equalUnder(mode: string, a: string, b: string, spec: ColumnSpec | null = null): boolean {
  return areEqual(mode, a, b, spec, sameNumerals);
}

function areEqual(mode: string, a: string, b: string, spec: ColumnSpec | null, numerals: AreEqual): boolean {
  if (a === b || equalAsBooleans(a, b)) return true;
  if (mode === 'numeric') return pairwise(a, b, /([^\d.eE+-]+)/, numerals);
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

const NUMERAL = /^[+-]?(\d+\.?\d*|\.\d+)([eE][+-]?\d+)?$/;
const WHOLE = /^([+-]?)0*(\d+)$/;

function sameNumerals(a: string, b: string): boolean {
  const [wholeA, wholeB] = [WHOLE.exec(a), WHOLE.exec(b)];
  if (wholeA && wholeB) {
    const isNegative = ([, sign, digits]: RegExpExecArray) => sign === '-' && digits !== '0';
    return wholeA[2] === wholeB[2] && isNegative(wholeA) === isNegative(wholeB);
  }
  return NUMERAL.test(a) && NUMERAL.test(b) && nearlyEqual(Number(a), Number(b));
}

function nearlyEqual(a: number, b: number): boolean {
  return Math.abs(a - b) <= Math.max(1e-9, 1e-15 * Math.max(Math.abs(a), Math.abs(b)));
}

/** Of parsed values; the order of a record's fields makes no difference. */
export function deepEqual(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (typeof a === 'number' && typeof b === 'number') {
    return !(Number.isInteger(a) && Number.isInteger(b)) && nearlyEqual(a, b);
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
  // Numbers were read as doubles: what they can't hold is no fault of the value.
  const asDoubles: AreEqual = (a, b) => NUMERAL.test(a) && NUMERAL.test(b) && Number(a) === Number(b);
  return areEqual(mode, text, back, spec, asDoubles)
    ? { ok: true, parsed, back }
    : { ok: false, parsed, back, reason: 'mismatch' };
}
