// What a mouse reaches is reached by keys alone.
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { removeFolder, shareApp } from '../harness.ts';

const app = shareApp();
let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-access-'));
});
afterAll(() => removeFolder(folder));

function file(name: string, text: string): string {
  const place = path.join(folder, name);
  writeFileSync(place, text);
  return place;
}

it('leaves the key that makes letters larger to the browser where the largest text ends', async () => {
  const page = await app.open(file('letters.txt', '春眠不觉晓\n'.repeat(50)));
  const line = page.locator('#text-view .line').first();
  await line.waitFor();
  const isBrowsers = (key: string) =>
    page.evaluate(async (key) => {
      const press = new KeyboardEvent('keydown', { key, ctrlKey: true, bubbles: true, cancelable: true });
      document.activeElement!.dispatchEvent(press);
      return !press.defaultPrevented;
    }, key);
  expect([await isBrowsers('='), await isBrowsers('='), await isBrowsers('-')]).toEqual([false, true, false]);
  expect(await isBrowsers('0')).toBe(true);
  expect(await line.evaluate((each) => getComputedStyle(each).fontSize)).toBe('13px');
});
