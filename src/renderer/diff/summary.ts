/** What a comparison has come to, in words: for the toolbar, and with the mode for the line at the top of the window. */

import type { DiffMode, DiffSummary } from '../../bridge/families/diff.ts';

export const DIFF_MODE_LABEL: Readonly<Record<DiffMode, string>> = {
  table: '表格对齐',
  text: '按行对比',
  doc: '按段落对比',
  json: 'JSON 对比',
};

export function diffSummaryText(summary: DiffSummary): string {
  const { mode, stats, json } = summary;
  const { added, removed, changed, changedCells } = stats;
  if (added + removed + changed === 0) {
    return mode === 'json' ? '两侧内容相同（已忽略缩进与键序）' : '两侧内容相同';
  }
  const cells = mode === 'table' && changedCells > 0 ? `（${changedCells} 格）` : '';
  const values = mode === 'json' && json ? `已忽略缩进与键序（${json.valuesA}/${json.valuesB} 个值）` : '';
  return [`+${added} -${removed} ~${changed}${cells}`, values, withoutTable(summary), lessThanExact(summary)]
    .filter(Boolean)
    .join(' · ');
}

export function diffStatusText(summary: DiffSummary): string {
  return `${DIFF_MODE_LABEL[summary.mode]}：${diffSummaryText(summary)}`;
}

/** Why tables were not put together by their keys. */
function withoutTable({ mode, tableBlocked, degraded, degradedReason }: DiffSummary): string {
  if (mode === 'table') return degraded ? '无可靠主键，按位置对齐' : '';
  if (mode !== 'text') return '';
  if (tableBlocked || (degraded && degradedReason === 'too-large')) return '行数超过表格对比上限，已按行对比';
  return degraded ? '未找到可靠主键，已按行对比' : '';
}

function lessThanExact({ blockAligned, coarse, truncated }: DiffSummary): string {
  if (blockAligned) return '差异区间过大，按块对比';
  if (coarse) return '差异区间过大，按整段替换';
  return truncated ? '差异过大，部分区段按整段替换' : '';
}
