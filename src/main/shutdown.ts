/**
 * The way out of the application. Pages save once more while they close, so the process outlives its last window until
 * everything is on the disk. A window that refuses to close keeps the application whole: nothing that a page may still
 * need ends before the last one is gone.
 */
import type { PageId } from '../bridge/transport.ts';
import type { Desktop } from '../platform/types.ts';

export interface ShutdownOptions {
  readonly desktop: Pick<Desktop, 'windows' | 'onQuit' | 'onLost' | 'onAllWindowsClosed' | 'exit'>;
  readonly platform: NodeJS.Platform;
  readonly lastFocused: { readonly page: PageId | null };
  /** Notes that the next start goes on with this page's window. Completes when nothing is left to write; never fails. */
  save(lastUsed: PageId | null): Promise<void>;
  /** Ends what only windows needed. */
  release(): Promise<void>;
}

export interface Shutdown {
  /** Asks every window to close. Answers whether all have; the process then ends. */
  quit(): Promise<boolean>;
}

/** A page that has no question for the person has closed its window long before. */
const LONGEST_CLOSE_MS = 3000;
/** For a disk that doesn't answer. A busy machine has needed more than five seconds. */
const LONGEST_SAVE_MS = 30_000;

export function createShutdown(options: ShutdownOptions): Shutdown {
  const { desktop, lastFocused } = options;
  let quitRequested = false;
  let ending = false;
  /** Set while windows are asked to close: the focus then moves on by itself. */
  let lastUsed: PageId | null = null;

  async function quit(): Promise<boolean> {
    quitRequested = true;
    lastUsed ??= lastFocused.page;
    void options.save(lastUsed);
    if (desktop.windows().length === 0) {
      void end();
      return true;
    }
    const allClosed = new Promise<void>((resolve) => {
      const stop = desktop.onAllWindowsClosed(() => {
        stop();
        resolve();
      });
    });
    for (const window of desktop.windows()) void window.close();
    const areClosed = await within(LONGEST_CLOSE_MS, allClosed);
    if (!areClosed) lastUsed = null;
    return areClosed;
  }

  async function end(): Promise<void> {
    if (ending) return;
    ending = true;
    await within(LONGEST_SAVE_MS, options.save(lastUsed ?? lastFocused.page));
    if (desktop.windows().length > 0) {
      // Another launch has opened a window meanwhile: the application is wanted again.
      ending = false;
      quitRequested = false;
      lastUsed = null;
      return;
    }
    await options.release();
    await desktop.exit(0);
  }

  /** No page can say or save anything more; what they have said is written all the same. */
  async function endWithoutWindows(exitCode: number): Promise<void> {
    if (ending) return;
    ending = true;
    await within(LONGEST_SAVE_MS, options.save(lastUsed ?? lastFocused.page));
    await options.release();
    await desktop.exit(exitCode);
  }

  desktop.onLost((notice) => {
    notice.cancel();
    void endWithoutWindows(notice.exitCode);
  });
  desktop.onQuit((notice) => {
    // The shell would end the process together with its last window.
    notice.cancel();
    void quit();
  });
  desktop.onAllWindowsClosed(() => {
    // On macOS an application lives without windows until it is told to quit.
    if (quitRequested || options.platform !== 'darwin') void end();
  });

  return { quit };
}

/** Whether the work was done before the time was up. */
function within(ms: number, work: Promise<void>): Promise<boolean> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, ms, false);
    void work.then(() => {
      clearTimeout(timer);
      resolve(true);
    });
  });
}
