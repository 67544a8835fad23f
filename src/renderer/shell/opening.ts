/**
 * The one road by which anything is opened: ask for it, see whether it is still the latest choice, tell the error or show
 * it. The last thing a person chose is what they see, however slow the others were, and of the others nothing is told.
 */

import type { Failure } from '../../bridge/families/replies.ts';
import { mayFail, messageOf } from '../../core/app/faults.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import type { ReadingPosition } from '../../core/project/positions.ts';
import { domainOf } from '../../core/text/domains.ts';
import type { PageBase } from './base.ts';
import { lastPartOf } from './file-name.ts';
import type { Leaving } from './leaving.ts';
import type { Enter, FileKind, Opened, OpenFile } from './open-file.ts';
import type { DisplayOptions } from './options/change-option.ts';
import type { Positions } from './reading-position.ts';

export interface OpenHow {
  /** What a message about a failure begins with; null for no message. */
  readonly failure?: string | null;
  /** The file, where it is known before the answer. */
  readonly path?: string;
  /** Where to read on when no place is stored for the file. */
  readonly place?: ReadingPosition | null;
  /** The file that shows is read again: the window keeps its place, and how the lines were chosen. */
  readonly again?: boolean;
  /** Nobody has asked for the file: it gives way to what isn't saved, without a question. */
  readonly givesWay?: boolean;
}

type Answer = (Opened & { readonly error?: undefined }) | Failure;

/** Whether nothing was chosen since. */
type IsLatest = () => boolean;

export interface Opening {
  /** Each kind of file brings its own way of being opened. */
  add(kind: FileKind): void;
  /** Asks first when something unsaved would be lost. */
  openByPath(path: string): Promise<OpenFile | null>;
  /**
   * Shows what is answered. Null when nothing was chosen, when it failed, which the person has been told, or when something else was
   * chosen meanwhile.
   */
  open(ask: () => Promise<Answer | null>, how?: OpenHow): Promise<OpenFile | null>;
  /** A file that a person has chosen is on its way, and whatever is opened now takes its place. */
  readonly isAwaited: boolean;
  /** The last step of `open`: shows an answer with the options at hand. */
  openAnswer(
    answer: Opened,
    how?: Pick<OpenHow, 'place' | 'again'>,
  ): OpenFile | null | Promise<OpenFile | null>;
  /** Leaves what the window shows, and drops whatever is still on its way to it. */
  close(): void;
}

export type OpeningContext = Pick<PageBase, 'state' | 'change'> & {
  readonly koviReader: Pick<PageBase['koviReader'], 'reopen' | 'fileShown'> & {
    readonly project: Pick<PageBase['koviReader']['project'], 'closeFile'>;
  };
  readonly dialogs: Pick<PageBase['dialogs'], 'showAlert'>;
  readonly leaving: Pick<Leaving, 'hasUnsavedWork' | 'confirmLeave'>;
  readonly options: Pick<DisplayOptions, 'prefetch' | 'resolveOptions'>;
  readonly positions: Pick<Positions, 'stopTracking' | 'restore'>;
};

const FAILURE = '无法打开这个文件';

/** An open that takes longer is told, so that nobody chooses again. */
const SLOW_MS = 400;

export function wireOpening(page: OpeningContext): Opening {
  const { state } = page;
  const kinds: FileKind[] = [];
  let closing = new AbortController();
  let latest = 0;
  /** Lets go of what is fetched for a file that doesn't show yet. */
  let preparing: AbortController | null = null;
  let isAwaited = false;
  /** Ends what was told of the last choice. */
  let told = new AbortController();
  /** The main process counts a file as the window's that doesn't show. */
  let isAhead = false;

  function choose(): IsLatest {
    const choice = ++latest;
    preparing?.abort();
    preparing = null;
    return () => choice === latest;
  }

  function fail(message: string): null {
    void takeBackShownFile().catch(mayFail);
    void page.dialogs.showAlert(message, { outdated: told.signal });
    return null;
  }

  /** Everything is at hand: the old file goes and the new one is there in the same frame. */
  function show(
    enter: Enter,
    { path, name }: Opened,
    { place = null, again = false }: Pick<OpenHow, 'place' | 'again'>,
  ): OpenFile {
    const before = state.file && isSameFilePath(path, state.file.path) ? state.file : null;
    // What is stored for a file that shows already may be another window's look.
    const { opts, preset } = before
      ? { opts: before.options, preset: state.preset }
      : page.options.resolveOptions({ path: path ?? '', name }, domainOf(name));
    let file: OpenFile | null = null;
    try {
      leave({ keepOver: before !== null });
      closing = new AbortController();
      file = enter({ closed: closing.signal, options: opts, isSame: before !== null, again });
      page.change({ file, options: file.options, preset, isReadAgain: again });
      if (!before) page.koviReader.fileShown(path).catch(mayFail);
      void page.positions.restore(file, place, { isOwn: again });
      isAhead = false;
      return file;
    } catch (error) {
      reportError(error);
      abandon(file);
      throw new Error('显示它时出了错');
    }
  }

  /** The file before is gone, and of this one nobody knows how much is there: the window shows none. */
  function abandon(file: OpenFile | null): void {
    try {
      file?.close();
    } finally {
      closing.abort();
      page.change({ file: null });
    }
  }

  function leave({ keepOver }: { readonly keepOver: boolean }): void {
    page.positions.stopTracking();
    if (state.over && !keepOver) {
      state.over.close();
      page.change({ over: null });
    }
    state.file?.close();
    closing.abort();
    page.change({ contents: [] });
  }

  /** What the window goes on showing stays as it is. */
  async function takeBackShownFile(): Promise<void> {
    if (!isAhead) return;
    isAhead = false;
    const { file } = state;
    if (file?.path == null) {
      await page.koviReader.project.closeFile();
    } else if (file.kind !== 'text') {
      await page.koviReader.reopen(file.path);
    } else {
      const answer = await page.koviReader.reopen(file.path, file.rowsName);
      // Another program may have changed it meanwhile.
      if ('rows' in answer && file === state.file) file.rowsAre(answer.rows);
    }
  }

  /** While a file is on its way, a person may change something in the one that still shows. */
  async function mayLeave(givesWay: boolean): Promise<boolean> {
    if (!page.leaving.hasUnsavedWork()) return true;
    return !givesWay && (await page.leaving.confirmLeave('切换文件'));
  }

  function openAnswer(
    ...[answer, how = {}]: Parameters<Opening['openAnswer']>
  ): ReturnType<Opening['openAnswer']> {
    const kind = kinds.find((each) => each.takes(answer));
    if (!kind) throw new TypeError(`No view for ${answer.name}`);
    const isLatest = choose();
    const given = new AbortController();
    const showLatest = (enter: Enter) => {
      if (!isLatest()) return null;
      preparing = null;
      return show(enter, answer, how);
    };
    const failLatest = (error: unknown) => {
      if (!isLatest()) return null;
      return fail(`无法打开《${answer.name}》：${messageOf(error)}`);
    };
    try {
      const prepared = kind.prepare(answer, given.signal);
      if (!(prepared instanceof Promise)) return showLatest(prepared);
      preparing = given;
      return prepared.then(showLatest).catch(failLatest);
    } catch (error) {
      return failLatest(error);
    }
  }

  let asked = 0;
  let slow: ReturnType<typeof setTimeout> | undefined;

  function awaitFile(path: string | null): void {
    clearTimeout(slow);
    page.change({ awaited: null });
    if (path !== null) slow = setTimeout(() => page.change({ awaited: lastPartOf(path) }), SLOW_MS);
  }

  const open: Opening['open'] = async (ask, { path, failure = FAILURE, givesWay = false, ...how } = {}) => {
    const turn = ++asked;
    awaitFile(path ?? null);
    const isLatest = choose();
    isAwaited = !givesWay;
    if (!givesWay) {
      told.abort();
      told = new AbortController();
    }
    const tell = (message: string) =>
      failure === null || !isLatest() ? null : fail(`${failure}：${message}`);
    try {
      const answer = await ask();
      isAhead ||= answer?.error === undefined && answer?.path != null;
      if (!answer || !isLatest()) return null;
      if (answer.error !== undefined) return tell(answer.error || '未知错误');
      if (answer.path !== null) await page.options.prefetch(answer.path, isLatest);
      if (!isLatest()) return null;
      if (!(await mayLeave(givesWay))) {
        void takeBackShownFile().catch(mayFail);
        return null;
      }
      return isLatest() ? await openAnswer(answer, how) : null;
    } catch (error) {
      return tell(messageOf(error));
    } finally {
      if (turn === asked) {
        isAwaited = false;
        awaitFile(null);
      }
    }
  };

  return {
    add: (kind) => void kinds.push(kind),
    open,
    get isAwaited() {
      return isAwaited;
    },
    openAnswer,
    async openByPath(path) {
      const leaves = !isSameFilePath(path, state.file?.path) || page.leaving.hasUnsavedWork();
      if (leaves && !(await page.leaving.confirmLeave('切换文件'))) return null;
      return open(() => page.koviReader.reopen(path), { path });
    },
    close() {
      choose();
      asked++;
      isAwaited = false;
      awaitFile(null);
      leave({ keepOver: false });
      page.change({ file: null });
    },
  };
}
