/**
 * The way out of the application. A quit can be cancelled by whoever hears its notice, and by a page that refuses to
 * close; it ends the process once no window is left.
 */
import { createNotice, type Notice } from './notice.ts';
import type { AppWindow, Desktop, QuitNotice } from './types.ts';

export interface Quit extends Pick<Desktop, 'quit' | 'onQuit' | 'onAllWindowsClosed'> {
  /** To be called when the last window has closed. */
  lastWindowClosed(): void;
}

export function createQuit(windows: () => readonly AppWindow[], exit: (code: number) => void): Quit {
  const notices = createNotice<QuitNotice>();
  const allClosed = createNotice<void>();
  let quitting = 0;

  return {
    onQuit: notices.listen,
    onAllWindowsClosed: allClosed.listen,
    quit() {
      if (isCancelled(notices, {})) return;
      quitting++;
      void Promise.all(windows().map((window) => window.close())).then(() => {
        quitting--;
        // Also when a page refused at first and has closed its window since.
        if (windows().length === 0) exit(0);
      });
    },
    lastWindowClosed() {
      if (quitting === 0) allClosed.send();
    },
  };
}

/** Tells the listeners of an end; true when one of them keeps the application running. */
export function isCancelled<Facts>(notices: Notice<QuitNotice & Facts>, facts: Facts): boolean {
  let cancelled = false;
  notices.send({
    ...facts,
    cancel() {
      cancelled = true;
    },
  });
  return cancelled;
}
