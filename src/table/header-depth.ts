/**
 * How many lines at the top of a table are its header. Tables come from many hands: what the cells look like tells where the
 * data begins.
 */

import { isBlankRow } from './cells.ts';
import { type DecimalMark, decimalMarkOf, isMissing, isWhole, readAmount } from './numbers.ts';
import type { TableRecord } from './records.ts';
import { areTitles, filledIn, tellsUnit } from './titles.ts';

/** Rows at the top of a table that are looked at for its header. */
const HEADER_PROBE_ROWS = 12;
/** The share of columns in which a row must look like the body to be its first row. */
const HEADER_MATCH_THRESHOLD = 0.7;
/** The rows that tell what the body looks like. */
const BODY_SAMPLE = { START: 20, COUNT: 60, MIN_ROWS: 3 } as const;
/** More of them tell no more. */
export const ROWS_LOOKED_AT = BODY_SAMPLE.START + BODY_SAMPLE.COUNT;

export interface HeaderDepth {
  /** In lines of the file: a row may take several. */
  readonly depth: number;
  /** From 0 to 1. */
  readonly confidence: number;
  readonly reason: string;
}

// Shapes

/**
 * What a cell looks like: blank or missing, boolean, id of 32 hexadecimal digits, blob, text; or a number, whole or with
 * decimals, and its unit.
 */
export type Shape = '_' | 'b' | 'h' | 'B' | 's' | `i${string}` | `f${string}`;

const SHAPES: readonly (readonly [RegExp, Shape])[] = [
  [/^(true|false|TRUE|FALSE)$/, 'b'],
  [/^[0-9a-fA-F]{32}$/, 'h'],
  [/^[A-Za-z0-9+/]{40,}={0,2}$/, 'B'],
];

/** The beginning of a longer text says what it is: an expression runs out of memory over megabytes of it. */
const LONGEST_SHAPE = 10_000;

function shapeOf(value = '', mark?: DecimalMark): Shape {
  if (isMissing(value)) return '_';
  const amount = readAmount(value, mark);
  if (amount) return isWhole(amount) ? `i${amount.unit}` : `f${amount.unit}`;
  const text = value.trim().slice(0, LONGEST_SHAPE);
  return SHAPES.find(([form]) => form.test(text))?.[1] ?? 's';
}

const isNumber = (shape: Shape) => shape.startsWith('i') || shape.startsWith('f');

/** Whole numbers and decimals mix in one column, units don't. */
const areAlike = (a: Shape, b: Shape) => a === b || (isNumber(a) && isNumber(b) && a.slice(1) === b.slice(1));

/** In dates, phone numbers and codes. */
const DIGIT = /\d/;

interface BodyColumn {
  /** What most cells look like. */
  readonly shape: Shape;
  /** How its numbers are written: 「PM10」 over decimal commas is a name, since the cells below are numbers. */
  readonly mark: DecimalMark;
  /** Every cell holds a digit, as in dates and phone numbers. */
  readonly hasDigits: boolean;
  /** The share of cells that are years: 850 may stand among them, or 0 for an unknown one. */
  readonly years: number;
}

/** `records`: the first of the table. */
export function inferHeaderDepth(records: readonly TableRecord[]): HeaderDepth {
  const rows = records.map(({ cells }) => cells);
  const linesOf = (depth: number) => records[depth - 1]?.end ?? depth;
  const oneRow = (reason: string): HeaderDepth => ({
    depth: linesOf(1),
    confidence: 0,
    reason: `${reason}，退回默认单行表头`,
  });
  if (rows.length < 4) {
    const isNumbers = rows.length > 0 && holdsNumbersAlone(rows[0]!);
    return isNumbers ? { depth: 0, confidence: 0, reason: '行数过少，首行全是数值' } : oneRow('行数过少');
  }
  const start = Math.min(BODY_SAMPLE.START, Math.max(2, Math.floor(0.3 * rows.length)));
  const body = rows.slice(start, start + BODY_SAMPLE.COUNT).filter((row) => !isBlankRow(row));
  if (body.length < BODY_SAMPLE.MIN_ROWS) return oneRow('数据区样本不足');

  const width = body.reduce((most, row) => Math.max(most, row.length), 0);
  const columns = Array.from({ length: width }, (_, col) => describeColumn(body, col));
  const unit = lineWithUnit(rows, width);
  const first = unit >= 0 && hasNamesItself(rows, unit, columns) ? unit : unit + 1;
  const names = rowOfNames(rows, columns);
  for (let row = unit + 1; row < Math.min(HEADER_PROBE_ROWS, rows.length); row++) {
    if (isBlankRow(rows[row]!)) continue;
    const isFirst = row === first;
    const isBelowTitles = row > 0 && areTitles(rows.slice(0, row), width);
    if (isBelowTitles && namesNumbersByYears(rows[row]!, columns)) return beginningAt(linesOf(row + 1), 1);
    const score = likeness(rows[row]!, columns, isFirst);
    const isLike = score >= HEADER_MATCH_THRESHOLD && isData(rows[row]!, columns, isFirst);
    const holdsAny = row < names ? holdsNumber : holdsValues;
    if (!isLike && (isFirst || !holdsAny(rows[row]!, columns))) continue;
    let depth = row;
    while (depth > first + 1 && isWithoutValues(rows[depth - 1]!, columns)) depth--;
    return beginningAt(linesOf(depth), score);
  }
  return oneRow('未找到稳定数据区');
}

/** The last line above the data that tells the unit of its numbers, −1 for none. */
function lineWithUnit(rows: readonly (readonly string[])[], columns: number): number {
  const isAbove = (row: readonly string[], at: number) =>
    tellsUnit(row) && areTitles(rows.slice(0, at + 1), columns);
  return rows.slice(0, HEADER_PROBE_ROWS).findLastIndex(isAbove);
}

/**
 * 「单位：亿元,2019年,2020年」 names the columns itself where values stand below it. Names there fill more cells than a line with
 * the unit, or as many and hold no values.
 */
function hasNamesItself(
  rows: readonly (readonly string[])[],
  unit: number,
  columns: readonly BodyColumn[],
): boolean {
  const below = rows.slice(unit + 1).find((row) => !isBlankRow(row)) ?? [];
  const more = filledIn(below) - filledIn(rows[unit]!);
  return more === 0 ? holdsValues(below, columns) : more < 0;
}

/** The first row that says something in most columns, where it holds no values; −1 where it does. */
function rowOfNames(rows: readonly (readonly string[])[], columns: readonly BodyColumn[]): number {
  const full = rows.slice(0, HEADER_PROBE_ROWS).findIndex((row) => filledIn(row) > columns.length / 2);
  return full >= 0 && !holdsValues(rows[full]!, columns) ? full : -1;
}

const beginningAt = (depth: number, score: number): HeaderDepth => ({
  depth,
  confidence: Math.round(100 * score) / 100,
  reason: `第 ${depth + 1} 行起形状与数据区基准一致`,
});

/** Numbers name no columns, but years do. */
function holdsNumbersAlone(row: readonly string[]): boolean {
  const filled = row.map((cell) => cell.trim()).filter((cell) => shapeOf(cell) !== '_');
  return filled.every((cell) => isNumber(shapeOf(cell))) && !filled.every(isYear);
}

/** A number where numbers stand tells a row of data, whatever its other cells say. */
const holdsNumber = (row: readonly string[], columns: readonly BodyColumn[]): boolean =>
  columns.some(({ shape, mark }, col) => isNumber(shape) && isNumber(shapeOf(row[col], mark)));

/**
 * Behind the names, a date or the word for a missing value tells one as well, where its columns have all that the row has. Above
 * them stand lines such as 「卡号: 1234」 and 「2023年12月」, whose digits tell nothing.
 */
function holdsValues(row: readonly string[], columns: readonly BodyColumn[]): boolean {
  if (holdsNumber(row, columns)) return true;
  let found = 0;
  let others = 0;
  for (const [col, { shape, hasDigits }] of columns.entries()) {
    const cell = row[col]?.trim() ?? '';
    if (cell === '' || !(hasDigits || isNumber(shape))) continue;
    if (isMissing(cell) || (!isNumber(shape) && DIGIT.test(cell))) found++;
    else others++;
  }
  return found > 0 && others === 0;
}

/**
 * Behind the names, a row whose values are all missing is one of data, as 「Abkhazia,,,」 is; an empty line is none. Footnotes
 * below the names have no label before them, and a remark on them is shorter than a row.
 */
function isWithoutValues(row: readonly string[], columns: readonly BodyColumn[]): boolean {
  const isEmpty = (col: number) => shapeOf(row[col]) === '_';
  if (row.every((_, col) => isEmpty(col))) return row.length > 1;
  const numbers = [...columns.keys()].filter((col) => isNumber(columns[col]!.shape));
  return !isEmpty(0) && row.length >= columns.length && numbers.length > 0 && numbers.every(isEmpty);
}

function describeColumn(body: readonly (readonly string[])[], col: number): BodyColumn {
  const cells = body.map((row) => (row[col] ?? '').trim()).filter((cell) => !isMissing(cell));
  const mark = decimalMarkOf(cells);
  const counts = new Map<Shape, number>();
  for (const each of cells.map((cell) => shapeOf(cell, mark))) counts.set(each, (counts.get(each) ?? 0) + 1);
  let shape: Shape = '_';
  for (const [each, count] of counts) if (count > (counts.get(shape) ?? 0)) shape = each;
  const hasDigits = cells.length > 0 && cells.every((cell) => DIGIT.test(cell));
  return { shape, mark, hasDigits, years: cells.filter(isYear).length / Math.max(1, cells.length) };
}

/** The share of columns in which a row looks like the body; 0 for one that is nearly empty. */
function likeness(row: readonly string[], columns: readonly BodyColumn[], isFirst: boolean): number {
  const shapes = columns.map(({ mark }, col) => shapeOf(row[col], mark));
  // Whole numbers and decimals mix in one column; beside names in the first row they are names, too.
  const mixes = !isFirst || !shapes.includes('s');
  let compared = 0;
  let equal = 0;
  for (const [col, { shape }] of columns.entries()) {
    if (shapes[col] === '_' || shape === '_') continue;
    compared++;
    if (shapes[col] === shape || (mixes && areAlike(shapes[col]!, shape))) equal++;
  }
  // Whoever writes a word for a missing value writes data.
  const filled = columns.filter(({ shape }) => shape !== '_');
  const written = columns.filter(({ shape }, col) => shape !== '_' && row[col]?.trim());
  return compared === 0 || written.length < filled.length / 2 ? 0 : equal / compared;
}

/**
 * Texts look like texts, so names look like data. Only columns that hold something else tell them apart, and where there
 * are none, those with a digit in every cell.
 */
function isData(row: readonly string[], columns: readonly BodyColumn[], isFirst: boolean): boolean {
  if (isFirst && isHeaderOfYears(row, columns)) return false;
  const telling = columns.some(({ shape }) => shape !== '_' && shape !== 's')
    ? ({ shape, mark }: BodyColumn, cell: string) => {
        if (shape === '_' || shape === 's') return null;
        return areAlike(shapeOf(cell, mark), shape);
      }
    : ({ hasDigits }: BodyColumn, cell: string) => (hasDigits ? DIGIT.test(cell) : null);
  const votes = columns.flatMap((column, col) => {
    const cell = (row[col] ?? '').trim();
    return shapeOf(cell) === '_' ? [] : (telling(column, cell) ?? []);
  });
  return votes.length === 0 ? !isFirst : votes.includes(true);
}

function yearIn(text = ''): number | null {
  const amount = readAmount(text);
  const isYear = amount?.numeral.length === 4 && amount.unit === '';
  return isYear && amount.value >= 1900 && amount.value < 2100 ? amount.value : null;
}

const isYear = (text: string) => yearIn(text) !== null;

/** "country, 2019, 2020, 2021" names its columns, though they hold numbers; the first may have no name. A date is none. */
function isHeaderOfYears(row: readonly string[], columns: readonly BodyColumn[]): boolean {
  const named = columns.filter(({ years }, col) => years <= 0.5 && yearIn(row[col]));
  const isName = ({ mark, hasDigits }: BodyColumn, cell = '') =>
    shapeOf(cell, mark) === 's' && !(hasDigits && DIGIT.test(cell));
  const hasName = isMissing(row[0]!) || columns.some((column, col) => isName(column, row[col]));
  return hasName && (named.length > 1 || namesNumbersByYears(row, columns));
}

/** Whether a row has a year or a word, such as 「total」, over each column of numbers, and none of their values. */
function namesNumbersByYears(row: readonly string[], columns: readonly BodyColumn[]): boolean {
  const areInTurn = hasYearsInTurn(row, columns);
  const found = columns.flatMap(({ shape, mark, years }, col) => {
    if (!isNumber(shape)) return [];
    if (yearIn(row[col])) return years > 0.5 && !areInTurn ? 'value' : 'year';
    return shapeOf(row[col], mark) === 's' ? 'word' : 'value';
  });
  return found.includes('year') && !found.includes('value');
}

/**
 * Years that follow one another, as 「2019,2020」 do, are names even over prices such as 1999, unless all below them are years as
 * well. 「Smith,1900,1950」 is a row.
 */
function hasYearsInTurn(row: readonly string[], columns: readonly BodyColumn[]): boolean {
  const found = columns.flatMap(({ years }, col) => {
    const year = yearIn(row[col]);
    return year === null ? [] : { year, years };
  });
  const [first, second] = found;
  const step = first && second ? second.year - first.year : 0;
  const areInTurn = Math.abs(step) === 1 && found.every(({ year }, at) => year === first!.year + at * step);
  return areInTurn && found.some(({ years }) => years < 1);
}
