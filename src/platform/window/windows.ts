/**
 * The windows of the application and their way onto the screen. The browser's first launch shows an empty window that
 * the first of ours moves into. It is asked for each further one; they turn up in any order, and the id in the address
 * tells which is which. Whatever else the browser opens is closed.
 */

import { setTimeout as sleep } from 'node:timers/promises';
import type { PageId } from '../../bridge/transport.ts';
import { mayFail, messageOf } from '../../core/app/faults.ts';
import type { Connection } from '../browser/connection.ts';
import type { TargetId } from '../browser/protocol.ts';
import { ORIGIN } from '../origin.ts';
import type { DesktopOptions, WindowId, WindowOptions } from '../types.ts';
import type { Frame } from './frame.ts';
import { ShellWindow, type Target, type WindowHost } from './window.ts';

export interface Windows {
  open(options?: WindowOptions): ShellWindow;
  /** The open ones, in the order they were made. */
  all(): readonly ShellWindow[];
  ofPage(page: PageId): ShellWindow | undefined;
  ofTarget(target: TargetId): ShellWindow | undefined;
  /** The window whose document has this address. */
  ofAddress(url: URL): ShellWindow | undefined;
}

export interface WindowsOptions extends Pick<DesktopOptions, 'display' | 'windowSize'> {
  readonly connection: Connection;
  /** Asks the browser for a further window, at this address. */
  openWindow(address: string): Promise<void>;
  /** The address of what the browser's first window shows until ours is asked for. */
  readonly emptyPage: string;
  /** Whether what lives in this context of the browser has no window. */
  isHidden(context: string | undefined): boolean;
  readonly host: Pick<WindowHost, 'answer' | 'onPageDestroyed' | 'onNewWindowRequest'>;
  onLastClosed(): void;
  /** The browser was asked for a window, not by us. */
  onStrayWindow(): void;
}

/** Names the window in the address of its document. */
const WINDOW_PARAMETER = 'w';
/** A browser that takes the order shows the window long before. */
const LONGEST_OPENING_MS = 20_000;
/** Without a display, further windows have the browser's tabs and address bar. */
const HEADLESS_BARS_HEIGHT = 87;

export function createWindows(options: WindowsOptions): Windows {
  const { connection, windowSize } = options;
  const { browser } = connection;
  const headless = options.display === 'headless';
  // There the desktop fits a window into its screen, with a frame that only it knows. What we set would undo that.
  const isFitted = process.platform === 'linux' && !headless;
  const windows = new Map<WindowId, ShellWindow>();
  /** Who waits for a window at which address. */
  const awaited = new Map<string, (target: Target) => void>();
  let lastWindowId = 0;
  let lastPageId = 0;

  let firstArrives: ((target: Target) => void) | null = null;
  let unclaimed: Promise<Target> | null = new Promise((resolve) => {
    firstArrives = resolve;
  });

  browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    if (options.isHidden(targetInfo.browserContextId)) return;
    const target: Target = { id: targetInfo.targetId, session: connection.page(sessionId) };
    // An engine without windows tells the address later. It opens what it is asked for, one after the other.
    const address = targetInfo.url || awaited.keys().next().value || '';
    const arrive = firstArrives ?? awaited.get(address);
    firstArrives = null;
    awaited.delete(address);
    if (arrive && unclaimed) target.session.call('Page.navigate', { url: options.emptyPage }).catch(mayFail);
    if (arrive) return arrive(target);
    options.onStrayWindow();
    void close(target).catch(mayFail);
  });

  /** Closed while it is paused, a page would block the one that opened it for ever. */
  async function close({ id, session }: Target): Promise<void> {
    await session.call('Runtime.runIfWaitingForDebugger');
    await browser.call('Target.closeTarget', { targetId: id });
  }

  /** The document loads while the window is being attached: only its scripts have to wait for that. */
  async function show(window: ShellWindow, near: WindowOptions['near']): Promise<void> {
    const url = addressOf(window.id);
    if (unclaimed) {
      const first = unclaimed;
      unclaimed = null;
      const target = await first;
      const attached = window.attach(target, placeOf(windowSize));
      target.session.call('Page.navigate', { url }).catch(toldElsewhere);
      return attached;
    }
    const size = headless ? { ...windowSize, height: windowSize.height + HEADLESS_BARS_HEIGHT } : windowSize;
    const place = placeOf(size, near);
    const target = await openTarget(url);
    const attached = window.attach(target, place);
    target.session.call('Runtime.runIfWaitingForDebugger').catch(toldElsewhere);
    return attached;
  }

  /** What gives a window its first place. The window that it is to be near may still wait for its own. */
  function placeOf(
    size: DesktopOptions['windowSize'],
    near?: WindowOptions['near'],
  ): (frame: Frame) => Promise<void> {
    const asked = near?.window.bounds();
    return async (frame) => {
      const parent = await asked;
      if (!isFitted) {
        const corner = near && parent && { left: parent.left + near.dx, top: parent.top + near.dy };
        return frame.open({ ...corner, ...size });
      }
      const fillsScreen = near?.window.state === 'maximized' || near?.window.state === 'fullscreen';
      return frame.settle(near && parent && !fillsScreen ? { ...near, parent } : null);
    };
  }

  async function openTarget(url: string): Promise<Target> {
    const arrival = new Promise<Target>((resolve) => {
      awaited.set(url, resolve);
    });
    const asked = headless
      ? browser.call('Target.createTarget', { url, newWindow: true })
      : options.openWindow(url);
    const tooLate = sleep(LONGEST_OPENING_MS, null, { ref: false });
    const target = await Promise.race([asked.then(() => arrival), tooLate]);
    if (!target) throw new Error('The browser opened no window');
    return target;
  }

  return {
    open({ near } = {}) {
      const id = ++lastWindowId as WindowId;
      const window = new ShellWindow(id, {
        ...options.host,
        browser,
        address: addressOf(id),
        newPageId: () => ++lastPageId as PageId,
        onClosed() {
          windows.delete(id);
          if (windows.size === 0) options.onLastClosed();
        },
      });
      windows.set(id, window);
      show(window, near).catch((failure: Error) => {
        if (!window.closed) console.error(`[window] ${messageOf(failure)}`);
        window.end();
      });
      return window;
    },
    all: () => [...windows.values()].filter(({ closed }) => !closed),
    ofPage: (page) => [...windows.values()].find((window) => window.page === page),
    ofAddress: ({ searchParams }) => windows.get(Number(searchParams.get(WINDOW_PARAMETER)) as WindowId),
    ofTarget: (target) => [...windows.values()].find((window) => window.targetId === target),
  };
}

/** A window that is gone, and a page that has crashed, tell so themselves. */
const toldElsewhere = () => {};

const addressOf = (id: WindowId) => `${ORIGIN}/?${WINDOW_PARAMETER}=${id}`;
