/** The bare browser, without the application: for tests of one view on a page of their own. Whoever starts it closes it. */
import { type Browser, chromium } from 'playwright-core';
import { findBrowser } from '../src/platform/find-browser.ts';

/** Each page would bring three more: two for the address bar, and an empty one for a page to come. */
const UNUSED = ['WebUIOmniboxPopup', 'WebUIOmniboxAimPopup', 'SpareRendererForSitePerProcess'];

export const startBrowser = (): Promise<Browser> =>
  chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: [`--disable-features=${UNUSED.join()}`],
    // With scroll bars, as in our windows: they take their room from the text.
    ignoreDefaultArgs: ['--hide-scrollbars'],
  });
