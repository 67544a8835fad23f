/** What a page may do with windows: control its own, open another, learn what it shows first. */
import { messageOf } from '../../core/project/json.ts';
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
}

export function registerWindowChannels(ctx: WindowsContext, createWindow: CreateWindow): void {
  const { handle } = ctx.handlers;
  const { windowProjectRoot } = ctx.workspaces;

  handle('window:open', (page, intent) => {
    try {
      return { ok: true, id: createWindow(intent ?? INTENT_EMPTY, ctx.desktop.windowOf(page)).id };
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
    return intent;
  });
}
