/** A file or a folder dropped anywhere on the window opens as if it had been chosen in a dialog. */

import type { FilePage } from '../shell/file-page.ts';
import { isReadable } from '../shell/sent-bytes.ts';
import type { Workspace } from '../shell/workspace.ts';

export function wireDrops(page: FilePage & { readonly workspace: Workspace }): void {
  const { koviReader } = page;
  const marks = document.body.classList;

  async function openDropped(file: File): Promise<void> {
    const path = koviReader.pathForFile(file);
    if (path === '') await openWithoutPlace(file);
    else if (await isFile(file, path)) await page.opening.openByPath(path);
    else if (await page.leaving.confirmLeave('切换项目文件夹')) await page.workspace.openFolder(path);
  }

  /** A folder comes as a file, too, which can't be read; nor can a file to which the browser isn't let in. */
  const isFile = async (file: File, path: string) =>
    (await isReadable(file)) || (await koviReader.binaryBytes(path)).error === undefined;

  /** Opens a file without a path, as from a browser's or an archive's window. Nothing is remembered for it. */
  async function openWithoutPlace(file: File): Promise<void> {
    if (!(await page.leaving.confirmLeave('打开文件'))) return;
    const read = async () => (await import('./read-dropped-file.ts')).readFile(file);
    await page.opening.open(read, { path: file.name });
  }

  const accept = (event: DragEvent) => {
    if (!event.dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'copy';
    marks.add('drop-here');
  };
  // Each element is asked anew as the pointer comes to it, and a file may be let go in that very moment.
  addEventListener('dragenter', accept);
  addEventListener('dragover', accept);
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
