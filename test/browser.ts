/** The bare browser, without the application: for tests of one view on a page of their own. Whoever starts it closes it. */
import { type Browser, chromium } from 'playwright-core';
import { findBrowser } from '../src/platform/find-browser.ts';

/** With scroll bars, as in our windows: they take their room from the text. */
export const startBrowser = (): Promise<Browser> =>
  chromium.launch({ executablePath: findBrowser() ?? undefined, ignoreDefaultArgs: ['--hide-scrollbars'] });
