/**
 * Finding a text in a comparison: which texts of a row are searched, so that there are as many hits as marks to see, and how
 * the page files, merges and cuts the hits of a row.
 */

import { escapeRegExp, withAnyBlanks } from '../text/query.ts';
import type { AlignStatus } from './rows.ts';

/** In UTF-16 units of the searched text. */
export interface TextMatch {
  readonly start: number;
  readonly len: number;
}

/** The matches from left to right, without overlaps, at most `limit`. */
export type Matcher = (text: string, limit: number) => readonly TextMatch[];

/** Takes the query as it stands, never as a pattern. It must not be empty. `anyBlanks`: as a book is searched. */
export function createMatcher(query: string, { caseSensitive = false, anyBlanks = false } = {}): Matcher {
  const source = anyBlanks ? withAnyBlanks(query) : escapeRegExp(query);
  // Matching in a copy in lower case would give wrong places: its length may differ.
  const pattern = new RegExp(source, caseSensitive ? 'gu' : 'giu');
  return (text, limit) => {
    const found: TextMatch[] = [];
    if (limit <= 0) return found;
    for (const { index, 0: match } of text.matchAll(pattern)) {
      found.push({ start: index, len: match.length });
      if (found.length >= limit) break;
    }
    return found;
  };
}

export type FindSide = 'a' | 'b' | 'both';

export interface RowMatch extends TextMatch {
  readonly side: 'a' | 'b';
  /** The column of that side's table; null: in the whole line. */
  readonly col: number | null;
}

export interface SearchedRow {
  readonly status: AlignStatus;
  readonly aText: string | null;
  readonly bText: string | null;
  readonly aCells: readonly string[] | null;
  readonly bCells: readonly string[] | null;
  readonly changedCols: readonly number[];
}

/** A column of compared tables, by its place on each side, −1 for none. */
export interface DrawnColumn {
  readonly aCol: number;
  readonly bCol: number;
  /** As in `changedCols`; −1 for a column that only one side has. */
  readonly matchIndex: number;
}

export interface RowSearch {
  readonly side: FindSide;
  /** How many hits are still wanted. */
  readonly limit: number;
  /** The columns of compared tables, whose changed rows are drawn in cells; null for anything else. */
  readonly layout: readonly DrawnColumn[] | null;
}

export function collectRowMatches(
  row: SearchedRow,
  match: Matcher,
  { side, limit, layout }: RowSearch,
): RowMatch[] {
  const found: RowMatch[] = [];
  const search = (of: 'a' | 'b', text: string | null | undefined, col: number | null) => {
    if (!text || (side !== 'both' && side !== of)) return;
    for (const { start, len } of match(text, limit - found.length)) found.push({ side: of, col, start, len });
  };

  const { status, aCells, bCells } = row;
  if (layout && status === 'changed' && aCells && bCells) {
    for (const { aCol, bCol, matchIndex } of layout) {
      search('b', bCells[bCol], bCol);
      // With both sides in one column the old value only shows where it has changed.
      if (side === 'a' || row.changedCols.includes(matchIndex)) search('a', aCells[aCol], aCol);
    }
    return found;
  }
  // An equal row is drawn once, or with the marks of B on both sides.
  if (side === 'a' || status !== 'equal') search('a', row.aText, null);
  search('b', row.bText, null);
  return found;
}

/** The name of one searched text. */
export function matchKey(row: number, side: 'a' | 'b', col: number | null = null): string {
  return `${row}|${side}|${col ?? ''}`;
}

/** A hit by its number among all. */
export interface HitRange extends TextMatch {
  readonly index: number;
}

export interface MergedHits extends TextMatch {
  /** The numbers of all hits that cover it. */
  readonly indices: readonly number[];
}

/** Rising and without overlaps. Two hits that only touch still look like two. */
export function mergeHitRanges(hits: readonly HitRange[]): MergedHits[] {
  const merged: { start: number; len: number; indices: number[] }[] = [];
  for (const { start, len, index } of [...hits].sort((a, b) => a.start - b.start || b.len - a.len)) {
    const last = merged.at(-1);
    if (last && start < last.start + last.len) {
      last.len = Math.max(last.len, start + len - last.start);
      last.indices.push(index);
    } else merged.push({ start, len, indices: [index] });
  }
  return merged;
}

/** What of the hits lies in a piece of the text, counted from its beginning. */
export function sliceHitRanges(hits: readonly HitRange[], base: number, length: number): HitRange[] {
  return hits.flatMap(({ start, len, index }) => {
    const from = Math.max(start - base, 0);
    const to = Math.min(start + len - base, length);
    return to > from ? [{ start: from, len: to - from, index }] : [];
  });
}

/** The number of the next hit, or with `dir` below 0 of the one before, round and round; −1 when there is none. */
export function seekHitIndex(total: number, current: number, dir: number): number {
  if (total <= 0) return -1;
  const isHit = Number.isInteger(current) && current >= 0 && current < total;
  if (!isHit) return dir < 0 ? total - 1 : 0;
  return (current + (dir < 0 ? total - 1 : 1)) % total;
}
