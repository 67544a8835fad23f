/** Another program has changed the open file: a bar says so, and the person decides whether to read it again. */

import { isSameFilePath } from '../../core/project/identity.ts';
import { messageOf } from '../../core/project/json.ts';
import type { PageContext } from './context.ts';

export interface FileChanges {
  /** Reads the open file again and keeps the place. */
  refreshCurrent(): Promise<void>;
  hideFileChangedBar(): void;
}

export function wireFileChanges(page: PageContext): FileChanges {
  const { koviReader, elements } = page;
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
    const path = page.opening.currentOpenPath();
    if (path === null) return;
    if (page.leaving.hasUnsavedWork() && !(await page.leaving.confirmLeave('刷新'))) return;
    const place = page.positions.collectPosition();
    const isLatest = page.opening.choose();
    const answer = await koviReader.reload(path).catch((error) => ({ error: messageOf(error) }));
    if (!isLatest()) return;
    hideFileChangedBar();
    if (answer.error === undefined) page.opening.openBook(answer, place);
    else void page.dialogs.showAlert(`无法刷新：${answer.error || '未知错误'}`);
  }

  elements['btn-refresh'].addEventListener('click', () => void refreshCurrent());
  elements['file-changed-refresh'].addEventListener('click', () => void refreshCurrent());
  elements['file-changed-dismiss'].addEventListener('click', hideFileChangedBar);
  koviReader.on('file:changed', ({ path, reason }) => {
    if (isSameFilePath(path, page.opening.currentOpenPath())) showFileChangedBar(reason);
  });

  return { refreshCurrent, hideFileChangedBar };
}
