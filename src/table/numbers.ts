/**
 * What a number is in a table, and which one. Whatever sorts, adds up, aligns, checks or compares cells asks here, so a text
 * is the same number to all of them. What depends on the column says so: a comma may part thousands or decimals, and
 * 「NA」 is a missing value only among numbers.
 */

/** What stands before the decimals. */
export type DecimalMark = '.' | ',';

export interface Amount {
  readonly value: number;
  /** In plain digits, with all that are written: 「−¥1,204.50」 is "-1204.50". */
  readonly numeral: string;
  /** The sign of a currency or a percentage, "" for a bare number. $5 is neither €5 nor 5. */
  readonly unit: string;
}

const PLAIN = String.raw`(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?`;
const NUMERAL = new RegExp(`^-?${PLAIN}$`, 'i');

/** Thousands are parted by three digits each and begin with no zero: 「0,125」 is a decimal. A blank of any width parts them too. */
const PARTED: Readonly<Record<DecimalMark, string>> = {
  '.': String.raw`[1-9]\d{0,2}(?:(?:,\d{3})+|(?:\s\d{3})+)(?:\.\d*)?`,
  ',': String.raw`(?:[1-9]\d{0,2}(?:[.\s]\d{3})+|\d+)(?:,\d+)?|,\d+`,
};
const AMOUNTS = { '.': amountsWith(PARTED['.']), ',': amountsWith(PARTED[',']) };

/** The sign of a currency stands before the digits, within a minus or outside it, or behind them. */
function amountsWith(parted: string): RegExp {
  const before = String.raw`([+-]?\s?[¥￥$€£]?|[¥￥$€£]\s?[+-])\s?`;
  return new RegExp(`^${before}(?:(${parted})|(${PLAIN}))\\s?([%％‰¥￥$€£]?)$`, 'i');
}

/** Null for what is no number, or one beyond all that can be reckoned with. */
export function readAmount(text: string, mark: DecimalMark = '.'): Amount | null {
  const trimmed = text.trim();
  // Nearly all numbers are plain ones, and a table has hundreds of thousands of them.
  if (mark === '.' && NUMERAL.test(trimmed)) return amountOf(trimmed, '');
  const found = AMOUNTS[mark].exec(trimmed.replace(/[\u2212\u2013]/g, '-'));
  if (!found) return null;
  const [, before = '', parted, plain = '', behind = ''] = found;
  const digits = parted === undefined ? plain : withoutParts(parted, mark);
  const unit = (before + behind)
    .replace(/[+\-\s]/g, '')
    .replace('￥', '¥')
    .replace('％', '%');
  return amountOf(before.includes('-') ? `-${digits}` : digits, unit);
}

function amountOf(numeral: string, unit: string): Amount | null {
  const value = Number(numeral);
  return Number.isFinite(value) ? { value, numeral, unit } : null;
}

const withoutParts = (digits: string, mark: DecimalMark) =>
  mark === '.' ? digits.replace(/[,\s]/g, '') : digits.replace(/[.\s]/g, '').replace(',', '.');

/** What people, statistics (「..」) and databases (「\N」) write for a value that they don't have. */
const MISSING = /^(?:|#?n\/a|na|nan|null|\\N|-+|\.\.?|[\u2013\u2014?]|\*+)$/i;

/** Whether a value is missing, as an empty text is. Words count only in a column of numbers: 「NA」 may be Namibia. */
export const isMissing = (text: string) => MISSING.test(text.trim());

/** Whether the thousands of a number are parted. Programs that read a column of plain numbers stumble over such a text. */
export const partsThousands = (number: string) => /\d[,\s]\d/.test(number);

/** Whether it is written as codes are: 007 is another one than 7, though both are the number 7. */
export const hasLeadingZeros = ({ numeral }: Amount) => /^-?0\d/.test(numeral);

/** Whether a text is written as the ids are that tables refer to each other by. */
export const isDigits = (text: string) => /^\d+$/.test(text);

// One and the same

/** Reading and writing a double leaves the first fifteen digits as they were. */
const LAST_DIGITS = 5e-15;

/** Whole numbers are the same only digit by digit, since phone numbers are such. */
export function isSameAmount(a: Amount, b: Amount): boolean {
  if (a.unit !== b.unit) return false;
  const [inA, inB] = [wholeOf(a), wholeOf(b)];
  if (inA !== null && inB !== null) return inA === inB;
  return Math.abs(a.value - b.value) <= LAST_DIGITS * Math.max(Math.abs(a.value), Math.abs(b.value));
}

/** Written without decimals or an exponent. */
export const isWhole = ({ numeral }: Amount) => /^-?\d+$/.test(numeral);

/** A whole number with all digits, also where a double has too few; null for what isn't written as one. */
export const wholeOf = (amount: Amount) => (isWhole(amount) ? BigInt(amount.numeral) : null);

/** Doubles have too few digits for long ids: where they are equal, all digits of whole numbers count. */
export function compareAmounts(a: Amount, b: Amount): number {
  if (a.value !== b.value || a.numeral === b.numeral) return a.value - b.value;
  const [inA, inB] = [wholeOf(a), wholeOf(b)];
  return inA === null || inB === null || inA === inB ? 0 : inA < inB ? -1 : 1;
}

// Columns

/** The share of numbers among what isn't missing from which a column is one of numbers. */
const NUMBERS_IN_COLUMN = 0.8;

/** 「1,234,567」 and 「1,234.5」 part thousands, and 「1,2,3」 is a list: in their column no comma is a decimal one. */
const PARTS_NO_DECIMALS = /\d,\d+[,.]\d/;

/** No list of whole numbers has such a part: 「1,05」, 「1.234,5」, 「1 234,5」. */
const IS_NO_LIST = /,0\d|[.\s]\d{3},\d/;

/**
 * Where one text of a column can only have decimal commas, all commas are such. In a table whose cells are parted by commas
 * 「1,5」 may as well be a list of two.
 */
export function decimalMarkOf(texts: readonly string[], delim?: string): DecimalMark {
  let mark: DecimalMark = '.';
  for (const text of texts) {
    if (!text.includes(',')) continue;
    if (PARTS_NO_DECIMALS.test(text)) return '.';
    if (mark === ',' || readAmount(text)) continue;
    const amount = readAmount(text, ',');
    if (amount && (delim !== ',' || amount.unit !== '' || IS_NO_LIST.test(text))) mark = ',';
  }
  return mark;
}

/** The number of each text, NaN for what is none. Null for a column that isn't one of numbers. */
export function numbersOf(texts: readonly string[], mark = decimalMarkOf(texts)): Float64Array | null {
  const numbers = new Float64Array(texts.length).fill(Number.NaN);
  let [found, others] = [0, 0];
  for (let at = 0; at < texts.length; at++) {
    const text = texts[at]!;
    const amount = readAmount(text, mark);
    if (amount) {
      numbers[at] = amount.value;
      found++;
    } else if (!isMissing(text)) {
      others++;
      // Were all that follow numbers, they would be too few.
      if ((texts.length - others) / texts.length < NUMBERS_IN_COLUMN) return null;
    }
  }
  return found > 0 && found / (found + others) >= NUMBERS_IN_COLUMN ? numbers : null;
}

export const areNumbers = (texts: readonly string[]) => numbersOf(texts) !== null;
