/**
 * One comparison on the screen, from the first request to the last: what the main process tells of it, what the toolbar asks
 * for, its keys. It is made for an ordered pair of files and removed as a whole, so nothing of it reaches the next one.
 */

import type { DiffChange, DiffPair, DiffProgress, DiffSummary } from '../../bridge/families/diff.ts';
import { mayFail, messageOf } from '../../core/app/faults.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import { element } from '../dom/element.ts';
import type { Encodings } from '../encoding/encoding-badge.ts';
import { lastPartOf, shortenableName } from '../shell/file-name.ts';
import type { FilePage } from '../shell/file-page.ts';
import { leftOutOf } from '../shell/left-out.ts';
import type { Over } from '../shell/open-file.ts';
import { wireCopy } from './copy-lines.ts';
import { diffKeys } from './diff-keys.ts';
import { createFindBar, type FindBar } from './find-bar.ts';
import { differingFolders } from './folder-names.ts';
import { createLoading } from './loading.ts';
import { createOverview } from './overview.ts';
import { DiffView } from './rows-view.ts';
import { diffStatusText } from './summary.ts';
import { createToolbar } from './toolbar.ts';

/**
 * What the window keeps of an open comparison. The methods of Over answer the page; the members
 * below are for whoever drives this comparison directly.
 */
export interface Screen extends Over {
  readonly pair: DiffPair;
  readonly view: DiffView;
  readonly findBar: FindBar;
  /** The summary of the last result; null before the first. */
  readonly summary: DiffSummary | null;
  /**
   * Settles with the reply to the request, not with the new result, which comes as a diff:done
   * event.
   */
  reconfigure(change: DiffChange): Promise<unknown>;
  setOnlyDifferences(on: boolean): void;
  setSplit(on: boolean): void;
}

export interface ScreenContext {
  readonly page: FilePage & { readonly encodings: Encodings };
  /** In px. */
  readonly fontSize: number;
  /** In the band at the top of the window. */
  showStatus(text: string): void;
  /** Back to what the window showed before. */
  exit(): void;
  /** The same, and without anything to go back to the window closes. */
  leave(): void;
  /**
   * Opens a comparison of its own. Swapping uses it with the paths exchanged, since the order of
   * the two is part of what a screen is made for.
   */
  enter(pathA: string, pathB: string): void;
}

/** They would change the file below, which nobody sees. */
const OF_THE_FILE_BELOW: readonly string[] = [
  'file.edit',
  'file.encoding',
  'read.narrate',
  'read.toc',
  'read.toggle-fog',
  'view.file-style',
];

/**
 * Builds the parts, ties them together, starts the first comparison and returns without waiting
 * for it. Requests to the main process only tell whether they were taken up; results, progress and
 * failures while comparing come as events, and those handlers fill the toolbar and the view.
 */
export function openScreen(ctx: ScreenContext, pair: DiffPair): Screen {
  const { page, showStatus } = ctx;
  const { koviReader } = page;
  const { diff: api } = koviReader;
  const { pathA, pathB } = pair;
  // Aborted once, in close(). Replies that arrive later check the signal before they touch the
  // page, and the copy and resize listeners are bound to it.
  const closing = new AbortController();
  const closed = closing.signal;
  let summary: DiffSummary | null = null;

  const host = element('div', { id: 'diff-view', role: 'region', ariaLabel: '差异对比', tabIndex: 0 });
  const bar = element('div', { id: 'diff-hbar' }, element('div', { id: 'diff-hbar-fill' }));
  const head = element('div', { id: 'diff-head', ariaHidden: 'true' });
  const overview = createOverview();
  const section = element('section', { id: 'diff-screen' });
  const view = new DiffView({
    ...{ api, pair, section, head, host, bar, overview, closed },
    // The toolbar and the find bar are declared further down, so the view must not call back
    // before both exist: reading them earlier would throw.
    onPaint: () => toolbar.showPosition(view.changes.position),
    onFind: (state) => findBar.render(state),
    tellListener: page.tellListener,
  });
  const findBar = createFindBar(view);
  // Says whether the main process took the cancel. The comparison itself is left only when
  // diff:error arrives with its cancelled flag.
  const loading = createLoading(host, async () => (await api.cancel(pathA, pathB)).ok === true);
  const toolbar = createToolbar(pair, {
    swap: () => ctx.enter(pathB, pathA),
    reload: refresh,
    compareAgain: (change, doing) => void compareAgain(change, doing),
    openEncoding: (side, anchor) =>
      void page.encodings.openEncPopover({
        path: side === 'a' ? pathA : pathB,
        info: (side === 'a' ? summary?.encodingA : summary?.encodingB) ?? null,
        anchor,
        title: side === 'a' ? '旧文件' : '新文件',
      }),
    seekChange,
    setOnlyDifferences,
    setSplit,
    leave: ctx.leave,
  });
  wireCopy(
    {
      host,
      isSplit: () => view.layout === 'split',
      rowOf: (line) => view.rowOf(line),
      async readLine(aligned, side) {
        // Fetches just the one row. Where the row is missing or has no text on that side, the
        // answer is empty text that isn't cut.
        const [row] = (await api.readRows(pathA, pathB, aligned, 1)).rows;
        const [text, cut] = side === 'a' ? [row?.aText, row?.aCut] : [row?.bText, row?.bCut];
        return { text: text ?? '', cut: cut === true };
      },
      say: toolbar.say,
    },
    closed,
  );
  section.append(
    toolbar.bar,
    findBar.bar,
    headOfPanes(pair),
    head,
    element('div', { className: 'diff-rows' }, host, overview.element),
    bar,
    loading.sheet,
  );

  // Comparing

  function begin(status: string, words = status): void {
    showStatus(status);
    loading.begin(words);
  }

  // A rejected call is turned into the same shape as a reply with an error, so both end here.
  // Success needs nothing more, as diff:done brings the result. The message follows exit(), so
  // that it is the last to be written.
  async function open(failure: string): Promise<void> {
    const reply = await api.open(pathA, pathB).catch((error) => ({ error: messageOf(error) }));
    if (closed.aborted || reply.error === undefined) return;
    ctx.exit();
    showStatus(`${failure}：${reply.error}`);
  }

  /** By way of the page, which takes back what it has said of changes. */
  function refresh(): void {
    page.commands.run('file.refresh');
  }

  /** Reads both files again. What was chosen stays, since the comparison does. */
  async function reload(): Promise<void> {
    begin('正在重新对比…', '正在重新读取两侧文件…');
    // The old position counted changes of a result that is being replaced.
    toolbar.showPosition(null);
    await open('重新对比失败');
  }

  // Unlike a failed open(), a failure here keeps the screen and its last rows. When the reply says
  // that nothing changed, no result will follow, so the sheet has to be taken down here or it
  // would stay.
  async function compareAgain(change: DiffChange, doing: string): Promise<void> {
    begin(doing);
    const reply = await api.reconfigure(pathA, pathB, change).catch((error) => ({ error: messageOf(error) }));
    if (closed.aborted) return;
    if (reply.error !== undefined) showStatus(`重算失败：${reply.error}`);
    // Otherwise the result ends it.
    if (reply.error !== undefined || !reply.changed) loading.end();
  }

  // Order counts: for the pair (x, y) an event of (y, x) belongs to another comparison, such as
  // the one before a swap.
  const isOurs = (event: DiffPair) => event.pathA === pathA && event.pathB === pathB;
  const listening = [
    koviReader.on('diff:progress', (event) => {
      if (!isOurs(event)) return;
      const { words, status } = progressWords(event);
      loading.update(words);
      showStatus(status);
    }),
    koviReader.on('diff:done', (event) => {
      if (!isOurs(event)) return;
      loading.end();
      // A summary that isn't ready ends the sheet but leaves the last summary and its rows in
      // place.
      if (!event.summary.ready) return;
      summary = event.summary;
      toolbar.showResult(summary, leftOutOf(page.state, pathA, pathB));
      view.show(summary);
      // After view.show(), so that the toolbar is told the settings the view has with this result.
      showView();
      showStatus(diffStatusText(summary));
    }),
    koviReader.on('diff:error', (event) => {
      if (!isOurs(event)) return;
      loading.end();
      // A cancel leaves the comparison even if an earlier result is showing; a failure goes back
      // only when there is none.
      if (event.cancelled) ctx.leave();
      // The rows of the last result are still worth reading.
      else if (!summary) ctx.exit();
      showStatus(event.cancelled ? '已取消对比' : `对比失败：${event.message}`);
    }),
    koviReader.on('diff:search-batch', (event) => isOurs(event) && view.find.takeBatch(event)),
    koviReader.on('diff:search-done', (event) => isOurs(event) && view.find.takeEnd(event)),
    koviReader.on('encoding:changed', ({ path }) => {
      // Only puts up the sheet. Nothing is requested from here, and diff:done or diff:error takes
      // it down again.
      if ([pathA, pathB].some((side) => isSameFilePath(path, side))) begin('编码已切换，正在重新对比…');
    }),
  ];

  // Showing

  function showView(): void {
    // The view owns both settings. The toolbar is told after each change and keeps to what the
    // view answers.
    const { isOnlyDifferences, layout } = view;
    toolbar.showView({ isOnlyDifferences, isSplit: layout === 'split' });
  }

  function seekChange(dir: 1 | -1): void {
    // If the view doesn't move, its position tells why: it is null while the changes are still
    // being read.
    if (!view.seekChange(dir)) toolbar.say(view.changes.position ? '两侧内容相同' : '正在读取改动…');
  }

  function setOnlyDifferences(on: boolean, context?: number): void {
    view.setOnlyDifferences(on, context);
    showView();
  }

  function setSplit(on: boolean): void {
    // The class comes first, so that the view lays out its rows under the styles of the new
    // layout.
    document.body.classList.toggle('diff-split', on);
    view.setLayout(on ? 'split' : 'unified');
    showView();
  }

  let resting: ReturnType<typeof setTimeout> | undefined;
  addEventListener(
    'resize',
    () => {
      clearTimeout(resting);
      // Each resize starts the 80 ms anew, so dragging the window's edge leads to one relayout at
      // the end. The signal removes the listener but not a timer that already runs, hence the
      // check inside.
      resting = setTimeout(() => closed.aborted || view.relayout(), 80);
    },
    { signal: closed },
  );

  view.setFontSize(ctx.fontSize);
  page.elements.stage.append(section);
  document.body.classList.add('diff-domain');
  begin('正在对比…', '正在准备对比…');
  // Asked for last, with the listeners in place, so that no early event is missed. As open() waits
  // for its reply first, a failure can't call ctx.exit() before the caller has its Screen.
  void open('对比失败');

  return {
    title: `${lastPartOf(pathA)} ↔ ${lastPartOf(pathB)}`,
    keys: diffKeys({
      view,
      findBar,
      seekChange,
      reload: refresh,
      exit: ctx.exit,
      edit: () => page.commands.run('file.edit'),
    }),
    // False means that the page must not run the action itself: either it is refused with a hint,
    // or, as with finding, it has been done here in the comparison's own way.
    allows(action) {
      if (action === 'read.find') findBar.open();
      else if (OF_THE_FILE_BELOW.includes(action)) showStatus('请先退出对比（Esc）再执行该操作');
      else return true;
      return false;
    },
    paths: [pathA, pathB],
    fileChanged: (path) => `${lastPartOf(path)} 已不同于这次对比的内容`,
    refresh: reload,
    // While a comparison runs, this stops it instead of leaving at once; the event of the
    // cancelled comparison then leads to ctx.leave().
    leave: () => (loading.isActive ? loading.stop() : ctx.leave()),
    close() {
      // First of all, so that replies on their way and a waiting resize timer leave the page alone
      // from here on.
      closing.abort();
      for (const end of listening) end();
      // Not at once: the comparison that takes its place is asked for first, and holds the files as they are read here.
      queueMicrotask(() => void api.close(pathA, pathB).catch(mayFail));
      document.body.classList.remove('diff-domain', 'diff-split');
      section.remove();
    },
    pair,
    view,
    findBar,
    // A getter, because a plain property would keep the null of the moment when the screen was
    // returned.
    get summary() {
      return summary;
    },
    // Without the sheet and the failure message that compareAgain() adds: the caller gets the bare
    // reply or the rejection.
    reconfigure: (change) => api.reconfigure(pathA, pathB, change),
    setOnlyDifferences,
    setSplit,
  };
}

/** Over the two panes. */
function headOfPanes({ pathA, pathB }: DiffPair): HTMLElement {
  // Without folders to tell apart, the default leaves the folder's box empty; the full path is in
  // the tooltip either way.
  const folders = differingFolders(pathA, pathB);
  const name = (id: string, tag: string, path: string, folder = '') =>
    element(
      'span',
      {},
      element('b', {}, tag),
      element('span', { id, title: path }, shortenableName(lastPartOf(path))),
      element('span', { className: 'diff-folder' }, folder),
    );
  return element(
    'div',
    { id: 'diff-split-head', className: 'ui' },
    name('diff-head-name-a', '旧', pathA, folders?.[0]),
    name('diff-head-name-b', '新', pathB, folders?.[1]),
  );
}

/** `words` stand before the person; `status` in the band of the window. */
function progressWords({ phase, ratio }: DiffProgress): { readonly words: string; readonly status: string } {
  // The ratio runs from 0 to 1: 0.426 becomes 43%.
  const percent = `${Math.round(ratio * 100)}%`;
  if (phase === 'trim') {
    return { words: `正在查找两侧相同的首尾… ${percent}`, status: `正在查找相同首尾… ${percent}` };
  }
  if (phase === 'align') return { words: '正在对齐差异区间…', status: '正在对齐…' };
  if (phase === 'blocks') return { words: `正在按块对比… ${percent}`, status: `正在按块对比… ${percent}` };
  // Any phase not named above counts as reading.
  return { words: `正在读取两侧内容… ${percent}`, status: `正在对比… ${percent}` };
}
