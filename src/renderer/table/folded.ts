/** Cells with an inner structure: whether one is folded, what stands in its place, and how it looks spread out. */

import type { ColumnSpec, PairValue } from '../../table/grammar.ts';
import { element } from '../dom/element.ts';

/**
 * Turns a column's spec, with the cell's raw text or read value, into a folding decision, a
 * one-line summary or a new detail element; nothing is kept between calls. The detail is chosen in
 * contentOf: decoded text, a scalar, a grid or a numbered list. For the last three, textOf
 * flattens pairs, arrays and other objects to strings.
 */
const COLLAPSE_THRESHOLD = 80;
const COLLAPSE_MIN_ITEMS = 2;
const SUMMARY_MAX = 28;

/** `value`: what the spec has read; undefined when it couldn't. A single item is no list to a person. */
export function shouldCollapse(raw: string, spec: ColumnSpec, value: unknown): boolean {
  // Length alone folds a cell of any spec: 81 characters fold, 80 don't. A short list that
  // couldn't be read gets past this line and stays open.
  if (raw.length > COLLAPSE_THRESHOLD || spec.k === 'decode') return true;
  const isList = spec.k === 'list' || spec.k === 'tuple';
  return isList && Array.isArray(value) && value.length >= COLLAPSE_MIN_ITEMS;
}

export function summarize(spec: ColumnSpec, value: unknown, raw: string): string {
  if (spec.k === 'decode') {
    const size = raw.length < 1024 ? String(raw.length) : `${(raw.length / 1024).toFixed(1)}K`;
    return `⟨${spec.codec} ${size}⟩`;
  }
  if (spec.k === 'tuple' && Array.isArray(value)) return `⟨${value.length}元组⟩`;
  if (spec.k === 'list' && Array.isArray(value)) return summaryOfList(value);
  // Lists and tuples without an array value end here too. 28 characters stay whole; 29 become 27
  // and the ellipsis.
  return raw.length > SUMMARY_MAX ? `${raw.slice(0, SUMMARY_MAX - 1)}…` : raw;
}

function summaryOfList(items: readonly unknown[]): string {
  if (items.length === 0) return '⟨空⟩';
  if (!Array.isArray(items[0])) return `⟨${items.length}项⟩`;
  // A bare item counts as length 1. [[1,2],[3,4]] leaves one length and gives ⟨2组×2项⟩; [[1,2],[3]]
  // leaves two and gives ⟨2组·不等长⟩.
  const lengths = new Set(items.map((item) => (Array.isArray(item) ? item.length : 1)));
  return `⟨${items.length}组${lengths.size === 1 ? `×${[...lengths][0]}项` : '·不等长'}⟩`;
}

// Spread out

const isPair = (value: unknown): value is PairValue =>
  typeof value === 'object' && value !== null && 'k' in value && 'v' in value;

function textOf(value: unknown): string {
  // Pairs are objects as well, so they must be caught before the JSON fallback. A pair of 1 and
  // [2,3] reads "1 → 2 3".
  if (isPair(value)) return `${textOf(value.k)} → ${textOf(value.v)}`;
  if (Array.isArray(value)) return value.map(textOf).join(' ');
  return typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value);
}

export function renderExpanded(spec: ColumnSpec, value: unknown): HTMLElement {
  return element('div', { className: 'cell-detail' }, contentOf(spec, value));
}

function contentOf(spec: ColumnSpec, value: unknown): HTMLElement {
  if (spec.k === 'decode') {
    // A string is shown as it is, since JSON would quote it and escape its line breaks.
    const text = typeof value === 'string' ? value : JSON.stringify(value, null, 2);
    return element('pre', { className: 'cell-decoded', textContent: text });
  }
  if (!Array.isArray(value)) return element('div', { className: 'cell-scalar', textContent: textOf(value) });
  // Bare items become rows of one cell, so [1,2] has one column and ends as a list.
  const rows = value.map((item: unknown): readonly unknown[] => (Array.isArray(item) ? item : [item]));
  const columns = rows[0]?.length ?? 0;
  const isGrid = rows.length > 1 && columns > 1 && rows.every((row) => row.length === columns);
  return isGrid ? gridOf(rows) : listOf(rows);
}

function gridOf(rows: readonly (readonly unknown[])[]): HTMLElement {
  // contentOf sends only grids of at least two rows and columns, so the first cell exists; it
  // alone decides how the columns are named.
  const named = isPair(rows[0]![0]) ? (n: number) => `键${n} / 值${n}` : (n: number) => `位置${n}`;
  const head = ['组', ...rows[0]!.map((_, col) => named(col + 1))].map((textContent) =>
    element('th', { textContent }),
  );
  const body = rows.map((row, at) =>
    element(
      'tr',
      {},
      element('td', { className: 'cell-idx', textContent: String(at + 1) }),
      ...row.map((item) => element('td', { textContent: textOf(item) })),
    ),
  );
  return element('table', { className: 'cell-table' }, element('tr', {}, ...head), ...body);
}

function listOf(rows: readonly (readonly unknown[])[]): HTMLElement {
  return element(
    'div',
    { className: 'cell-list' },
    ...rows.map((row, at) =>
      element(
        'div',
        { className: 'cell-list-row' },
        element('span', { className: 'cell-idx', textContent: String(at + 1) }),
        row.map(textOf).join('  ·  '),
      ),
    ),
  );
}
