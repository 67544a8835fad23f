/**
 * The panel beside the text, with its tabs. It takes its room from the text and never lies over it. Each tab's content
 * belongs to the feature that fills its body and follows `side` in the page's state; this module opens, closes and
 * switches, and remembers for each file how its reader left the panel.
 */

import { type PanelTabId, panelTabAvailable, panelTabsFor } from '../../core/view/side-tabs.ts';
import { elementById } from '../dom/element.ts';
import { joinTabStops, setTabStop } from '../dom/tab-stop.ts';
import type { FilePage } from '../shell/file-page.ts';
import { focusReading } from '../shell/keys/focus.ts';
import type { OpenFile } from '../shell/open-file.ts';
import { optKey } from '../shell/options/stored-options.ts';
import { readRecord, writeEntry } from '../shell/page-storage.ts';

const SIDE_OPEN_KEY = 'kovi-reader:side-open';

export interface SidePanelOptions {
  /** The current one, when absent. One that the file lacks gives way to the first that it has. */
  readonly tab?: PanelTabId;
  /** Moves the keyboard into the tab, where it has a field. */
  readonly focus?: boolean;
  /** False for what isn't the person's own choice. */
  readonly remember?: boolean;
}

export interface SidePanel {
  setSidePanel(open: boolean, options?: SidePanelOptions): void;
}

export function wireSidePanel(page: FilePage): SidePanel {
  const { state, storage, elements } = page;
  const panel = elementById('side-panel');
  const tabList = elementById('side-tabs');
  const heads = [...panel.querySelectorAll<HTMLElement>('.side-tab')];
  const bodies = [...panel.querySelectorAll<HTMLElement>('.side-body')];
  /** A tab that has nothing to show yet. */
  let waiting: { readonly file: OpenFile; readonly tab: string } | null = null;

  const context = () => ({ domain: state.file?.domain, hasOutline: state.contents.length > 0 });
  /** While the text is edited, a tab can only change how it looks: what would lead to a line leads to the page beneath. */
  const isOffered = (id: string): id is PanelTabId =>
    panelTabAvailable(context(), id) && (state.over?.kind !== 'edit' || id === 'style');

  function setSidePanel(open: boolean, options: SidePanelOptions = {}): void {
    const { file } = state;
    if (open && file?.makeRoom) {
      void file.makeRoom().then(() => {
        if (file === state.file && !file.makeRoom) setSidePanel(open, options);
      });
      return;
    }
    const { tab = state.side.tab, focus = true, remember = true } = options;
    const shown = isOffered(tab) ? tab : panelTabsFor(context()).find(({ id }) => isOffered(id))!.id;
    waiting = null;
    if (!open && panel.contains(document.activeElement)) focusReading(elements.stage);
    page.change({ side: { open, tab: shown } });
    if (remember && file && file.path !== null) {
      writeEntry(storage, SIDE_OPEN_KEY, optKey({ path: file.path }), open ? shown : undefined);
    }
    if (open && focus && shown === 'search') {
      panel.querySelector<HTMLInputElement>('[data-side-tab="search"] input')?.select();
    }
  }

  /** Keys ask for a tab whether the file has it or not. */
  function openTab(tab: PanelTabId): void {
    const wanted = panelTabsFor(context()).find(({ id }) => id === tab);
    setSidePanel(true, { tab });
    if (!wanted?.available && wanted?.reason) page.showStatus(wanted.reason);
  }

  function restore(file: OpenFile, tab: string): void {
    if (isOffered(tab)) setSidePanel(true, { tab, focus: false, remember: false });
    else waiting = { file, tab };
  }

  function rememberedTab({ path }: OpenFile): string | null {
    const tab = path === null ? null : readRecord(storage, SIDE_OPEN_KEY)[optKey({ path })];
    return typeof tab === 'string' ? tab : null;
  }

  function draw(): void {
    const { open, tab } = state.side;
    panel.hidden = !open;
    document.body.classList.toggle('side-open', open);
    for (const head of heads) {
      const id = head.dataset.sideTab!;
      head.hidden = !isOffered(id);
      head.classList.toggle('on', id === tab);
      head.ariaSelected = String(id === tab);
    }
    setTabStop(
      tabList,
      heads.find(({ dataset }) => dataset.sideTab === tab),
    );
    for (const body of bodies) body.hidden = body.dataset.sideTab !== tab;
  }

  page.onChange(['side', 'file', 'contents', 'over'], draw);
  page.onChange(['file'], () => {
    const { file, side } = state;
    waiting = null;
    // The welcome page stands alone, and so does a rendered document.
    if (!file || file.makeRoom) {
      page.change({ side: { ...side, open: false } });
      return;
    }
    // What is remembered may be another window's panel: this one keeps its own when it reads the file again.
    const own = side.open ? side.tab : null;
    const tab = state.isReadAgain ? own : rememberedTab(file);
    if (!isOffered(side.tab)) page.change({ side: { ...side, tab: 'style' } });
    if (tab !== null) restore(file, tab);
  });
  page.onChange(['contents'], () => {
    if (waiting && waiting.file === state.file) restore(waiting.file, waiting.tab);
  });

  joinTabStops(tabList);
  for (const head of heads) {
    head.addEventListener('click', () => setSidePanel(true, { tab: head.dataset.sideTab as PanelTabId }));
  }
  elementById('side-close').addEventListener('click', () => page.commands.run('view.close-side'));
  page.commands.add({
    'view.close-side': () => setSidePanel(false),
    'read.toc': () => openTab('toc'),
    'read.find': () => {
      if (state.file?.find) state.file.find();
      else openTab('search');
    },
    'view.file-style': () => setSidePanel(true, { tab: 'style' }),
  });
  draw();
  return { setSidePanel };
}
