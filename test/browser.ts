/** The bare browser, without the application: for tests of one view on a page of their own. It ends with the test process. */
import { type Browser, chromium, type Page } from 'playwright-core';
import { findBrowser } from '../src/platform/find-browser.ts';

/** Each page would bring three more: two for the address bar, and an empty one for a page to come. */
const UNUSED = ['WebUIOmniboxPopup', 'WebUIOmniboxAimPopup', 'SpareRendererForSitePerProcess'];

let browser: Promise<Browser> | undefined;

function runningBrowser(): Promise<Browser> {
  const launch = () =>
    chromium.launch({
      executablePath: findBrowser() ?? undefined,
      args: [`--disable-features=${UNUSED.join()}`],
      // With scroll bars, as in our windows: they take their room from the text.
      ignoreDefaultArgs: ['--hide-scrollbars'],
    });
  // The engine crashes once in a thousand starts, and hooks are not tried again.
  browser ??= launch().catch(launch);
  return browser;
}

export interface BarePages {
  /** The one page with this scale, to load a document in. That costs a quarter of what another page would. */
  take(look?: { readonly width?: number; readonly height?: number; readonly scale?: number }): Promise<Page>;
  close(): Promise<void>;
}

/** For the tests of one file, which close them at its end. */
export function barePages(): BarePages {
  const pages = new Map<number, Page>();
  return {
    async take({ width = 1280, height = 720, scale = 1 } = {}) {
      const viewport = { width, height };
      const page =
        pages.get(scale) ?? (await (await runningBrowser()).newPage({ viewport, deviceScaleFactor: scale }));
      pages.set(scale, page);
      await page.setViewportSize(viewport);
      // A test that failed may have left it pressed.
      await page.mouse.up();
      await page.unrouteAll();
      return page;
    },
    async close() {
      for (const page of pages.values()) await page.close();
    },
  };
}
