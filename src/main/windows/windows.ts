/**
 * Makes every window of the application from an intent: what it shows first. A file or a comparison that a window
 * already shows gets no second one; that window comes to the front.
 */

import type { WindowIntent } from '../../bridge/families/app.ts';
import { mayFail } from '../../core/app/faults.ts';
import { ORIGIN } from '../../platform/origin.ts';
import { openAddressInSystem } from '../../platform/system/open.ts';
import type { AppWindow, WindowState } from '../../platform/types.ts';
import type { AppContext } from '../context.ts';
import { bringWindowToFront } from './front.ts';
import { windowShowingDiff, windowShowingFile } from './showing.ts';
import { answerStart } from './start-answers.ts';

export type WindowsContext = Pick<
  AppContext,
  | 'desktop'
  | 'handlers'
  | 'workspaces'
  | 'windowActiveFile'
  | 'lastFocused'
  | 'intents'
  | 'files'
  | 'comparisons'
>;

/** Near its parent, when there is one. */
export type CreateWindow = (intent?: WindowIntent, parent?: AppWindow | null) => AppWindow;

export const INTENT_EMPTY: WindowIntent = { kind: 'empty' };

/** In pixels: a new window never exactly covers the one it came from. */
const OFFSET = 48;

export function createWindowFactory(ctx: WindowsContext): CreateWindow {
  const { desktop, intents } = ctx;
  const wasLast = (window: AppWindow) => window.page === ctx.lastFocused.page;
  const showing = {
    intents,
    files: ctx.files,
    comparisons: ctx.comparisons,
    workspaces: ctx.workspaces,
    windowActiveFile: ctx.windowActiveFile,
    windows: () => desktop.windows().toSorted((a, b) => Number(wasLast(b)) - Number(wasLast(a))),
  };

  function windowShowing(intent: WindowIntent): AppWindow | null {
    if (intent.kind === 'file') return windowShowingFile(showing, intent.path);
    if (intent.kind === 'diff') return windowShowingDiff(showing, intent.pathA, intent.pathB);
    return null;
  }

  desktop.onNewWindowRequest(({ url }) => {
    // An address of the page's own origin means nothing to any other program.
    if (!url.startsWith(ORIGIN)) openAddressInSystem(url).catch(mayFail);
  });

  return (intent = INTENT_EMPTY, parent = null) => {
    const shown = windowShowing(intent);
    if (shown) {
      void bringWindowToFront(shown, desktop.windows);
      return shown;
    }
    const near = parent && !parent.closed ? { window: parent, dx: OFFSET, dy: OFFSET } : undefined;
    const window = desktop.openWindow({ near });
    intents.set(window.id, intent);
    // The page's first questions about its workspace come before it has opened anything.
    if (intent.kind === 'restore' && intent.root) {
      ctx.workspaces.windowProjectRoot.set(window.page, intent.root);
    }
    window.onFocus(() => {
      ctx.lastFocused.page = window.page;
    });
    window.onStateChange((state) => {
      if (state !== 'minimized') {
        ctx.handlers.push(window.page, 'window:maximize', { maximized: fillsScreen(state) });
      }
    });
    window.onClosed(() => intents.forget(window.id));
    // What fails here, the page asks again.
    answerStart(ctx.handlers, window, intent).catch(mayFail);
    return window;
  };
}

const fillsScreen = (state: WindowState) => state === 'maximized' || state === 'fullscreen';
