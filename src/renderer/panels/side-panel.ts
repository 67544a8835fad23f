/**
 * The panel beside the text, with its tabs. Each tab's content belongs to the feature that fills its body and follows
 * `side` in the page's state; this module opens, closes and switches.
 */

import { type PanelTabId, panelTabsFor } from '../../core/view/side-tabs.ts';
import { elementById } from '../dom/element.ts';
import type { FilePage } from '../shell/file-page.ts';

export interface SidePanelOptions {
  readonly tab?: PanelTabId;
  /** Moves the keyboard into the tab, where it has a field. */
  readonly focus?: boolean;
}

export interface SidePanel {
  setSidePanel(open: boolean, options?: SidePanelOptions): void;
}

export function wireSidePanel(page: FilePage): SidePanel {
  const { state } = page;
  const panel = elementById('side-panel');
  const heads = [...panel.querySelectorAll<HTMLElement>('.side-tab')];
  const bodies = [...panel.querySelectorAll<HTMLElement>('.side-body')];

  const isOffered = (id: PanelTabId) =>
    panelTabsFor({ domain: state.file?.domain ?? 'text', hasOutline: state.contents.length > 0 }).some(
      (tab) => tab.id === id && tab.available,
    );

  function setSidePanel(open: boolean, { tab = state.side.tab, focus = true }: SidePanelOptions = {}): void {
    page.change({ side: { open, tab: isOffered(tab) ? tab : 'style' } });
    if (open && focus && state.side.tab === 'search') {
      panel.querySelector<HTMLInputElement>('[data-side-tab="search"] input')?.select();
    }
  }

  function draw(): void {
    const { open, tab } = state.side;
    panel.hidden = !open;
    document.body.classList.toggle('side-open', open);
    for (const head of heads) {
      const id = head.dataset.sideTab as PanelTabId;
      head.hidden = !isOffered(id);
      head.classList.toggle('on', id === tab);
      head.ariaSelected = String(id === tab);
    }
    for (const body of bodies) body.hidden = body.dataset.sideTab !== tab;
  }

  page.onChange(['side', 'file', 'contents'], draw);
  for (const head of heads) {
    head.addEventListener('click', () => setSidePanel(true, { tab: head.dataset.sideTab as PanelTabId }));
  }
  elementById('side-close').addEventListener('click', () => setSidePanel(false));
  page.commands.add({
    'read.toc': () => setSidePanel(true, { tab: 'toc' }),
    'read.find': () => setSidePanel(true, { tab: 'search' }),
    'view.file-style': () => setSidePanel(true, { tab: 'style' }),
  });
  return { setSidePanel };
}
