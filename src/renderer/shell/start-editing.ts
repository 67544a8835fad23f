/** Where editing begins: the command, and why it can't begin. What edits is loaded by the first who does. */

import { editCapabilityOf } from '../../core/text/domains.ts';
import type { EditMode, EditPage } from '../edit/edit-mode.ts';

export interface Editing {
  /** Null until somebody has edited. */
  readonly mode: EditMode | null;
  /** Why the file can't be edited, as a sentence; null when it can. */
  editBlockReason(): string | null;
  /** Begins to edit at a line of the file, or where the person is. */
  enterEditMode(line?: number): Promise<boolean>;
}

export function wireEditing(page: EditPage): Editing {
  const { state } = page;
  let mode: EditMode | null = null;

  function editBlockReason(): string | null {
    const { file, over } = state;
    if (over?.kind === 'edit') return '已经在编辑模式';
    if (over) return '对比视图里不能编辑，请先退出对比';
    if (file?.kind !== 'text') return '请先打开一个纯文本文件';
    const { ok, reason } = editCapabilityOf(file.domain);
    return ok ? null : reason;
  }

  async function enterEditMode(line?: number): Promise<boolean> {
    if (!mode?.run) {
      const reason = editBlockReason();
      if (reason !== null) {
        // What kind of file it is says more than that it is no text.
        const kind = editCapabilityOf(state.file?.domain);
        page.showStatus(`不能编辑：${state.over || kind.ok ? reason : kind.reason}`);
        return false;
      }
    }
    const { EditMode } = await import('../edit/edit-mode.ts');
    mode ??= new EditMode(page);
    return mode.enterEditMode(line);
  }

  page.commands.add({
    'file.edit': () => void (mode?.run ? mode.exitEditMode() : enterEditMode()),
  });

  return {
    get mode() {
      return mode;
    },
    editBlockReason,
    enterEditMode,
  };
}
