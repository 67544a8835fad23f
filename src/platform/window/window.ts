/**
 * One window through its life:
 *
 *   opening ── attach ──▶ open ── crash ──▶ crashed
 *                          ▲                   │
 *                          └──── new load ─────┘  a new page, with an id of its own
 *
 * and from each of them to closed. Calls on an opening window wait until it is open. A page that crashes before that has run
 * nothing of ours and just loads once more: on a busy machine the engine fails so in one of some hundred starts.
 */

import type { MessagePort } from 'node:worker_threads';
import type { Backlog, PageId } from '../../bridge/transport.ts';
import type { AnswersAhead, ToPage } from '../../bridge/wire/messages.ts';
import { mayFail, messageOf } from '../../core/app/faults.ts';
import type { PageSession, Session } from '../browser/connection.ts';
import type { TargetId } from '../browser/protocol.ts';
import { deferred } from '../deferred.ts';
import { createNotice, type Notice } from '../notice.ts';
import { createPage, type Page, type WindowMessage } from '../page/page.ts';
import type { AppWindow, Bounds, NewWindowRequest, PageMemory, WindowId, WindowState } from '../types.ts';
import { Early } from './early.ts';
import { type Frame, findFrame } from './frame.ts';

/** The browser's page in which a window of ours lives. */
export interface Target {
  readonly id: TargetId;
  readonly session: PageSession;
}

/** What a window needs from the shell around it. */
export interface WindowHost {
  readonly browser: Session;
  /** The address of the window's document. */
  readonly address: string;
  newPageId(): PageId;
  answer(page: PageId, channel: string, args: readonly unknown[]): unknown;
  onPageDestroyed(page: PageId): void;
  onNewWindowRequest(request: NewWindowRequest): void;
  onClosed(): void;
}

interface Attached {
  readonly target: Target;
  readonly page: Page;
  readonly frame: Frame;
}

/** A page that answers nothing for so long after it was asked to close never will. */
const LONGEST_SILENCE_MS = 10_000;

export class ShellWindow implements AppWindow {
  readonly id: WindowId;
  readonly #host: WindowHost;
  readonly #early = new Early();
  readonly #opened = deferred<Attached | null>();
  readonly #firstFrame = deferred<void>();
  readonly #stateChange = createNotice<WindowState>();
  readonly #focus = createNotice<void>();
  readonly #closed = createNotice<void>();
  /** Whether the window has closed, after each attempt to close it. */
  readonly #closeOutcome = createNotice<boolean>();
  #phase: 'opening' | 'open' | 'crashed' | 'closed' = 'opening';
  #page: PageId;
  #targetId: TargetId | undefined;
  #attached: Attached | null = null;
  /** Settles when the window stands where it first shows. */
  #placed: Promise<void> | null = null;
  #focused = false;
  #isReloading = false;

  constructor(id: WindowId, host: WindowHost) {
    this.id = id;
    this.#host = host;
    this.#page = host.newPageId();
  }

  get page(): PageId {
    return this.#page;
  }

  get pageAlive(): boolean {
    return this.#phase === 'opening' || this.#phase === 'open';
  }

  get closed(): boolean {
    return this.#phase === 'closed';
  }

  get focused(): boolean {
    return this.#focused;
  }

  get state(): WindowState {
    return this.#attached?.frame.state ?? 'normal';
  }

  get targetId(): TargetId | undefined {
    return this.#targetId;
  }

  /** Settles when the window is attached, or closed before. */
  get attached(): Promise<unknown> {
    return this.#opened.promise;
  }

  get firstFrame(): Promise<void> {
    return this.#firstFrame.promise;
  }

  readonly onStateChange = this.#stateChange.listen;
  readonly onFocus = this.#focus.listen;
  readonly onClosed = this.#closed.listen;

  // Its life

  /** Connects the window to its target; the page's scripts may run when that is done. */
  async attach(target: Target, place: (frame: Frame) => Promise<void>): Promise<void> {
    const { session } = target;
    const { browser, answer } = this.#host;
    this.#targetId = target.id;
    const page = createPage(session, {
      answer: (channel, args) => answer(this.#page, channel, args),
      onWindowMessage: (message) => this.#hear(message),
    });
    session.onEnd(() => this.end());
    session.on('Inspector.targetCrashed', () => this.#crash(session));
    // Answered before anything else, or the browser shows a box of its own.
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      const accept = type === 'beforeunload' && this.#isReloading;
      void session.call('Page.handleJavaScriptDialog', { accept }).catch(mayFail);
      if (type === 'beforeunload' && !accept) this.#closeOutcome.send(false);
    });
    const [frame] = await Promise.all([
      findFrame(browser, target.id, this.#stateChange.send),
      // Fails with a page that crashes, and has to be done for the next one.
      page.prepare().catch(page.prepare),
    ]);
    // Not waited for: the window has its place long before the page shows.
    this.#placed = place(frame).catch((failure) => console.warn(`[window] ${messageOf(failure)}`));
    this.#attached = { target, page, frame };
    this.#phase = 'open';
    this.#opened.resolve(this.#attached);
  }

  #crash(session: PageSession): void {
    if (this.#phase === 'opening') {
      void session.call('Page.navigate', { url: this.#host.address }).catch(mayFail);
    }
    if (this.#phase !== 'open') return;
    this.#phase = 'crashed';
    this.#focused = false;
    this.#early.dropAnswers();
    this.#attached?.target.session.failCalls('the page has crashed');
    this.#attached?.page.endLoad();
    this.#host.onPageDestroyed(this.#page);
    this.#closeOutcome.send(false);
  }

  /** The window is gone, or could not be opened. */
  end(): void {
    if (this.#phase === 'closed') return;
    const hadPage = this.#phase !== 'crashed';
    this.#phase = 'closed';
    this.#focused = false;
    this.#attached?.page.endLoad();
    if (hadPage) this.#host.onPageDestroyed(this.#page);
    this.#opened.resolve(null);
    this.#firstFrame.resolve();
    this.#closeOutcome.send(true);
    this.#closed.send();
    this.#host.onClosed();
  }

  // Its page

  #hear(message: WindowMessage): void {
    switch (message.is) {
      case 'hello':
        this.#isReloading = false;
        if (this.#phase === 'crashed') {
          this.#phase = 'open';
          this.#page = this.#host.newPageId();
        }
        for (const early of this.#early.takeMessages()) this.#attached?.page.send(early);
        this.#setFocused(message.focused);
        break;
      case 'focus':
        this.#setFocused(message.focused);
        break;
      case 'first-frame':
        this.#firstFrame.resolve();
        break;
      case 'window-changed':
        void this.#whileOpen(({ frame }) => frame.refresh());
        break;
      case 'open':
        this.#host.onNewWindowRequest({ page: this.#page, url: message.url });
        break;
      case 'close':
        void this.#whileOpen(({ target }) => target.session.call('Page.close'));
        break;
    }
  }

  #setFocused(now: boolean): void {
    if (now === this.#focused) return;
    this.#focused = now;
    if (now) this.#focus.send();
  }

  answerAhead(channel: string, args: readonly unknown[], answer: unknown): void {
    this.#early.answer(channel, args, answer);
  }

  /** What goes with the document that the window loads now: answers for its first page, nothing later. */
  get answersAhead(): AnswersAhead {
    return this.#early.answers;
  }

  send(message: ToPage): Backlog {
    return this.#early.keep(message) ? undefined : this.#attached?.page.send(message);
  }

  sendPort(channel: string, payload: unknown, port: MessagePort): void {
    if (!this.#attached) throw new Error(`No page takes the port of ${channel}`);
    this.#attached.page.sendPort(channel, payload, port);
  }

  reload(): void {
    this.#isReloading = true;
    void this.#whileOpen(({ target }) => target.session.call('Page.reload'));
  }

  memory(): Promise<PageMemory | null> {
    return this.#whileOpen(async ({ target }) => {
      const heap = await target.session.call('Runtime.getHeapUsage');
      const beside = (heap.embedderHeapUsedSize ?? 0) + (heap.backingStorageSize ?? 0);
      return {
        usedKB: Math.ceil((heap.usedSize + beside) / 1024),
        reservedKB: Math.ceil((heap.totalSize + beside) / 1024),
      };
    });
  }

  zoom(): Promise<number | null> {
    return this.#whileOpen(async ({ target }) => {
      const { cssVisualViewport } = await target.session.call('Page.getLayoutMetrics');
      return cssVisualViewport.zoom ?? 1;
    });
  }

  // Its place on the screen

  async setState(state: WindowState): Promise<WindowState> {
    await this.#whileOpen(({ frame }) => frame.setState(state));
    return this.state;
  }

  bounds(): Promise<Bounds | null> {
    return this.#whileOpen(async ({ frame }) => {
      await this.#placed;
      return frame.bounds();
    });
  }

  async focus(): Promise<void> {
    await this.#whileOpen(async ({ target, frame }) => {
      await frame.refresh();
      if (frame.state === 'minimized') await frame.setState('normal');
      await this.#host.browser.call('Target.activateTarget', { targetId: target.id });
    });
  }

  // Its end

  async close(): Promise<boolean> {
    const outcome = next(this.#closeOutcome);
    const asked = await this.#whileOpen(async ({ target }) => {
      if (this.#phase === 'crashed') this.destroy();
      else await this.#askToClose(target);
      return true;
    });
    return asked ? outcome : true;
  }

  destroy(): void {
    void this.#whileOpen(({ target }) =>
      this.#host.browser.call('Target.closeTarget', { targetId: target.id }),
    );
  }

  async #askToClose({ session }: Target): Promise<void> {
    const destroy = () => this.destroy();
    const silence = setTimeout(destroy, LONGEST_SILENCE_MS);
    // A page that has not come up yet has nothing to refuse.
    await session.call('Page.close').catch(destroy);
    void session
      .call('Runtime.evaluate', { expression: '0' })
      .catch(mayFail)
      .finally(() => clearTimeout(silence));
  }

  /** Null when the window is closed, or closes meanwhile, and when the system refuses. Never fails. */
  async #whileOpen<T>(work: (attached: Attached) => Promise<T>): Promise<T | null> {
    const current = await this.#opened.promise;
    if (!current || this.#phase === 'closed') return null;
    return work(current).catch((failure: Error) => {
      if (this.#phase === 'open') console.warn(`[window] ${messageOf(failure)}`);
      return null;
    });
  }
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
