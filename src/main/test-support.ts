/** A desktop of windows that are plain records, for tests of what the main process does with them. */
import type { PageId } from '../bridge/transport.ts';
import { createNotice } from '../platform/notice.ts';
import type { AppWindow, Desktop, LossNotice, QuitNotice, WindowId } from '../platform/types.ts';

export interface FakeWindow extends AppWindow {
  /** A page that refuses keeps its window open when it is asked to close. */
  refuses: boolean;
  end(): void;
  gainFocus(): void;
}

export function createFakeDesktop() {
  const open: FakeWindow[] = [];
  const quit = createNotice<QuitNotice>();
  const allClosed = createNotice<void>();
  const lost = createNotice<LossNotice>();
  let lastId = 0;

  function openWindow(): FakeWindow {
    const id = ++lastId;
    const closed = createNotice<void>();
    const focus = createNotice<void>();
    const window = {
      id: id as WindowId,
      page: (100 + id) as PageId,
      pageAlive: true,
      closed: false,
      focused: true,
      state: 'normal',
      firstFrame: Promise.resolve(),
      refuses: false,
      onClosed: closed.listen,
      onFocus: focus.listen,
      onStateChange: () => () => {},
      focus: async () => {},
      answerAhead() {},
      gainFocus: focus.send,
      async close() {
        if (!window.refuses) window.end();
        return !window.refuses;
      },
      end() {
        open.splice(open.indexOf(window), 1);
        Object.assign(window, { closed: true, pageAlive: false });
        closed.send();
        // The system gives the focus to another one.
        open[0]?.gainFocus();
        if (open.length === 0) allClosed.send();
      },
    } as unknown as FakeWindow;
    open.push(window);
    return window;
  }

  return {
    openWindow,
    windows: () => [...open],
    windowOf: (page: PageId) => open.find((window) => window.page === page),
    onQuit: quit.listen,
    onLost: lost.listen,
    onAllWindowsClosed: allClosed.listen,
    onNewWindowRequest: () => () => {},
    exit: async (_code: number) => {},
    /** As the system does when a session ends. */
    askToQuit: () => quit.send({ cancel() {} }),
    loseWindows: () => lost.send({ cancel() {}, exitCode: 1 }),
  } satisfies Partial<Record<keyof Desktop | 'askToQuit' | 'loseWindows', unknown>>;
}
