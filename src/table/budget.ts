/**
 * Every measured limit of tables, and which values and characters take part in looking for structure. What follows from
 * them is only the first choice of a menu: a limit that is off costs a person one more click, never a wrong table.
 */

/** The largest file that is read whole, and so shown as a table. */
export const MAX_TABLE_BYTES = 8 * 1024 * 1024;

/** As many as spreadsheets have. What has more is text with many commas. */
export const MAX_TABLE_COLUMNS = 16_384;

// Header

/** Rows at the top that are looked at. */
export const HEADER_PROBE_ROWS = 12;
/** The share of columns in which a row must look like the body to be its first row. */
export const HEADER_MATCH_THRESHOLD = 0.7;
/** The rows that tell what the body looks like. */
export const BODY_SAMPLE = { START: 20, COUNT: 60, MIN_ROWS: 3 } as const;

// Structure inside cells

/** Values that must hold a character for it to be a separator: a count, since few values may have more than one part. */
export const SEPARATOR_MIN_COUNT = 2;
export const SEPARATOR_MAX_CANDIDATES = 6;
/** The share of a column's values that a grammar must read. */
export const FIT_GATE = 0.98;
/** Two structures that tell mistakes from values about equally well are a question to the person. */
export const AMBIGUITY_MARGIN = 0.02;
export const MUTANT_CAP = 200;
/** UTF-16 units. */
const MAX_ANALYSABLE_LENGTH = 600;

// References between tables

export const MIN_DOMAIN_SIZE_FOR_REF = 8;
/** Shares of a column's values that are keys of the other table. */
export const REF_COVERAGE_STRONG = 0.9;
export const REF_COVERAGE_SUSPECT = 0.5;
/** A table with so many times more keys than values, which fill so much of the numbers between them, holds anything. */
export const REF_CATCH_ALL_RATIO = 10;
export const REF_LOCAL_DENSITY = 0.6;

const BASE64_BLOB = /^[A-Za-z0-9+/]{40,}={0,2}$/;
const WEB_ADDRESS = /https?:\/\//;
const MARKUP_TAG = /<[^>]+>/;
const UNICODE_ESCAPE = /\\u[0-9a-fA-F]{4}/;

/** Blobs, addresses and markup hold separators that separate nothing. */
export function isAnalysable(value: string): boolean {
  const text = value.trim();
  if (text === '' || text.length > MAX_ANALYSABLE_LENGTH) return false;
  return ![BASE64_BLOB, WEB_ADDRESS, MARKUP_TAG, UNICODE_ESCAPE].some((noise) => noise.test(text));
}

/** Whatever isn't a part of numbers, names, Chinese sentences, quotes and paths: those never separate. */
const SEPARATOR = /[^\w.+\-\s\u4e00-\u9fff\u3000-\u303f\uff00-\uffef"'/\\]/;

export const holdsSeparator = (text: string) => SEPARATOR.test(text);
