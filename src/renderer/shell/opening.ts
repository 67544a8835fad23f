/**
 * Every open goes through here. The last thing a person chose is what they see, however slow the others were: each open
 * takes the next version, and whatever had to wait goes on only while its version is still the latest.
 */

import type { FileOpenMeta, OpenResult, OpenSuccess } from '../../bridge/families/files.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import { messageOf } from '../../core/project/json.ts';
import type { ReadingPosition } from '../../core/project/positions.ts';
import { domainOf, specOf } from '../../core/text/domains.ts';
import type { PageContext } from './context.ts';

/** Whether nothing was chosen since. */
export type IsLatest = () => boolean;

export interface Opening {
  /** The path of what the window shows, whatever its kind; null when nothing is open. */
  currentOpenPath(): string | null;
  /** Null when the open was refused, failed or overtaken by a later one; the person has been told why. */
  openByPath(path: string): Promise<FileOpenMeta | null>;
  /** The one router: shows an answer of the main process at once. */
  openBook(answer: OpenSuccess, positionFallback?: ReadingPosition | null): FileOpenMeta | null;
  /** Shows an answer with the options and the style that its project keeps. Null when it was overtaken. */
  openAnswer(
    answer: OpenSuccess,
    isLatest: IsLatest,
    positionFallback?: ReadingPosition | null,
  ): Promise<FileOpenMeta | null>;
  /** The person has chosen: whatever is still on its way to the window is no longer wanted. */
  choose(): IsLatest;
}

export type OpeningContext = Pick<PageContext, 'state' | 'change'> & {
  readonly koviReader: Pick<PageContext['koviReader'], 'reopen'>;
  readonly dialogs: Pick<PageContext['dialogs'], 'showAlert'>;
  readonly leaving: PageContext['leaving'];
  readonly options: Pick<PageContext['options'], 'prefetchProjectView' | 'prefetchProjectStyle'>;
  readonly positions: Pick<PageContext['positions'], 'stopTracking'>;
  readonly fileChanges: Pick<PageContext['fileChanges'], 'hideFileChangedBar'>;
  readonly textFiles: Pick<PageContext['textFiles'], 'openTextFile'>;
  readonly welcome: Pick<PageContext['welcome'], 'hideWelcome'>;
};

export function wireOpening(page: OpeningContext): Opening {
  const { state } = page;
  let openRequestVersion = 0;

  function choose(): IsLatest {
    const version = ++openRequestVersion;
    return () => version === openRequestVersion;
  }

  const currentOpenPath = () => (state.textMode ? state.currentTextPath : null);

  function fail(message: string): null {
    void page.dialogs.showAlert(message);
    return null;
  }

  async function openByPath(path: string): Promise<FileOpenMeta | null> {
    const refusal = refusalOf(path);
    if (refusal) return fail(refusal);
    const leaves = !isSameFilePath(path, currentOpenPath()) || page.leaving.hasUnsavedWork();
    if (leaves && !(await page.leaving.confirmLeave('切换文件'))) return null;
    const isLatest = choose();
    try {
      const answer: OpenResult = await page.koviReader.reopen(path);
      if (!isLatest()) return null;
      if (answer.error !== undefined) return fail(`无法打开这个文件：${answer.error}`);
      return await openAnswer(answer, isLatest);
    } catch (error) {
      return isLatest() ? fail(`无法打开这个文件：${messageOf(error)}`) : null;
    }
  }

  async function openAnswer(
    answer: OpenSuccess,
    isLatest: IsLatest,
    positionFallback: ReadingPosition | null = null,
  ): Promise<FileOpenMeta | null> {
    const { path } = answer;
    const [, currentProjectStyle] = await Promise.all([
      page.options.prefetchProjectView(path),
      page.options.prefetchProjectStyle(path),
    ]);
    if (!isLatest()) return null;
    page.change({ currentProjectStyle });
    return openBook(answer, positionFallback);
  }

  function openBook(
    answer: OpenSuccess,
    positionFallback: ReadingPosition | null = null,
  ): FileOpenMeta | null {
    if (answer.channel !== 'indexed') {
      return fail(refusalOf(answer.path) ?? `无法打开《${answer.name}》：这个文件不能逐行读取`);
    }
    choose();
    page.positions.stopTracking();
    page.change({ shown: state.shown + 1 });
    page.welcome.hideWelcome();
    page.fileChanges.hideFileChangedBar();
    return page.textFiles.openTextFile(answer, positionFallback);
  }

  return { currentOpenPath, openByPath, openAnswer, openBook, choose };
}

/** Why a file of this kind can't be read; null when it can. */
export function refusalOf(path: string): string | null {
  const { id, label } = specOf(domainOf(path));
  if (id === 'text' || id === 'table') return null;
  return `这个版本还不能阅读「${label}」文件，可以打开文本、日志、JSON、Markdown 和表格`;
}
