/** What the line under the text says of editing. */

import type { EditStatus } from './edit-elements.ts';
import type { EditField } from './field.ts';
import type { Facts } from './lines.ts';

/**
 * An `EditRun` has all of these fields, so a run can be passed as it is.
 */
export interface Progress {
  readonly isLoading: boolean;
  readonly isSaving: boolean;
  readonly isStale: boolean;
  readonly isGone: boolean;
  readonly savedOnce: boolean;
  readonly leavesOnceSaved: boolean;
}

export function statusOf(progress: Progress, facts: Facts, field: EditField, selected: number): EditStatus {
  const { isLoading, isSaving, isStale, isGone } = progress;
  const { encoding, endsWithNewline } = facts;
  const { line, column } = field.caret();
  // A file that is gone counts as unsaved even without edits, which keeps saving on offer.
  const isUnsaved = field.hasEdits() || isGone;
  const label = encoding === 'utf8-bom' ? 'UTF-8 BOM' : encoding.toUpperCase();
  return {
    cursor: `第 ${field.draft!.start + line + 1} 行 第 ${column + 1} 列`,
    selection: selected > 0 ? `选中 ${selected} 字` : '',
    meta: `${label} · ${endsWithNewline ? '末尾有换行' : '末尾无换行'}`,
    state: stateLabel(progress, isUnsaved, field.draft!.elsewhere.length),
    isDirty: (isUnsaved || isStale) && !isSaving,
    canSave: isUnsaved && !isSaving && !isLoading,
    isSaving,
  };
}

/**
 * The first case that holds wins, so the order is the ranking: a stale run says so before its
 * unsaved or folded edits are mentioned.
 */
function stateLabel(
  { isSaving, isLoading, isStale, savedOnce, leavesOnceSaved }: Progress,
  isUnsaved: boolean,
  folded: number,
): string {
  if (isSaving) return leavesOnceSaved ? '保存后退出…' : '保存中…';
  if (isLoading) return '正在载入…';
  if (isStale) return '磁盘已被其他窗口更新 · 未保存';
  if (folded > 0) return `未保存（含 ${folded} 处折叠改动）`;
  if (isUnsaved) return '未保存';
  return savedOnce ? '已保存' : '未修改';
}
