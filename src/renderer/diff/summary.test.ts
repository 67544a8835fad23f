/*
 * Pins the exact wording of a comparison's outcome: the summary for the toolbar, the status line
 * with its mode, and the notes on columns and on what was passed over.
 */
import { expect, it } from 'vitest';
import type { DiffSummary } from '../../bridge/families/diff.ts';
import { diffNotes, diffStatusText, diffSummaryText, noteText } from './summary.ts';

const stats = { equal: 9, added: 1, removed: 2, changed: 3, changedCells: 0 };
/**
 * No row differs, so the text ends early and drops remarks such as the one on degraded.
 */
const same = { equal: 9, added: 0, removed: 0, changed: 0, changedCells: 0 };

it.each<readonly [Partial<DiffSummary>, string]>([
  [{}, '+1 -2 ~3'],
  [{ stats: same, degraded: true }, '两侧内容相同'],
  [{ mode: 'json', stats: same }, '两侧内容相同（已忽略缩进与键序）'],
  [{ mode: 'json', json: { valuesA: 7, valuesB: 8 } }, '+1 -2 ~3 · 已忽略缩进与键序（7/8 个值）'],
  [{ mode: 'table', stats: { ...stats, changedCells: 4 } }, '+1 -2 ~3（4 格）'],
  [{ mode: 'table', degraded: true }, '+1 -2 ~3 · 无可靠主键，按位置对齐'],
  [{ degraded: true, degradedReason: 'no-key' }, '+1 -2 ~3 · 未找到可靠主键，已按行对比'],
  [{ degraded: true, degradedReason: 'too-wide' }, '+1 -2 ~3 · 列数超过表格对比上限，已按行对比'],
  [{ degraded: true, degradedReason: 'multi-line' }, '+1 -2 ~3 · 有的单元格内有换行，已按行对比'],
  [
    { tableBlocked: true, coarse: true },
    '+1 -2 ~3 · 行数超过表格对比上限，已按行对比 · 差异区间过大，按整段替换',
  ],
  [{ blockAligned: true, coarse: true, truncated: true }, '+1 -2 ~3 · 差异区间过大，按块对比'],
  [{ truncated: true }, '+1 -2 ~3 · 差异过大，部分区段按整段替换'],
])('says what a comparison has come to: %j', (found, words) => {
  // The case is spread last, so its own mode, stats or reason replace the defaults.
  const summary = { mode: 'text', stats, degradedReason: null, ...found } as DiffSummary;
  expect(diffSummaryText(summary)).toBe(words);
});

it('names the mode where nothing else does', () => {
  expect(diffStatusText({ mode: 'doc', stats: same } as DiffSummary)).toBe('按段落对比：两侧内容相同');
});

it('names beside it the columns of one table alone, and what was passed over', () => {
  const order = ['a', 'b', '', 'd'].map((name) => ({ name, status: 'added' }));
  const columns = { order: [...order, { name: 'e', status: 'removed' }, { name: 'id', status: 'common' }] };
  const summary = { mode: 'table', columns, passedOver: ['order', 'line-ends'] } as unknown as DiffSummary;
  // Four added names exceed the limit of three, so three show with the count, the nameless one
  // under a placeholder. The common column appears in neither list.
  expect(diffNotes(summary).map(noteText)).toEqual([
    '新增列：a、b、（未命名列） 等 4 列',
    '删除列：e',
    '未比较：顺序、换行符',
  ]);
  // Outside table mode the columns are ignored, and a note with only its label is dropped.
  expect(diffNotes({ ...summary, mode: 'text', passedOver: [] })).toEqual([]);
});
