/**
 * The application under test. `startApp` is for tests about its start, its end or its user data: it ends with the test that
 * started it, also when the test fails. All others share one that runs, and get windows of their own.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, onTestFinished } from 'vitest';
import { type App, type LaunchOptions, launchApp, launchWithWindow, removeFolder } from './launch.ts';

export type { App, LaunchOptions };
export { removeFolder };

export async function startApp(options: LaunchOptions = {}): Promise<App> {
  const app = await launchApp(options);
  onTestFinished(app.stop);
  return app;
}

export interface SharedApp {
  /** A new window, with a file or without. It goes with the test. */
  open(file?: string): Promise<Page>;
  /** The window that the test itself has had opened. It goes with the test too. */
  nextPage(): Promise<Page>;
}

/** Called once at the top of a file. The tests share page storage, preferences and what is kept of a folder's files. */
export function shareApp(options: LaunchOptions = {}): SharedApp {
  let app: App;
  /** Stays open, so that the application does. */
  let first: Page;
  beforeAll(async () => {
    [app, first] = await launchWithWindow(options);
  });
  afterAll(() => app?.stop());

  async function nextPage(): Promise<Page> {
    const page = await app.nextPage();
    onTestFinished(() => page.close());
    return page;
  }
  return {
    nextPage,
    async open(path) {
      await first.evaluate(
        (path) =>
          window.koviReader.window.open(path === undefined ? { kind: 'empty' } : { kind: 'file', path }),
        path,
      );
      return nextPage();
    },
  };
}
