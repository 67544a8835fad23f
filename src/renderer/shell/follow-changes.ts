/**
 * What the window does when the open text changes on the disk: ask, read it again, or follow its end as it grows. The
 * choice holds for the file that is open, and no longer. Who goes elsewhere in a text that is followed can read there:
 * what is appended is taken up as before, but leads to the end only once the person is back there. While text is being marked
 * it waits: under a pointer at the last line, the browser would scroll on and mark what has come.
 */

import type { ExtendOptions, ExtendReply } from '../../bridge/families/lines.ts';
import { mayFail } from '../../core/app/faults.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import type { TextView } from '../text-view/text-view.ts';
import type { FilePage } from './file-page.ts';
import type { TextFile } from './open-file.ts';
import type { ViewModes } from './text-mode/view-modes.ts';

export type ChangeMode = 'prompt' | 'auto' | 'tail';

export interface ChangeModes {
  readonly changeMode: ChangeMode;
  setChangeMode(mode: string): void;
  /** Shows what was appended to the open text, and leaves all else as it is. False where the text must be read again for that. */
  takeUpGrowth(): Promise<boolean>;
}

type FollowPage = FilePage & {
  readonly textView: TextView;
  readonly viewModes: Pick<ViewModes, 'switchViewMode'>;
};

const MODES: readonly ChangeMode[] = ['prompt', 'auto', 'tail'];
const FOLLOW_MS = 1000;

export function wireChangeModes(page: FollowPage): ChangeModes {
  const { state, koviReader, elements, textView } = page;
  const buttons = [...elements['change-mode-seg'].querySelectorAll('button')];
  let changeMode: ChangeMode = 'prompt';
  let followTimer: ReturnType<typeof setInterval> | undefined;
  let isCatchingUp = false;
  /** The size of the file up to which the filter has been asked. */
  let filteredBytes: number | undefined;
  let path: string | null = null;
  /** The `moves` of the list when the person was at the end last. Growth, which takes the end away, is no move. */
  let movesAtEnd = 0;
  /** The person has moved away from the end. */
  let isResting = false;

  function syncChangeModeSeg(): void {
    for (const button of buttons) {
      const isOn = button.dataset.changeMode === changeMode;
      button.classList.toggle('on', isOn);
      button.ariaPressed = String(isOn);
    }
  }

  function setChangeMode(wanted: string): void {
    const mode = MODES.find((each) => each === wanted);
    if (!mode || mode === changeMode) return;
    changeMode = mode;
    stopFollow();
    syncChangeModeSeg();
    if (mode === 'tail') void startFollow();
  }

  function stopFollow(): void {
    clearInterval(followTimer);
    followTimer = undefined;
    rest(false);
  }

  function rest(wanted: boolean): void {
    if (wanted === isResting) return;
    isResting = wanted;
    page.say(follow, wanted ? '已暂停跟随，回到末尾后继续' : '');
  }

  function noticeMoves(): void {
    if (followTimer === undefined) return;
    const { moves } = textView.list;
    const isAway = moves !== movesAtEnd && !textView.isAtEnd;
    if (!isAway) movesAtEnd = moves;
    rest(isAway);
  }

  async function startFollow({ goesToEnd = true } = {}): Promise<void> {
    // What is appended would not be in the formatted JSON.
    if (textView.viewMode !== 'plain') await page.viewModes.switchViewMode('plain');
    if (changeMode !== 'tail') return;
    stopFollow();
    followTimer = setInterval(() => void follow(), FOLLOW_MS);
    void follow();
    if (goesToEnd) showEnd();
  }

  /** The file was read again, which moves the text, and takes away what was said of it. */
  async function followAgain(): Promise<void> {
    const goesToEnd = !isResting;
    stopFollow();
    // The place is taken up only after everybody has heard of the file.
    await null;
    await page.positions.restored();
    if (changeMode === 'tail') await startFollow({ goesToEnd });
  }

  function showEnd(): void {
    textView.gotoEnd();
    movesAtEnd = textView.list.moves;
  }

  async function follow(): Promise<void> {
    const { file } = state;
    if (file?.kind !== 'text' || isCatchingUp || textView.isMarked) return;
    isCatchingUp = true;
    await catchUp(file).finally(() => {
      isCatchingUp = false;
    });
  }

  async function catchUp(file: TextFile): Promise<void> {
    noticeMoves();
    const growth = await growthOf(file);
    if (!growth || changeMode !== 'tail') return;
    if (growth.truncated) {
      page.keepStatus('文件被截断或轮转，请重新打开');
      setChangeMode('prompt');
      return;
    }
    // The person may be on the way elsewhere, where the lines are still being read.
    noticeMoves();
    if (!isResting && !textView.isMarked && textView.list.pixelsBelow >= 1) showEnd();
  }

  /** Takes up what was appended, and what of it passes the filter. Null when that fails, or the file has closed. */
  async function growthOf(file: TextFile, options?: ExtendOptions): Promise<ExtendReply | null> {
    const growth = await koviReader.bigfile.extend(file.path, options).catch(mayFail);
    if (!growth || growth.error !== undefined || file.closed.aborted) return null;
    // It may have been taken up for another reader, for whom alone the file has just grown.
    if (!growth.truncated && growth.bytes !== filteredBytes) {
      filteredBytes = growth.bytes;
      await textView.filterAgain().catch(mayFail);
    }
    return file.closed.aborted ? null : growth;
  }

  elements['change-mode-seg'].addEventListener('click', ({ target }) => {
    const mode = target instanceof HTMLElement ? target.dataset.changeMode : undefined;
    if (mode !== undefined) setChangeMode(mode);
  });
  page.onChange(['file'], () => {
    const next = state.file?.path ?? null;
    if (next === null || !isSameFilePath(next, path)) setChangeMode('prompt');
    else if (followTimer !== undefined) void followAgain();
    path = next;
    filteredBytes = undefined;
  });
  // The end of the file is in neither view.
  page.onChange(['over', 'viewMode'], () => {
    const isElsewhere = state.over !== null || state.viewMode !== 'plain';
    if (changeMode === 'tail' && isElsewhere && followTimer !== undefined) setChangeMode('prompt');
  });
  // Text that is laid out anew moves for a moment, and is back by then.
  page.positions.onMoved(() => queueMicrotask(noticeMoves));
  syncChangeModeSeg();

  return {
    get changeMode() {
      return changeMode;
    },
    setChangeMode,
    async takeUpGrowth() {
      const { file } = state;
      // A rendered document is made of the whole text.
      if (file?.kind !== 'text' || state.over || textView.viewMode === 'markdown') return false;
      // New rows of a table have a place in its order, which only all of them together give.
      const { filterActive, rows } = textView;
      if (filterActive && rows?.query === null) return false;
      const growth = await growthOf(file, { keepsRows: true });
      return growth?.truncated === false;
    },
  };
}
