/**
 * One window through its life:
 *
 *   opening ── attach ──▶ open ── crash ──▶ crashed
 *                          ▲                   │
 *                          └──── new load ─────┘  a new page, with an id of its own
 *
 * and from each of them to closed. Calls on an opening window wait until it is open.
 */
import type { MessagePort } from 'node:worker_threads';
import type { Backlog, PageId } from '../../bridge/transport.ts';
import { type AnswersAhead, requestText, type ToPage } from '../../bridge/wire/messages.ts';
import type { PageSession, Session } from '../browser/connection.ts';
import type { TargetId } from '../browser/protocol.ts';
import { deferred } from '../deferred.ts';
import { createNotice, type Notice } from '../notice.ts';
import { createPage, type Page, type WindowMessage } from '../page/page.ts';
import type { AppWindow, Bounds, NewWindowRequest, WindowId, WindowState } from '../types.ts';
import { type Frame, findFrame } from './frame.ts';

/** The browser's page in which a window of ours lives. */
export interface Target {
  readonly id: TargetId;
  readonly session: PageSession;
}

/** What a window needs from the shell around it. */
export interface WindowHost {
  readonly browser: Session;
  newPageId(): PageId;
  answer(page: PageId, channel: string, args: readonly unknown[]): unknown;
  onPageDestroyed(page: PageId): void;
  onNewWindowRequest(request: NewWindowRequest): void;
  onClosed(): void;
}

export interface ShellWindow extends AppWindow {
  readonly targetId: TargetId | undefined;
  /** Settles when the window is attached, or closed before. */
  readonly attached: Promise<unknown>;
  /** What goes with the document that the window loads now: answers with its first one, nothing later. */
  takeAnswersAhead(): AnswersAhead;
  /** Connects the window to its target; the page's scripts may run when that is done. */
  attach(target: Target, place: Partial<Bounds>): Promise<void>;
  send(message: ToPage): Backlog;
  sendPort(channel: string, payload: unknown, port: MessagePort): void;
  /** The window could not be opened. */
  end(): void;
}

interface Attached {
  readonly target: Target;
  readonly page: Page;
  readonly frame: Frame;
}

/** A page that answers nothing for so long after it was asked to close never will. */
const LONGEST_SILENCE_MS = 10_000;

export function createWindow(id: WindowId, host: WindowHost): ShellWindow {
  const stateChange = createNotice<WindowState>();
  const focus = createNotice<void>();
  const closed = createNotice<void>();
  /** Whether the window has closed, after each attempt to close it. */
  const closeOutcome = createNotice<boolean>();
  const opened = deferred<Attached | null>();
  const firstFrame = deferred<void>();

  let life: 'opening' | 'open' | 'crashed' | 'closed' = 'opening';
  let pageId = host.newPageId();
  let targetId: TargetId | undefined;
  let attached: Attached | null = null;
  let focused = false;
  let reloading = false;
  let answersAhead: (readonly [string, unknown])[] | null = [];
  /** Messages for the first page, kept until it listens. */
  let unheard: ToPage[] | null = [];

  function crash(): void {
    if (life !== 'open') return;
    life = 'crashed';
    focused = false;
    attached?.target.session.failCalls('the page has crashed');
    attached?.page.endLoad();
    host.onPageDestroyed(pageId);
    closeOutcome.send(false);
  }

  function end(): void {
    if (life === 'closed') return;
    const hadPage = life !== 'crashed';
    life = 'closed';
    focused = false;
    attached?.page.endLoad();
    if (hadPage) host.onPageDestroyed(pageId);
    opened.resolve(null);
    firstFrame.resolve();
    closeOutcome.send(true);
    closed.send();
    host.onClosed();
  }

  function onWindowMessage(message: WindowMessage): void {
    switch (message.is) {
      case 'hello':
        reloading = false;
        if (life === 'crashed') {
          life = 'open';
          pageId = host.newPageId();
        }
        for (const early of unheard ?? []) attached?.page.send(early);
        unheard = null;
        setFocused(message.focused);
        break;
      case 'focus':
        setFocused(message.focused);
        break;
      case 'first-frame':
        firstFrame.resolve();
        break;
      case 'window-changed':
        void whileOpen(({ frame }) => frame.refresh());
        break;
      case 'open':
        host.onNewWindowRequest({ page: pageId, url: message.url });
        break;
      case 'close':
        void whileOpen(({ target }) => target.session.call('Page.close'));
        break;
    }
  }

  function setFocused(now: boolean): void {
    if (now === focused) return;
    focused = now;
    if (now) focus.send();
  }

  /** Null when the window is closed, or closes meanwhile, and when the system refuses. Never fails. */
  async function whileOpen<T>(work: (attached: Attached) => Promise<T>): Promise<T | null> {
    const current = await opened.promise;
    if (!current || life === 'closed') return null;
    return work(current).catch((failure: Error) => {
      if (life === 'open') console.warn(`[window] ${failure.message}`);
      return null;
    });
  }

  function destroy(): void {
    void whileOpen(({ target }) => host.browser.call('Target.closeTarget', { targetId: target.id }));
  }

  async function askToClose({ session }: Target): Promise<void> {
    const silence = setTimeout(destroy, LONGEST_SILENCE_MS);
    // A page that has not come up yet has nothing to refuse.
    await session.call('Page.close').catch(destroy);
    void session
      .call('Runtime.evaluate', { expression: '0' })
      .catch(() => {})
      .finally(() => clearTimeout(silence));
  }

  return {
    id,
    get page() {
      return pageId;
    },
    get pageAlive() {
      return life === 'opening' || life === 'open';
    },
    get closed() {
      return life === 'closed';
    },
    get focused() {
      return focused;
    },
    get state() {
      return attached?.frame.state ?? 'normal';
    },
    get targetId() {
      return targetId;
    },
    attached: opened.promise,
    firstFrame: firstFrame.promise,
    onStateChange: stateChange.listen,
    onFocus: focus.listen,
    onClosed: closed.listen,

    async attach(target, place) {
      const { session } = target;
      targetId = target.id;
      const page = createPage(session, {
        answer: (channel, args) => host.answer(pageId, channel, args),
        onWindowMessage,
      });
      session.onEnd(end);
      session.on('Inspector.targetCrashed', crash);
      // Answered before anything else, or the browser shows a box of its own.
      session.on('Page.javascriptDialogOpening', ({ type }) => {
        const accept = type === 'beforeunload' && reloading;
        void session.call('Page.handleJavaScriptDialog', { accept }).catch(() => {});
        if (type === 'beforeunload' && !accept) closeOutcome.send(false);
      });
      const [frame] = await Promise.all([
        findFrame(host.browser, target.id, stateChange.send),
        page.prepare(),
      ]);
      // Not waited for: the browser takes calls in order, so the window has its place before the page loads.
      frame.setBounds(place).catch((failure: Error) => console.warn(`[window] ${failure.message}`));
      attached = { target, page, frame };
      life = 'open';
      opened.resolve(attached);
    },
    answerAhead: (channel, args, answer) => void answersAhead?.push([requestText(channel, args), answer]),
    takeAnswersAhead() {
      const answers = answersAhead ?? [];
      answersAhead = null;
      return answers;
    },
    send(message) {
      if (!unheard) return attached?.page.send(message);
      unheard.push(message);
      return undefined;
    },
    sendPort(channel, payload, port) {
      if (!attached) throw new Error(`No page takes the port of ${channel}`);
      attached.page.sendPort(channel, payload, port);
    },
    end,

    async setState(state) {
      await whileOpen(({ frame }) => frame.setState(state));
      return this.state;
    },
    bounds: () => whileOpen(({ frame }) => frame.bounds()),
    async focus() {
      await whileOpen(async ({ target, frame }) => {
        await frame.refresh();
        if (frame.state === 'minimized') await frame.setState('normal');
        await host.browser.call('Target.activateTarget', { targetId: target.id });
      });
    },
    memory: () =>
      whileOpen(async ({ target }) => {
        const heap = await target.session.call('Runtime.getHeapUsage');
        const beside = (heap.embedderHeapUsedSize ?? 0) + (heap.backingStorageSize ?? 0);
        return {
          usedKB: Math.ceil((heap.usedSize + beside) / 1024),
          reservedKB: Math.ceil((heap.totalSize + beside) / 1024),
        };
      }),
    zoom: () =>
      whileOpen(async ({ target }) => {
        const { cssVisualViewport } = await target.session.call('Page.getLayoutMetrics');
        return cssVisualViewport.zoom ?? 1;
      }),
    reload() {
      reloading = true;
      void whileOpen(({ target }) => target.session.call('Page.reload'));
    },
    async close() {
      const outcome = next(closeOutcome);
      const asked = await whileOpen(async ({ target }) => {
        if (life === 'crashed') destroy();
        else await askToClose(target);
        return true;
      });
      return asked ? outcome : true;
    },
    destroy,
  };
}

/** Settles with the notice's next message. */
function next<T>(notice: Notice<T>): Promise<T> {
  return new Promise((resolve) => {
    const stop = notice.listen((said) => {
      stop();
      resolve(said);
    });
  });
}
