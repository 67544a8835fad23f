/**
 * The surface of the desktop shell that the main process builds on: windows, their pages, quitting. Nothing here
 * speaks of the browser that carries it.
 *
 * Two ids name a window: its own (`WindowId`, for its whole life) and that of the page it shows (`PageId`, the
 * sender of every request). A reload keeps the page id. A crash destroys the page; should the person load the
 * page again, the window shows a new page with a new id.
 */
import type { MessagePort } from 'node:worker_threads';
import type { MainTransport, PageFacts, PageId } from '../bridge/transport.ts';

export type WindowId = number & { readonly __brand: 'WindowId' };

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

/** Calls `listener` on each notice; returns the end of this one subscription. */
export type Listen<T> = (listener: (notice: T) => void) => () => void;

/** In pixels of the screen's coordinates, the system's frame included. */
export interface Bounds {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

export interface DesktopOptions {
  /** The installed browser that carries the windows. */
  readonly browser: string;
  /**
   * Below the user-data folder, whose single-instance lock the caller holds. A browser that can't write there has its
   * profile in a folder of its own.
   */
  readonly profileDir: string;
  /** The built page: index.html and what it loads. */
  readonly pageDir: string;
  readonly facts: PageFacts;
  /** "headless" where the machine has no display. */
  readonly display: 'screen' | 'headless';
  /** Opens the browser's debugging port on the loopback address for a test driver. Never in an ordinary run. */
  readonly testDoor: boolean;
  /** The title of the first window, until its page has one. */
  readonly title: string;
  /** The colour of every window until its page paints. */
  readonly paper: string;
  /** Before it has that colour, a window is dark and not white. */
  readonly dark: boolean;
  readonly windowSize: { readonly width: number; readonly height: number };
}

/** To the right and down, in pixels. */
export interface Step {
  readonly dx: number;
  readonly dy: number;
}

export interface WindowOptions {
  /** Places the window this far from the top-left corner of a live one, if there is room; else the system places it. */
  readonly near?: Step & { readonly window: AppWindow };
}

/** In kilobytes. */
export interface PageMemory {
  /** Held by the page's live objects, byte buffers included. */
  readonly usedKB: number;
  /** Reserved for them. */
  readonly reservedKB: number;
}

/**
 * No call fails: on a closed window, and when the system refuses, it does nothing or answers null. The title is the
 * page's own (`document.title`).
 */
export interface AppWindow {
  readonly id: WindowId;
  /** The page shown now; after a crash still the id of the destroyed page, until a new page loads. */
  readonly page: PageId;
  /** False after a crash and after the window has closed. */
  readonly pageAlive: boolean;
  readonly closed: boolean;
  readonly focused: boolean;
  readonly state: WindowState;
  /** Settles when the first frame of the page is on the screen, or when the window closes before. Never fails. */
  readonly firstFrame: Promise<void>;

  /** Answers once the system has confirmed the state, after 0.5 s at the latest: with the state then in force. */
  setState(state: WindowState): Promise<WindowState>;
  bounds(): Promise<Bounds | null>;
  /** Restores a minimised window, brings it to the front and gives it the focus. */
  focus(): Promise<void>;
  memory(): Promise<PageMemory | null>;
  /** How many times larger than usual the person has the browser show every page. */
  zoom(): Promise<number | null>;

  /** Loads the page again without asking it. */
  reload(): void;
  /** Asks the page, which may refuse (`beforeunload`). Answers whether the window has closed. */
  close(): Promise<boolean>;
  /** Closes without asking. */
  destroy(): void;

  /**
   * Answers a request that the window's first page is sure to make while it starts. The answer travels with its document,
   * and what is pushed meanwhile follows it; once the page listens, this does nothing.
   */
  answerAhead(channel: string, args: readonly unknown[], answer: unknown): void;

  readonly onStateChange: Listen<WindowState>;
  readonly onFocus: Listen<void>;
  /** After `onPageDestroyed` of its page. */
  readonly onClosed: Listen<void>;
}

/** A page that nobody sees, in a process of its own. It can be ended whatever it is at. */
export interface HiddenPage {
  /** What the expression comes to, once that settles. Fails also when the page ends meanwhile. */
  ask(expression: string): Promise<unknown>;
  /** Bytes that its process takes. Where the system doesn't tell: those of its objects and garbage, once it isn't busy. */
  memory(): Promise<number>;
  /** Bytes of its objects. Garbage is collected before. */
  objects(): Promise<number>;
  /** Milliseconds that processors have spent on it, however long they were busy with others. */
  processorTime(): Promise<number>;
  end(): void;
}

/** A page asks for a window of its own: a link clicked in it, or `window.open`. No window opens by itself. */
export interface NewWindowRequest {
  readonly page: PageId;
  readonly url: string;
}

export interface QuitNotice {
  /** Keeps the application running; a later `quit` sends a new notice. */
  cancel(): void;
}

export interface LossNotice extends QuitNotice {
  /** What the process ends with: 0 where the person has quit the carrier itself, as macOS allows. */
  readonly exitCode: 0 | 1;
}

/** A request of a page to its own origin that no built file answers. */
export interface OriginRequest {
  readonly url: URL;
  /** The page that asks; null when a worker does. */
  readonly page: PageId | null;
}

export interface OriginResponse {
  readonly body: Uint8Array;
  readonly contentType: string;
}

export interface Desktop {
  readonly transport: MainTransport;
  /** The folder of the browser's profile, where it can't be the one that was asked for. */
  readonly profileElsewhere: string | null;

  /** For the windows and loads from now on. */
  setPaper(color: string): void;

  /** The window exists at once, with both ids; it appears and loads its page by and by. */
  openWindow(options?: WindowOptions): AppWindow;
  /** The open windows in the order they were made. */
  windows(): readonly AppWindow[];
  windowOf(page: PageId): AppWindow | undefined;
  /** A page that has run this built script, and nothing else. Null where the browser would show a window for it. */
  openHiddenPage(script: string): Promise<HiddenPage | null>;

  /**
   * Sends `port` to a page beside a push: what the page's end posts arrives here and the reverse, samples and other
   * byte arrays included. The port closes when the page goes or loads again; no browser tells that a page has closed
   * its end, so it has to say so. Throws when the page is gone.
   */
  sendPort(page: PageId, channel: string, payload: unknown, port: MessagePort): void;

  /** Answers the addresses of the page's origin whose path begins with `prefix`. Null refuses the request. */
  serve(prefix: string, answer: (request: OriginRequest) => Promise<OriginResponse | null>): () => void;

  /**
   * Sends the quit notice; unless it is cancelled, asks every window to close, and ends the process once none is left.
   * A window that stays open cancels the quit.
   */
  quit(): void;
  /** Ends windows, browser and process without asking anyone. */
  exit(code: number): Promise<never>;

  readonly onQuit: Listen<QuitNotice>;
  /** The windows are gone with their carrier. Ends the process; who cancels that has work left, and calls `exit`. */
  readonly onLost: Listen<LossNotice>;
  readonly onAllWindowsClosed: Listen<void>;
  /** The page's window closed, or the page crashed. Once a page id. */
  readonly onPageDestroyed: Listen<PageId>;
  readonly onNewWindowRequest: Listen<NewWindowRequest>;
  /** The person asked the system for the application while it had no window. */
  readonly onActivate: Listen<void>;
}
