/** Makes a folder that is known by its path the window's workspace, and shows its files. */

import type { PageContext } from '../context.ts';

/** False when there is no such folder any more; the person has been told. */
export async function openWorkspace(
  page: Pick<PageContext, 'koviReader' | 'dialogs' | 'fileTree'>,
  root: string,
): Promise<boolean> {
  const reply = await page.koviReader.project.openRecent(root).catch(() => null);
  if (reply?.ok) page.fileTree.ftSetRoot(reply.root, reply.name, { expand: true });
  else void page.dialogs.showAlert('项目目录不存在或无法访问');
  return reply?.ok === true;
}
