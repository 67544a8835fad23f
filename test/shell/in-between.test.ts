/** What happens between a person's step and its answer: the answer is about the file as it is by then, and reaches no other. */
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { numbered, temporaryFiles } from '../edit/window.ts';
import { shareApp } from '../harness.ts';
import { openIn, type ShellWindow } from './window.ts';

const app = shareApp();
const write = temporaryFiles();

/**
 * The numbers are out of order from the seventh row on (0, 7, 14, 21, 28, 35, 1), so ordering by
 * them moves rows.
 */
const table = (word: string, count: number) =>
  ['编号,数量', ...numbered(count).map((_, n) => `${word}${n},${(n * 7) % 41}`)].join('\n');

async function tableWindow(): Promise<Page> {
  const page = await app.open();
  await openIn(page, write(table('先', 3), '.csv'));
  await page.evaluate(() => (window as unknown as ShellWindow).__setOption('schema', 'on'));
  return page;
}

it('reads the header as it does the rows, whenever another window chooses an encoding', async () => {
  const [page, other] = [await tableWindow(), await app.open()];
  const first = (part: string) => page.locator(`${part}[data-col="0"]`).first().textContent();
  for (const ms of [0, 40, 80, 120, 160, 240]) {
    // The encoding is set for a path, so each round needs a file that has none yet.
    const file = write(table('新', 40), '.csv');
    await openIn(other, file);
    const opened = openIn(page, file);
    await other.waitForTimeout(ms);
    await other.evaluate((file) => window.koviReader.encoding.set(file, 'gbk'), file);
    await opened;
    const words = async () => [
      (await first('#table-head .col-head'))?.slice(0, 2),
      (await first('#text-view .cell'))?.slice(0, 1),
    ];
    // The UTF-8 bytes of 编号 begin E7 BC 96 E5, which GBK reads in pairs as 缂栧, and E6 96 of 新
    // gives 鏂. A header and rows read in different encodings never match both.
    await expect.poll(words, { message: `after ${ms} ms` }).toEqual(['缂栧', '鏂']);
  }
});

it('orders no other table than the one that is read again', async () => {
  const page = await tableWindow();
  const [ordered, next] = [write(table('大', 100_000), '.csv'), write(table('小', 40), '.csv')];
  // The order of 100,000 rows is asked for again by F5, and the next file comes at different
  // moments of that work.
  for (const ms of [75, 300, 600]) {
    await openIn(page, ordered);
    const head = page.locator('#table-head .col-head[data-col="1"]');
    await head.hover();
    await head.locator('.col-sort').click();
    await page.locator('#table-view-bar.on').waitFor();
    await page.keyboard.press('F5');
    await page.waitForTimeout(ms);
    await openIn(page, next);
    await page.getByText('小0', { exact: true }).waitFor();
    // Absence cannot be polled for, since it would hold at once. A late order gets this time to
    // show itself.
    await page.waitForTimeout(500);
    expect(await page.locator('#table-view-bar.on').count(), `after ${ms} ms`).toBe(0);
  }
});
