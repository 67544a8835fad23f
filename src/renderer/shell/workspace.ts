/**
 * The window's project folder. The main process keeps it and may move it with an opened file; here it is one value in the
 * state, which the file tree, the welcome page and the display options listen to.
 */

import { mayFail } from '../../core/app/faults.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import type { PageBase } from './base.ts';
import { lastPartOf } from './file-name.ts';

export interface Workspace {
  /** `isChosen`: by a person, who wants to see what is in it. */
  setFolder(root: string | null, how?: { readonly name?: string; readonly isChosen?: boolean }): void;
  /** A folder that is known by its path. False when there is none any more; the person has been told. */
  openFolder(root: string): Promise<boolean>;
  /** Takes over the folder that the main process has for the window. */
  follow(): Promise<void>;
  /** Done when the folder is that of the open file. */
  followed(): Promise<void>;
}

export function wireWorkspace(
  page: Pick<PageBase, 'state' | 'change' | 'onChange' | 'koviReader' | 'dialogs'>,
): Workspace {
  const { state, koviReader } = page;
  let latest = 0;
  let following = Promise.resolve();
  let shownPath: string | null = null;

  const setFolder: Workspace['setFolder'] = (root, { name, isChosen = false } = {}) =>
    page.change({ project: root === null ? null : { root, name: name ?? lastPartOf(root), isChosen } });

  async function follow(): Promise<void> {
    const turn = ++latest;
    const info = await koviReader.project.info().catch(mayFail);
    if (turn !== latest || !info?.root) return;
    if (!isSameFilePath(info.root, state.project?.root)) setFolder(info.root, { name: info.name });
  }

  page.onChange(['file'], () => {
    const path = state.file?.path ?? null;
    const isAnother = path !== null && !isSameFilePath(path, shownPath);
    shownPath = path;
    if (isAnother) following = follow();
  });

  return {
    setFolder,
    follow,
    followed: () => following,
    async openFolder(root) {
      const reply = await koviReader.project.openRecent(root).catch(mayFail);
      if (reply?.ok) setFolder(reply.root, { name: reply.name, isChosen: true });
      else void page.dialogs.showAlert('项目目录不存在或无法访问');
      return reply?.ok === true;
    },
  };
}
