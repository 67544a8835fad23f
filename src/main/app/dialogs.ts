/**
 * The system's dialogs as the windows use them. The answer belongs to the window that asked: one that has closed
 * meanwhile gets a cancel, so that nothing is opened or written for it.
 */
import { stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import type { PageId } from '../../bridge/transport.ts';
import { mayFail } from '../../core/app/faults.ts';
import { dialogFilters } from '../../core/text/file-types.ts';
import type { DialogFilter, SystemDialogs } from '../../platform/system/dialogs.ts';

/**
 * Paths are absolute; null means cancelled, also where the window still shows another one for opening something. Each starts
 * where the person reads. A dialog that can't be shown fails with a sentence for the person.
 */
export interface WindowDialogs {
  /** One existing file of any type. */
  pickFile(page: PageId): Promise<string | null>;
  pickFolder(page: PageId, title?: string): Promise<string | null>;
  /** Where a new file goes. `proposed` is a name, or a whole path that also says where the dialog starts. */
  askSavePath(page: PageId, proposed: string): Promise<string | null>;
  /** Belongs to no window. Answers the index of the pressed button. */
  readonly messageBox: SystemDialogs['messageBox'];
}

const TEXT_FILTERS = dialogFilters();

const SAVE_FILTERS: readonly DialogFilter[] = [
  { name: '文本', extensions: ['txt', 'log', 'csv', 'md'] },
  { name: '所有文件', extensions: ['*'] },
];

export interface DialogWindows {
  isPageAlive(page: PageId): boolean;
  /** The folder of the open file, else that of the workspace. */
  folderOf(page: PageId): string | null;
}

export function createWindowDialogs(
  system: SystemDialogs,
  { isPageAlive, folderOf }: DialogWindows,
): WindowDialogs {
  /** Some dialogs fail in a folder that is gone. */
  async function startOf(page: PageId): Promise<string | undefined> {
    const folder = folderOf(page) ?? undefined;
    const status = folder === undefined ? null : await stat(folder).catch(mayFail);
    return status?.isDirectory() ? folder : undefined;
  }

  const answerFor = async (page: PageId, answer: Promise<string | null>) => {
    const path = await answer;
    return isPageAlive(page) ? path : null;
  };
  const choosing = new Set<PageId>();
  async function oneAtATime(page: PageId, ask: () => Promise<string | null>): Promise<string | null> {
    if (choosing.has(page)) return null;
    choosing.add(page);
    return answerFor(page, ask()).finally(() => choosing.delete(page));
  }
  return {
    pickFile: (page) =>
      oneAtATime(page, async () => system.openFile({ folder: await startOf(page), filters: TEXT_FILTERS })),
    pickFolder: (page, title) =>
      oneAtATime(page, async () => system.openFolder({ title, folder: await startOf(page) })),
    async askSavePath(page, name) {
      const proposed = isAbsolute(name) ? name : join((await startOf(page)) ?? '', name);
      return answerFor(page, system.saveFile({ proposed, filters: SAVE_FILTERS }));
    },
    messageBox: system.messageBox,
  };
}
