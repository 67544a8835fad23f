/** What a page may do with windows: control its own, open another, learn what it shows first. */

import { portionOf } from '../../bridge/extract-rows.ts';
import type { WindowIntent } from '../../bridge/families/app.ts';
import type { ExtractRow } from '../../bridge/families/lines.ts';
import { messageOf } from '../../core/app/faults.ts';
import type { AppWindow, WindowState } from '../../platform/types.ts';
import { type CreateWindow, INTENT_EMPTY, type WindowsContext } from './windows.ts';

export function registerWindowControls({ handlers: { handle }, desktop }: WindowsContext): void {
  /** What each full-screen window was before. */
  const former = new WeakMap<AppWindow, WindowState>();

  handle('toggle-fullscreen', async (page) => {
    const window = desktop.windowOf(page);
    if (!window) return false;
    if (window.state === 'fullscreen') {
      return (await window.setState(former.get(window) ?? 'normal')) === 'fullscreen';
    }
    former.set(window, window.state);
    return (await window.setState('fullscreen')) === 'fullscreen';
  });
  handle('app:quit', () => desktop.quit());
  handle('window:minimize', async (page) => {
    await desktop.windowOf(page)?.setState('minimized');
  });
  handle('window:toggle-maximize', async (page) => {
    const window = desktop.windowOf(page);
    if (!window) return false;
    return (await window.setState(window.state === 'maximized' ? 'normal' : 'maximized')) === 'maximized';
  });
  // Not awaited: the page is asked first, and it may take its time.
  handle('window:close', (page) => void desktop.windowOf(page)?.close());
  handle('window:is-maximized', (page) => desktop.windowOf(page)?.state === 'maximized');
  handle('window:zoom', async (page) => (await desktop.windowOf(page)?.zoom()) ?? 1);
}

export function registerWindowChannels(ctx: WindowsContext, createWindow: CreateWindow): void {
  const { handle } = ctx.handlers;
  const { windowProjectRoot } = ctx.workspaces;
  /** By window, of the extract that it opens next. */
  const rowsToOpen = new WeakMap<AppWindow, ExtractRow[]>();

  function withSentRows(intent: WindowIntent, parent: AppWindow | undefined): WindowIntent {
    const rows = parent && rowsToOpen.get(parent);
    if (intent.kind !== 'extract' || !rows) return intent;
    rowsToOpen.delete(parent);
    return { ...intent, rows };
  }

  handle('window:add-rows', (page, rows) => {
    const window = ctx.desktop.windowOf(page);
    if (window) rowsToOpen.set(window, (rowsToOpen.get(window) ?? []).concat(rows));
    return { ok: true };
  });

  handle('window:open', (page, intent) => {
    const parent = ctx.desktop.windowOf(page);
    try {
      return { ok: true, id: createWindow(withSentRows(intent ?? INTENT_EMPTY, parent), parent).id };
    } catch (error) {
      return { error: messageOf(error) };
    }
  });

  handle('window:take-intent', (page) => {
    const window = ctx.desktop.windowOf(page);
    const intent = window ? ctx.intents.take(window.id) : null;
    // A page loaded anew after a crash is another page, without a workspace yet.
    if (intent?.kind === 'restore' && intent.root && !windowProjectRoot.has(page)) {
      windowProjectRoot.set(page, intent.root);
    }
    return intent?.kind === 'extract' ? { ...intent, rows: [] } : intent;
  });

  handle('window:take-rows', (page, from) => {
    const window = ctx.desktop.windowOf(page);
    const intent = window && ctx.intents.of(window.id);
    return intent?.kind === 'extract' ? portionOf(intent.rows, from) : [];
  });
}
