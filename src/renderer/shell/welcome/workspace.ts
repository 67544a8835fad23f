/** Makes a folder that is known by its path the window's workspace, and shows its files. */

import type { PageBase } from '../base.ts';
import type { FileTree } from '../file-tree.ts';

/** False when there is no such folder any more; the person has been told. */
export async function openWorkspace(
  page: Pick<PageBase, 'koviReader' | 'dialogs'> & { readonly fileTree: Pick<FileTree, 'ftSetRoot'> },
  root: string,
): Promise<boolean> {
  const reply = await page.koviReader.project.openRecent(root).catch(() => null);
  if (reply?.ok) page.fileTree.ftSetRoot(reply.root, reply.name, { expand: true });
  else void page.dialogs.showAlert('项目目录不存在或无法访问');
  return reply?.ok === true;
}
