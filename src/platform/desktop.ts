/** Starts the desktop shell: the browser that carries the windows, and the surface over it. */

import type { MainTransport, PageId } from '../bridge/transport.ts';
import { messageOf } from '../core/app/faults.ts';
import type { Session } from './browser/connection.ts';
import { browserFlags, showing } from './browser/flags.ts';
import { startBrowser } from './browser/process.ts';
import { prepareProfile } from './browser/profile.ts';
import { reachableProfile } from './browser/snap.ts';
import { createHiddenPages } from './hidden-page.ts';
import { createNotice } from './notice.ts';
import { createOrigin, FIRST_ADDRESS, ORIGIN } from './origin.ts';
import { createQuit, isCancelled } from './quit.ts';
import { endProcess } from './system/end-process.ts';
import type { Desktop, DesktopOptions, LossNotice, NewWindowRequest } from './types.ts';
import { createWindows } from './window/windows.ts';

export type * from './types.ts';
export { WholeFile } from './whole-file.ts';

/**
 * What the browser's own code puts into its environment. Where a name is new there, the list of all moves while other threads
 * read it, and one start in some hundreds ends in a crash.
 */
const SET_BY_BROWSER = {
  DBUS_SESSION_BUS_ADDRESS: 'disabled:',
  FC_FONTATIONS: '1',
  NO_AT_BRIDGE: '1',
};

/** Answers as soon as the browser's process runs: windows can be opened and requests handled from then on. */
export async function startDesktop(given: DesktopOptions): Promise<Desktop> {
  const options = { ...given, profileDir: reachableProfile(given.browser, given.profileDir) };
  const pageDestroyed = createNotice<PageId>();
  const newWindowRequest = createNotice<NewWindowRequest>();
  const activate = createNotice<void>();
  const lost = createNotice<LossNotice>();
  let answer: Parameters<MainTransport['handleRequests']>[0] = () => {
    throw new TypeError('The application is still starting');
  };

  await prepareProfile(options.profileDir);
  const program = await startBrowser({
    program: options.browser,
    flags: browserFlags(options),
    profileDir: options.profileDir,
    firstArgument: showing(FIRST_ADDRESS),
    // On Linux a window has the toolkit's colour first, which the browser's own switch for the dark doesn't reach.
    environment: {
      ...(process.platform === 'linux' && SET_BY_BROWSER),
      ...(options.dark && { GTK_THEME: 'Adwaita:dark' }),
      ...process.env,
    },
    onLost({ code, lastWords }) {
      // The menu bar and the Dock of macOS show the browser, and quit it.
      const exitCode = code === 0 && options.facts.platform === 'darwin' ? 0 : 1;
      if (exitCode !== 0) {
        console.error(
          `显示窗口的浏览器意外退出（${code}），阅读器只能关闭，请重新启动。${lastWords && `\n${lastWords}`}`,
        );
      }
      if (!isCancelled(lost, { exitCode })) process.exit(exitCode);
    },
  });
  const { browser } = program.connection;

  const hiddenPages = createHiddenPages(program.connection, options.pageDir);
  const windows = createWindows({
    display: options.display,
    windowSize: options.windowSize,
    connection: program.connection,
    openWindow: (address) => program.openWindow(showing(address)),
    emptyPage: emptyPage(options),
    isHidden: hiddenPages.owns,
    host: {
      answer: (page, channel, args) => answer(page, channel, args),
      onPageDestroyed: pageDestroyed.send,
      onNewWindowRequest: newWindowRequest.send,
    },
    onLastClosed() {
      if (!exiting) quit.lastWindowClosed();
    },
    onStrayWindow() {
      if (windows.all().length === 0) activate.send();
    },
  });
  const origin = createOrigin({
    pageDir: options.pageDir,
    facts: options.facts,
    paper: () => paper,
    attached: async (frame) => void (await windows.ofTarget(frame)?.attached),
    answersAheadFor: (url) => windows.ofAddress(url)?.answersAhead ?? [],
    pageOfFrame: (frame) => windows.ofTarget(frame)?.page ?? null,
  });

  let { paper } = options;
  let exiting: Promise<never> | undefined;
  const exit = (code: number) => {
    exiting ??= program.end().then(() => endProcess(code));
    return exiting;
  };
  const quit = createQuit(windows.all, exit);
  quitOnSignals(quit.quit, exit);
  // The browser takes the calls in this order, so whoever opens a window now finds them done.
  void Promise.all([origin.guard(browser), setUp(browser)]);

  return {
    transport: {
      handleRequests(handler) {
        answer = handler;
      },
      push: (page, channel, payload) => windows.ofPage(page)?.send({ is: 'push', channel, payload }),
    },
    profileElsewhere: options.profileDir === given.profileDir ? null : options.profileDir,
    setPaper(color) {
      paper = color;
    },
    openWindow: windows.open,
    windows: windows.all,
    windowOf: windows.ofPage,
    openHiddenPage: hiddenPages.open,
    sendPort(page, channel, payload, port) {
      const window = windows.ofPage(page);
      if (!window) throw new Error(`No page takes the port of ${channel}`);
      window.sendPort(channel, payload, port);
    },
    serve: origin.serve,
    quit: quit.quit,
    exit,
    onQuit: quit.onQuit,
    onLost: lost.listen,
    onAllWindowsClosed: quit.onAllWindowsClosed,
    onPageDestroyed: pageDestroyed.listen,
    onNewWindowRequest: newWindowRequest.listen,
    onActivate: activate.listen,
  };
}

async function setUp(browser: Session): Promise<void> {
  await Promise.all([
    browser.call('Browser.setDownloadBehavior', { behavior: 'deny' }),
    // Their names change between versions. Without them the keys for copy and paste still work.
    browser
      .call('Browser.grantPermissions', {
        origin: ORIGIN,
        permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
      })
      .catch((failure) => console.warn(`[window] ${messageOf(failure)}`)),
    browser.call('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page', exclude: false }, { exclude: true }],
    }),
  ]);
}

/** The first signal asks the pages, which may refuse to close; the second ends the process at once. */
function quitOnSignals(quit: () => void, exit: (code: number) => void): void {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.once(signal, () => {
      process.once(signal, () => exit(1));
      quit();
    });
  }
}

/** The address of an empty sheet of paper. */
function emptyPage({ title, paper }: DesktopOptions): string {
  const html = `<!doctype html><meta charset="utf-8"><title>${title}</title><body style="background:${paper}">`;
  return `data:text/html,${encodeURIComponent(html)}`;
}
