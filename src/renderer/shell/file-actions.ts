/** What a person chooses through a dialog or a button: a file, a folder, an empty window, or to close what is shown. */

import type { OpenFolderReply } from '../../bridge/families/project.ts';
import { mayFail, messageOf } from '../../core/app/faults.ts';
import type { ImportReport } from '../../core/project/import-rules.ts';
import type { Welcome } from '../welcome/welcome.ts';
import type { FilePage } from './file-page.ts';
import type { Workspace } from './workspace.ts';

export interface FileActions {
  chooseAndOpen(): Promise<void>;
  chooseAndOpenFolder(): Promise<OpenFolderReply>;
  /** Keeps the project folder. */
  closeFile(): Promise<void>;
  closeFolder(): Promise<void>;
  importReadingData(): Promise<void>;
  /** Writes what was marked and noted in the open book into a file that the person names. */
  exportNotes(): Promise<void>;
}

type ActionsPage = FilePage & { readonly workspace: Workspace; readonly welcome: Welcome };

export function wireFileActions(page: ActionsPage): FileActions {
  const { state, koviReader, elements } = page;
  const { showAlert } = page.dialogs;

  /** Takes the file that is chosen in the system's dialog. */
  let take = (_path: string): void => {};

  /** Done with the choice: the file may take its time, and another one can be chosen meanwhile. */
  async function openChosenFile(): Promise<void> {
    // Before the dialog: the main process counts the file as the window's as soon as it is chosen.
    if (!(await page.leaving.confirmLeave('切换文件'))) return;
    const answer = koviReader.openFile().catch((error) => ({ error: messageOf(error) }));
    const choice = new Promise<null>((chosen) => {
      take = (path) => {
        void page.opening.open(() => answer, { path });
        chosen(null);
      };
    });
    const failure = await Promise.race([choice, answer]);
    // Nothing was chosen: whatever is on its way to the window comes.
    if (failure?.error !== undefined) void showAlert(`无法打开这个文件：${failure.error}`);
  }
  koviReader.on('file:chosen', ({ path }) => take(path));

  async function openChosenFolder(): Promise<OpenFolderReply> {
    if (!(await page.leaving.confirmLeave('切换项目文件夹'))) return null;
    try {
      const folder = await koviReader.openFolder();
      if (folder) page.workspace.setFolder(folder.root, { name: folder.name, isChosen: true });
      if (folder && !state.file) elements['file-tree-list'].focus();
      return folder;
    } catch (error) {
      void showAlert(`无法打开这个文件夹：${messageOf(error)}`);
      return null;
    }
  }

  async function closeFile(): Promise<void> {
    page.opening.close();
    await koviReader.project.closeFile().catch(mayFail);
    page.welcome.updateWelcomeVisibility();
  }

  async function closeFolder(): Promise<void> {
    await closeFile();
    // A file opened meanwhile has brought its own folder.
    if (state.file) return;
    // Also forgets the project and the options kept for its files.
    page.workspace.setFolder(null);
    await koviReader.project.closeRoot().catch(mayFail);
    page.welcome.updateWelcomeVisibility();
  }

  async function importReadingData(): Promise<void> {
    if (!state.project) {
      void showAlert('请先打开一个项目文件夹');
      return;
    }
    const { seams } = page;
    try {
      const picked = await (seams.import.pick ?? koviReader.project.pickSourceFolder)();
      if (!picked.ok) return;
      const reply = await (seams.import.import ?? koviReader.project.importData)(picked.token);
      if (reply.ok) void state.file?.notes?.reload();
      void showAlert(reply.ok ? importSummary(reply.report) : `导入失败：${refusalOf(reply.error)}`);
    } catch (error) {
      void showAlert(`导入出错：${messageOf(error)}`);
    }
  }

  async function exportNotes(): Promise<void> {
    const excerpt = state.file?.notes?.excerpt();
    if (!excerpt) {
      void showAlert('还没有批注');
      return;
    }
    // Each row written ends with a line feed, and so does the text.
    const rows = [{ line: 0, text: excerpt.text.replace(/\n$/, '') }];
    try {
      const { error } = await koviReader.bigfile.saveRows(rows, { defaultName: excerpt.name });
      if (error !== undefined) void showAlert(`无法导出批注：${error}`);
    } catch (error) {
      void showAlert(`无法导出批注：${messageOf(error)}`);
    }
  }

  const chooseAndOpen = oneAtATime(elements['btn-open'], openChosenFile);
  const chooseAndOpenFolder = oneAtATime(elements['btn-open-folder'], openChosenFolder);

  const press = (id: keyof typeof elements) => () => elements[id].click();
  page.commands.add({
    'file.open': press('btn-open'),
    'file.open-folder': press('btn-open-folder'),
    'file.close-file': press('btn-close-file'),
    'file.close-folder': press('btn-close-folder'),
    'file.new-window': press('btn-new-window'),
    'data.import': press('btn-import-data'),
    'data.export': press('btn-export'),
  });

  const closeAfter = (id: 'btn-close-file' | 'btn-close-folder', label: string, close: () => Promise<void>) =>
    elements[id].addEventListener('click', async () => {
      if (await page.leaving.confirmLeave(label)) await close();
    });
  elements['btn-open'].addEventListener('click', () => void chooseAndOpen());
  elements['btn-open-folder'].addEventListener('click', () => void chooseAndOpenFolder());
  elements['btn-new-window'].addEventListener('click', () => void koviReader.window.open({ kind: 'empty' }));
  elements['btn-import-data'].addEventListener('click', () => void importReadingData());
  elements['btn-export'].addEventListener('click', () => void exportNotes());
  closeAfter('btn-close-file', '关闭文件', closeFile);
  closeAfter('btn-close-folder', '关闭项目文件夹', closeFolder);

  return {
    chooseAndOpen,
    chooseAndOpenFolder,
    closeFile,
    closeFolder,
    importReadingData,
    exportNotes,
  };
}

/** A second press joins the job that runs. The system's dialog takes a second to appear: meanwhile the button turns. */
function oneAtATime<T>(button: HTMLElement, start: () => Promise<T>): () => Promise<T> {
  let job: Promise<T> | null = null;
  const mark = (isBusy: boolean) => {
    button.classList.toggle('is-busy', isBusy);
    button.ariaBusy = isBusy ? 'true' : null;
  };
  return () => {
    if (job) return job;
    mark(true);
    job = start().finally(() => {
      job = null;
      mark(false);
    });
    return job;
  };
}

/** Why no import took place, as far as a person can do something about it. */
const IMPORT_REFUSALS: ReadonlyMap<string, string> = new Map([
  ['same-project', '这就是当前项目文件夹，请选择另一个'],
  ['source-not-found', '选中的文件夹已不在原位置'],
  ['target-not-found', '当前项目文件夹已不在原位置'],
]);

const refusalOf = (code: string) => IMPORT_REFUSALS.get(code) ?? (code || '未知错误');

function importSummary({ annotations, views }: ImportReport): string {
  const part = (label: string, count: number | undefined) => (count ? `（${label} ${count}）` : '');
  return [
    `导入完成：批注 ${annotations.imported} 条`,
    part('跳过', annotations.skipped),
    part('冲突保留目标', annotations.conflicts),
    part('所在文件不在这里', annotations.missing),
    part('错误', annotations.errors.length),
    `；显示设置 ${views.imported} 项`,
    part('跳过', views.skipped),
    part('错误', views.errors.length),
  ].join('');
}
