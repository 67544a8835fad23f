/** Editing in a window of the real application, by what a person does and sees. */

import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect } from 'vitest';
import { removeFolder } from '../harness.ts';
import type { ShellWindow } from '../shell/window.ts';

/** Called once at the top of a file of tests: answers what writes a file for one of them. */
export function temporaryFiles(): (content: string | Uint8Array, ending?: string) => string {
  let folder: string;
  let files = 0;
  beforeAll(() => {
    folder = mkdtempSync(path.join(tmpdir(), 'kovi-edit-'));
  });
  afterAll(() => removeFolder(folder));
  return (content, ending = '.txt') => {
    const file = path.join(folder, `${++files}${ending}`);
    writeFileSync(file, content);
    return file;
  };
}

export const numbered = (count: number) => Array.from({ length: count }, (_, i) => `line ${i}`);

export const editMode = (page: Page) =>
  page.evaluateHandle(() => (window as unknown as ShellWindow).__editMode);

/** One of the fields under the text. */
export const saying = (page: Page, id: string) => page.locator(`#edit-${id}`).textContent();

/** With the caret at the start of a line. */
export async function edit(page: Page, line = 0): Promise<void> {
  const isCounted = () => (window as unknown as ShellWindow).__textView.surface.count.isExact;
  await expect.poll(() => page.evaluate(isCounted)).toBe(true);
  expect(await (await editMode(page)).evaluate((mode, line) => mode.enter(line), line)).toBe(true);
}

export async function goTo(page: Page, line: number): Promise<void> {
  expect(await (await editMode(page)).evaluate((mode, line) => mode.setCaret(line), line)).toBe(true);
}

export async function save(page: Page): Promise<void> {
  await page.keyboard.press('Control+s');
  await expect.poll(() => saying(page, 'dirty-state')).toBe('已保存');
}

/** Expects a line on the page that is read, wherever it stands there. */
export async function showsLine(page: Page, text: string): Promise<void> {
  const isInSight = (text: string) => {
    const host = document.querySelector('#text-view')!;
    const page = host.getBoundingClientRect();
    return [...host.querySelectorAll('.line')].some((row) => {
      const { top, bottom } = row.getBoundingClientRect();
      return bottom > page.top && top < page.bottom && row.textContent.includes(text);
    });
  };
  await expect.poll(() => page.evaluate(isInSight, text)).toBe(true);
}
