/**
 * The open file has changed on the disk, by another program or by another window's save. A bar says so, and the person
 * decides whether to read it again, unless they have decided for all changes of this file.
 */

import type { ContentReplaced } from '../../bridge/families/edit.ts';
import type { ReloadOptions } from '../../bridge/families/files.ts';
import { mayFail } from '../../core/app/faults.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import type { Tables } from '../table/tables.ts';
import type { FilePage } from './file-page.ts';
import type { ChangeModes } from './follow-changes.ts';
import type { TextFile } from './open-file.ts';
import type { TextMode } from './text-mode/text-mode.ts';

export interface FileChanges {
  /** Reads the open file again and keeps the place. */
  refreshCurrent(): Promise<void>;
  /** Takes the bar away, without doing anything about the change. */
  dismiss(): void;
}

type Reason = 'changed' | 'gone' | 'replaced';

const LOSES_EDITS = '刷新会丢弃未保存的编辑';

export function wireFileChanges(
  page: FilePage & {
    readonly text: Pick<TextMode, 'news' | 'textView'>;
    readonly changeModes: ChangeModes;
    readonly tables: () => Tables | null;
  },
): FileChanges {
  const { state, koviReader, elements, changeModes } = page;
  const { textView } = page.text;
  const bar = elements['file-changed-bar'];
  /** Every new line of a log that is followed is a change: who has waved one aside means them all. */
  let ignoresGrowth = false;
  /** What has become of the open file since it was read. The bar goes while something else is shown over the file, this stays. */
  let missed: Reason | null = null;
  /** What the bar told of last. */
  let told: Reason | null = null;
  let refreshes = 0;

  function showFileChangedBar(reason: Reason, note = ''): void {
    if (reason === 'gone') showBar(reason, '文件已不在原位置（被删除或移动）');
    else showBar(reason, ['文件已在外部修改', ...(note ? [note] : [])].join(' · '));
  }

  /** `reason`: null where the file is as it was read. */
  function showBar(reason: Reason | null, text: string): void {
    told = reason;
    elements['file-changed-text'].textContent = text;
    elements['file-changed-refresh'].hidden = reason === 'gone' || reason === null;
    if (bar.classList.contains('on')) return;
    const hasScrolled = textView.list.host.scrollTop > 0;
    const isAtEnd = state.file?.kind === 'text' && !state.over && hasScrolled && textView.isAtEnd;
    bar.classList.add('on');
    // The text has less room now, and whoever reads its end goes on seeing it. Lines stay under a pointer that marks them.
    if (isAtEnd && !textView.isMarked) textView.gotoEnd();
  }

  const hideFileChangedBar = () => bar.classList.remove('on');

  /** The window's own save has read whatever others had written. */
  function settle(): void {
    missed = null;
    hideFileChangedBar();
  }

  function dismiss(): void {
    ignoresGrowth = changeModes.changeMode === 'tail';
    if (!state.over) missed = null;
    hideFileChangedBar();
  }

  /** `options`: for one that nobody has asked for. Who asks wants the encoding found out anew as well. */
  async function refresh(options?: ReloadOptions): Promise<void> {
    const { over } = state;
    if (over?.refresh) {
      hideFileChangedBar();
      // The page beneath gets what another program has written, but stays with its text when a window saves.
      if (missed === 'changed') missed = null;
      await over.refresh();
      // A change that was told meanwhile has been read, too.
      if (state.over === over) hideFileChangedBar();
      return;
    }
    const { file } = state;
    const path = file?.path;
    if (path == null || state.over?.allows?.('file.refresh') === false) return;
    if (page.leaving.hasUnsavedWork() && !(await page.leaving.confirmLeave('刷新'))) return;
    const place = page.positions.collectPosition();
    hideFileChangedBar();
    const givesWay = options?.keepEncoding === true;
    const how = { path, failure: givesWay ? null : '无法刷新', place, givesWay, again: true };
    const turn = ++refreshes;
    const opened = await page.opening.open(() => koviReader.reload(path, options), how);
    if (!givesWay || opened || file !== state.file || turn !== refreshes) return;
    // Something is unsaved by now, or another program is just writing the file anew, and the next change brings it; or it has gone.
    showFileChangedBar(missed ?? 'changed', page.leaving.hasUnsavedWork() ? LOSES_EDITS : '');
  }

  const refreshCurrent = () => refresh();

  /** A file that is still the same looks as before: who asked is told that it was read. */
  async function refreshByHand(): Promise<void> {
    const { file } = state;
    await refreshCurrent();
    if (state.file && state.file !== file) page.showStatus('已从磁盘重新读取');
  }

  /** Neither the bar nor what has come moves lines under a pointer that marks them. */
  function react(reason: Reason, note?: string): void {
    const { file } = state;
    textView.whenLetGo(() => file === state.file && reactNow(reason, note));
  }

  function reactNow(reason: Reason, note?: string): void {
    if (reason === 'changed' && ignoresGrowth && changeModes.changeMode === 'tail') return;
    if (reason === 'gone' || changeModes.changeMode !== 'auto') showFileChangedBar(reason, note);
    else void refreshItself(reason);
  }

  /** Never drops what isn't saved. A file that has only grown is not read again. */
  async function refreshItself(reason: Reason): Promise<void> {
    const { file } = state;
    const isTakenUp = reason === 'changed' && (await changeModes.takeUpGrowth());
    if (file !== state.file) return;
    if (isTakenUp) missed = null;
    else if (page.leaving.hasUnsavedWork()) showFileChangedBar(reason, LOSES_EDITS);
    // The other file would never come.
    else if (page.opening.isAwaited) showFileChangedBar(reason);
    else await refresh({ keepEncoding: true });
  }

  page.onChange(['file'], () => {
    missed = null;
  });
  page.onChange(['file', 'over'], () => {
    ignoresGrowth = false;
    hideFileChangedBar();
    if (!state.over && missed !== null) react(missed);
  });
  page.commands.add({ 'file.refresh': () => void refreshByHand() });

  elements['btn-refresh'].addEventListener('click', () => void refreshByHand());
  elements['file-changed-refresh'].addEventListener('click', () => void refreshCurrent());
  elements['file-changed-dismiss'].addEventListener('click', dismiss);
  koviReader.on('file:changed', async ({ path, reason }) => {
    const { over, file } = state;
    if (isSameFilePath(path, file?.path)) missed = reason;
    const shown = over?.paths ?? [file?.path];
    if (!shown.some((each) => isSameFilePath(path, each))) return;
    if (!over?.fileChanged) {
      react(reason);
      return;
    }
    const note = await over.fileChanged(path, reason);
    if (note !== null && state.over === over) showFileChangedBar(reason, note);
  });
  koviReader.on('book:old-file-written', ({ path }) => {
    if (!isSameFilePath(path, state.file?.path)) return;
    showBar(null, '有程序在写入保存前的旧文件，它写的内容可能不会出现在这里，请让它重新打开文件');
  });
  async function follow(file: TextFile, change: ContentReplaced): Promise<void> {
    // A file that was deleted is there again.
    if (missed === 'gone') missed = null;
    if (told === 'gone') hideFileChangedBar();
    if (file.domain === 'table') {
      // It shows its new cells by itself, and its own save has read what others had appended.
      if (page.tables()?.saving.underWay) settle();
      return;
    }
    const moved = file.followLines(change).catch(mayFail);
    // Whoever edits knows by the version whether it was their own save.
    if (state.over?.kind === 'edit') {
      if (state.over.isSaving?.()) settle();
      return;
    }
    // Until the text has moved, its place goes by the old numbers. What is stored goes by the new ones already.
    page.positions.forget();
    await moved;
    if (file.closed.aborted) return;
    page.positions.followAgain();
    missed = 'replaced';
    if (!state.over) react('replaced', '文件已在另一个窗口保存（阅读位置已按行平移）');
  }
  page.text.news.listen({ 'book:content-replaced': (file, change) => void follow(file, change) });

  return { refreshCurrent, dismiss };
}
