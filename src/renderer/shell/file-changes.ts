/** Another program has changed the open file: a bar says so, and the person decides whether to read it again. */

import { isSameFilePath } from '../../core/project/identity.ts';
import type { FilePage } from './file-page.ts';

export interface FileChanges {
  /** Reads the open file again and keeps the place. */
  refreshCurrent(): Promise<void>;
  hideFileChangedBar(): void;
}

export function wireFileChanges(page: FilePage): FileChanges {
  const { state, koviReader, elements } = page;
  const bar = elements['file-changed-bar'];

  function showFileChangedBar(reason: 'changed' | 'gone'): void {
    const isGone = reason === 'gone';
    elements['file-changed-text'].textContent = isGone
      ? '文件已不在原位置（被删除或移动）'
      : '文件已在外部修改';
    elements['file-changed-refresh'].hidden = isGone;
    bar.classList.add('on');
  }

  const hideFileChangedBar = () => bar.classList.remove('on');

  async function refreshCurrent(): Promise<void> {
    const path = state.file?.path;
    if (path == null) return;
    if (page.leaving.hasUnsavedWork() && !(await page.leaving.confirmLeave('刷新'))) return;
    const place = page.positions.collectPosition();
    await page.opening.open(() => koviReader.reload(path), { failure: '无法刷新', place });
  }

  page.onChange(['file'], hideFileChangedBar);
  page.commands.add({ 'file.refresh': () => void refreshCurrent() });

  elements['btn-refresh'].addEventListener('click', () => void refreshCurrent());
  elements['file-changed-refresh'].addEventListener('click', () => void refreshCurrent());
  elements['file-changed-dismiss'].addEventListener('click', hideFileChangedBar);
  koviReader.on('file:changed', ({ path, reason }) => {
    if (isSameFilePath(path, state.file?.path)) showFileChangedBar(reason);
  });

  return { refreshCurrent, hideFileChangedBar };
}
