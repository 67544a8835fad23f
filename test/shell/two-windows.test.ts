/** Several windows of one application: what one does with a file, and what the others make of it. */
import { appendFileSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { removeFolder, shareApp } from '../harness.ts';
import { comesTo, type ShellWindow } from './window.ts';

const app = shareApp();
let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-windows-'));
});
afterAll(() => removeFolder(folder));

/**
 * Numbers run from 1, and no newline follows the last line, so text appended to such a file
 * continues that line.
 */
const lines = (count: number, text: string) =>
  Array.from({ length: count }, (_, i) => `${text} ${i + 1}`).join('\n');

/**
 * The source text of `work` is evaluated in the page, so it may use its parameter and literals but
 * no variable of the test. Calls that need a path go through `page.evaluate` with an argument
 * instead.
 */
const inShell = <Result>(page: Page, work: (shell: ShellWindow) => Result) =>
  page.evaluate(`(${work})(window)`) as Promise<Awaited<Result>>;

/** A file that a window shows already is opened there, unless another window asks for it itself. */
async function twoWindows(file: string): Promise<[Page, Page]> {
  const [one, two] = [await app.open(file), await app.open()];
  await two.evaluate((file) => (window as unknown as ShellWindow).__openByPath(file), file);
  return [one, two];
}

it('never mixes old and new lines after another window has read a changed file again', async () => {
  const file = path.join(folder, 'a.log');
  writeFileSync(file, lines(1000, 'old'));
  const [one, two] = await twoWindows(file);
  await inShell(two, (shell) => shell.__textView.gotoLine(499));
  // Of the numbers 1 to 1000, 181 contain a 0; of 1 to 2000 it is 452. The count awaited below
  // therefore shows that the filter ran again over the new lines.
  await inShell(two, (shell) => shell.__textView.applyFilter('0'));
  await comesTo(two, 'old 500');

  writeFileSync(file, lines(2000, 'new'));
  await inShell(one, (shell) => shell.__fileChange.refresh());
  await comesTo(two, 'new 500');
  await two.getByText(/第 500 行（过滤后 \d+\/452）/).waitFor();
  await two.getByText('文件已在外部修改').waitFor();
  // The window that read the file again itself has nothing to be told; only the other one shows
  // the notice.
  expect(await inShell(one, (shell) => shell.__fileChange.barShown())).toBe(false);

  // The only line of the file is thousands of rows: the reader stays at his own, in both windows.
  const json = path.join(folder, 'b.json');
  // One line on disk becomes 12,002 rows: two brackets and three rows for each of 4000 objects.
  // `gotoLine` counts from 0, so 8000 is row 8001, the name row of object 2667.
  const write = (name: string) => writeFileSync(json, JSON.stringify(Array(4000).fill({ name })));
  write('old');
  for (const page of [one, two]) {
    await page.evaluate((json) => (window as unknown as ShellWindow).__openByPath(json), json);
    // The mode is remembered for the file, whichever window chose it.
    if (page === one) await page.locator('#text-view').press('Control+j');
    await page.getByText(/ 12,002 行$/).waitFor();
    await inShell(page, (shell) => shell.__textView.gotoLine(8000));
  }
  write('new');
  await inShell(one, (shell) => shell.__fileChange.refresh());
  for (const page of [one, two]) await comesTo(page, '8001    "name": "new"');
});

it('filters again when another window chooses an encoding, in which other lines match', async () => {
  const file = path.join(folder, 'a.txt');
  // Read as latin1, the bytes of '雪' become other characters, so the 500 matches fall to none and
  // must return with utf8. The filter itself is set once and not touched again.
  writeFileSync(file, `${lines(500, '雪')}\n${lines(500, 'snow')}`);
  const [one, two] = await twoWindows(file);
  await inShell(two, (shell) => shell.__textView.applyFilter('雪'));
  await two.getByText('（过滤后 1/500）').waitFor();
  const read = (encoding: 'latin1' | 'utf8') =>
    one.evaluate(([file, encoding]) => window.koviReader.encoding.set(file, encoding), [
      file,
      encoding,
    ] as const);
  await read('latin1');
  await two.getByText('没有匹配的行').first().waitFor();
  await read('utf8');
  await two.getByText('（过滤后 1/500）').waitFor();
});

it('can show whatever a filter finds in a log that has grown since, and counts it in every window', async () => {
  const file = path.join(folder, 'growing.log');
  writeFileSync(file, lines(300, 'early'));
  const [one, two] = await twoWindows(file);
  await comesTo(one, 'early 1');
  appendFileSync(file, ` and whole\n${lines(300, 'late')}`);
  // Every line has an 'e', so the last match is the last line of the grown file.
  await inShell(one, (shell) => shell.__textView.applyFilter('e'));
  await one.locator('#text-view').press('End');
  await one.getByText('late 300', { exact: true }).waitFor();
  for (const page of [one, two])
    await page
      .getByText(/ 600 行$/)
      .first()
      .waitFor();
  await two.locator('#text-view').press('End');
  await two.getByText('late 300', { exact: true }).waitFor();
  await inShell(two, (shell) => shell.__textView.gotoLine(290));
  await two.getByText('early 300 and whole', { exact: true }).waitFor();
});
