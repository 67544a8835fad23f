// The page of the book reader, for the tests of one file.
import type { Page } from 'playwright-core';
import { afterAll, beforeAll } from 'vitest';
import { startWindow, type TestWindow } from '../text-view/browser.ts';
import type { BookHarness } from './page.ts';

declare global {
  /** Of the page: only functions handed to `evaluate` see it. */
  var book: BookHarness;
}

export function bookSite(): { open(scale?: number): Promise<Page> } {
  let site: TestWindow;
  beforeAll(async () => {
    site = await startWindow(import.meta.dirname);
  });
  afterAll(() => site.close());
  return {
    open: (scale) => site.open('', scale),
  };
}
