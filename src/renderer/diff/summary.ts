/** What a comparison has come to, in words: for the toolbar, and with the mode for the line at the top of the window. */

import type { DiffMode, DiffSummary } from '../../bridge/families/diff.ts';
import type { PassedOver } from '../../core/diff/passed-over.ts';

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
  if (tableBlocked) return `${NO_TABLE['too-large']}，已按行对比`;
  return degraded ? `${NO_TABLE[degradedReason ?? 'no-key']}，已按行对比` : '';
}

const NO_TABLE: Readonly<Record<NonNullable<DiffSummary['degradedReason']>, string>> = {
  'no-key': '未找到可靠主键',
  'too-large': '行数超过表格对比上限',
  'too-wide': '列数超过表格对比上限',
  'multi-line': '有的单元格内有换行',
};

function lessThanExact({ blockAligned, coarse, truncated }: DiffSummary): string {
  if (blockAligned) return '差异区间过大，按块对比';
  if (coarse) return '差异区间过大，按整段替换';
  return truncated ? '差异过大，部分区段按整段替换' : '';
}

const PASSED_OVER: Readonly<Record<PassedOver, string>> = {
  order: '顺序',
  numbers: '数字写法',
  quotes: '引号',
  delimiter: '分隔符',
  'blank-lines': '空行',
  'line-ends': '换行符',
  encoding: '编码',
  whitespace: '空白',
  case: '大小写',
  margins: '页眉页脚',
  looks: '排版与图片',
};
/** More names than these are only counted; the tooltip has them all. */
const MOST_NAMES = 3;

/** What no row tells: the columns that one table alone has, and in what else the files differ. */
export function diffNotes({ mode, columns, passedOver }: DiffSummary): readonly (readonly string[])[] {
  const onlyIn = (status: 'added' | 'removed') =>
    mode === 'table'
      ? columns.order.flatMap((column) => (column.status === status ? column.name || '（未命名列）' : []))
      : [];
  const notes = [
    ['新增列', ...onlyIn('added')],
    ['删除列', ...onlyIn('removed')],
    ['未比较', ...passedOver.map((each) => PASSED_OVER[each])],
  ];
  return notes.filter(({ length }) => length > 1);
}

export function noteText([label, ...names]: readonly string[]): string {
  const isLong = label !== '未比较' && names.length > MOST_NAMES;
  const shown = isLong ? names.slice(0, MOST_NAMES) : names;
  return `${label}：${shown.join('、')}${isLong ? ` 等 ${names.length} 列` : ''}`;
}
