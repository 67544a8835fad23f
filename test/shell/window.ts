/** Drives a window of the real application by what a person sees in it. */
import type { Locator, Page } from 'playwright-core';
import { expect } from 'vitest';
import type { TestHooks } from '../../src/renderer/shell/test-hooks.script.ts';

export type ShellWindow = Window & TestHooks;

/** The first line that shows in the text view or in the rendered document: its number where it has one, and its text. */
export function topLine(page: Page): Promise<string> {
  return page.evaluate(() => {
    const document_ = document.querySelector<HTMLElement>('#markdown-view:not([hidden])');
    const host = document_ ?? document.querySelector<HTMLElement>('#text-view')!;
    const { top } = host.getBoundingClientRect();
    const rows = host.querySelectorAll<HTMLElement>(document_ ? '[data-source-line]' : '.line');
    const first = [...rows].find((row) => row.getBoundingClientRect().bottom > top + 4);
    return first ? `${first.dataset.line ?? first.dataset.sourceLine} ${first.textContent}` : '';
  });
}

/** Until the text no longer moves: what is read later changes it, and so does what is restored. */
export async function settled(page: Page): Promise<string> {
  let last = await topLine(page);
  for (let same = 0; same < 5; ) {
    await page.waitForTimeout(60);
    const now = await topLine(page);
    same = now !== '' && now === last ? same + 1 : 0;
    last = now;
  }
  return last;
}

/** Expects the text at the top, in time: what is restored comes a moment after the file's first screen. */
export async function comesTo(page: Page, text: string): Promise<void> {
  await expect.poll(() => settled(page)).toContain(text);
}

/** Opens the box over a cell of a table. What is typed before it is there goes nowhere. */
export async function editCell(cell: Locator): Promise<void> {
  const box = cell.page().locator('#ce-input:focus');
  const opens = async () => {
    await cell.dblclick();
    return box.waitFor({ timeout: 5000 }).then(
      () => true,
      () => false,
    );
  };
  // Rows that are drawn anew between the two clicks hear of neither.
  await expect.poll(opens).toBe(true);
}

/** As the window's own close button does. */
export function closeWindow(page: Page): Promise<void> {
  return page.evaluate(() => void window.koviReader.window.close());
}

/** Chooses another encoding in the status line, for every window that shows the file. */
export async function readAs(page: Page, encoding: string): Promise<void> {
  await page.locator('#text-encoding').click();
  await page.locator('.enc-item', { hasText: encoding }).first().click();
}

/** Opens a file in a window, also in one that has only just come up. */
export async function openIn(page: Page, file: string): Promise<void> {
  await page.waitForFunction(() => '__openByPath' in window);
  await page.evaluate((file) => (window as unknown as ShellWindow).__openByPath(file), file);
}
