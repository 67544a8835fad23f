/** A file or a folder dropped anywhere on the window opens as if it had been chosen in a dialog. */

import { type Domain, domainOf } from '../../../core/text/domains.ts';
import type { FilePage } from '../file-page.ts';
import type { FileTree } from '../file-tree.ts';
import { openWorkspace } from './workspace.ts';

/** For what is dropped without a place on the disk, as from a web page. */
const UNREADABLE: Readonly<Partial<Record<Domain, string>>> = {
  pdf: '读不到 PDF 字节',
  image: '读不到图片字节',
};

export function wireDrops(page: FilePage & { readonly fileTree: FileTree }): void {
  const { koviReader } = page;
  const { showAlert } = page.dialogs;
  const marks = document.body.classList;

  async function openDropped(file: File): Promise<void> {
    const path = koviReader.pathForFile(file);
    if (path === '') {
      const reason = UNREADABLE[domainOf(file.name)];
      void showAlert(
        reason === undefined
          ? `无法打开这个文件：「${file.name}」不在这台电脑的磁盘上`
          : `无法打开《${file.name}》：${reason}`,
      );
    } else if (await isReadable(file)) await page.opening.openByPath(path);
    else if (await page.leaving.confirmLeave('切换项目文件夹')) await openWorkspace(page, path);
  }

  addEventListener('dragover', (event) => {
    if (!event.dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'copy';
    marks.add('drop-here');
  });
  addEventListener('dragleave', ({ relatedTarget }) => {
    if (relatedTarget === null) marks.remove('drop-here');
  });
  addEventListener('drop', (event) => {
    marks.remove('drop-here');
    const file = event.dataTransfer?.files[0];
    if (!file) return;
    event.preventDefault();
    void openDropped(file);
  });
}

/** A folder comes as a file, too, which can't be read. */
function isReadable(file: File): Promise<boolean> {
  return file
    .slice(0, 1)
    .arrayBuffer()
    .then(
      () => true,
      () => false,
    );
}
