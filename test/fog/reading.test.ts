// A novel read under fog in the application itself: what was cleared and how it is read outlive the window.
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { removeFolder, startApp } from '../harness.ts';

/**
 * Takes only the text nodes that are direct children of a line body. Text under a veil is not
 * among them, so a page still wholly fogged gives an empty list.
 */
const clearText = (page: Page) =>
  page.locator('.line-body').evaluateAll((rows) =>
    rows
      .flatMap(({ childNodes }) => [...childNodes])
      .filter((node) => node instanceof Text)
      .map(({ textContent }) => textContent),
  );
/**
 * The pointer goes to the same point each time, so polling this with the button held does not drag
 * the ring across the text.
 */
const ringWidth = async (page: Page) => {
  await page.mouse.move(300, 400);
  return (await page.locator('#fog-ring').boundingBox())!.width;
};

it('the text cleared and the radius chosen are there again after a restart', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'kovi-fog-'));
  onTestFinished(() => removeFolder(folder));
  const novel = path.join(folder, '长夜.txt');
  writeFileSync(novel, '雪下了一夜，灯火未眠，远处传来钟声。\n'.repeat(200));
  // Named here so that it outlives the first run: a folder that `launchApp` makes for itself is
  // removed by `stop`.
  const userDataDir = path.join(folder, 'user-data');

  const first = await startApp({ args: [novel], userDataDir });
  const page = await first.nextPage();
  await page.getByText('阅读▾').click();
  await page.getByRole('menuitem', { name: '迷雾' }).click();
  await page.locator('.fog-veil').first().waitFor();
  expect(await clearText(page)).toEqual([]);
  const medium = await ringWidth(page);
  await page.mouse.down();
  // The wheel turns while the button is held. Five notches widen the ring by a quarter, which fits
  // the label below: 2em × 1.25 = 2.5em.
  for (let notch = 0; notch < 5; notch++) await page.mouse.wheel(0, -100);
  await expect.poll(() => ringWidth(page)).toBeCloseTo(medium * 1.25, 0);
  await page.mouse.up();
  await page.getByText('揭示范围：2.5em').waitFor();
  await page.mouse.move(100, 200, { steps: 10 });
  await page.mouse.move(300, 20);
  const cleared = await clearText(page);
  expect(cleared.length).toBeGreaterThan(5);
  // Ends before the second start, as both use one user-data folder and nothing kept in memory may
  // help the second.
  await first.stop();

  const second = await startApp({ args: [novel], userDataDir });
  const again = await second.nextPage();
  await expect.poll(() => clearText(again)).toEqual(cleared);
  expect(await ringWidth(again)).toBeCloseTo(medium * 1.25, 0);
});
