/** One file in two windows: what a person makes of it in one holds in the other, and nothing there is out of date. */
import { readFileSync, utimesSync, writeFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { edit, numbered, save, saying, temporaryFiles } from '../edit/window.ts';
import { settled as drawn } from '../fog/browser.ts';
import { shareApp } from '../harness.ts';
import { editCell, openIn, readAs, type ShellWindow } from './window.ts';

const app = shareApp();
const write = temporaryFiles();

/**
 * The first window starts with the file, the second starts empty and is then led to it, so both
 * work on one path. The tuple keeps that order, and the tests rely on it when they name the
 * windows.
 */
async function openTwice(file: string): Promise<readonly [Page, Page]> {
  const windows = [await app.open(file), await app.open()] as const;
  await openIn(windows[1], file);
  return windows;
}

/**
 * The callback runs in the page and sees nothing of this module, so the option travels as one
 * serialized array and is spread again there.
 */
const setOption = (page: Page, ...option: Parameters<ShellWindow['__setOption']>) =>
  page.evaluate((option) => (window as unknown as ShellWindow).__setOption(...option), option);

it('keeps cleared fog on its words, and tells who edits at once, when another window saves', async () => {
  const file = write(`${numbered(300).join('\n')}\n`);
  const [reader, writer] = await openTwice(file);
  await setOption(reader, 'fog', 'on');
  /** The letters that can be read, behind the line in which they stand. */
  const cleared = () =>
    reader.locator('#text-view .line-body').evaluateAll((lines) =>
      lines.flatMap(({ textContent, childNodes }) => {
        // Only text that hangs directly in the line body counts as readable; text inside a child
        // element is taken as veiled. A line without such text gives an empty array, which flatMap
        // drops.
        const clear = [...childNodes].filter((part) => part instanceof Text);
        return clear.length > 0 ? `${textContent}: ${clear.map(({ data }) => data).join()}` : [];
      }),
    );
  const passOver = async (line: number) => {
    const row = reader.locator(`.line[data-line="${line}"]`);
    for (const x of [80, 180]) await row.hover({ position: { x, y: 5 } });
    await drawn(reader);
  };
  await passOver(9);
  // An entry holds the text of its line and no line number, so the list can come out equal even
  // when lines that the writer inserts shift the rows.
  const words = await cleared();
  expect(words.join()).toContain('line 8: ');
  await edit(writer);
  await writer.keyboard.type('two\nlines\n');
  // The fog of the first pass has to be stored before the second pass begins, so that `words` does
  // not depend on how soon the save comes.
  const isStored = () => reader.evaluate((file) => window.koviReader.project.loadFog(file), file);
  await expect.poll(isStored).toBeTruthy();
  await passOver(16);
  // What is cleared in the moment of the save may be veiled again, but stands nowhere else.
  const late = (await cleared()).filter((line) => !words.includes(line));
  // Whole entries are compared: a late line may be there or not, but clear letters that had
  // slipped to another line would make an entry that `late` does not hold, and the comparison
  // would fail.
  const clearedBefore = async () => (await cleared()).filter((line) => !late.includes(line));
  await save(writer);
  await reader.locator('.line', { hasText: 'two' }).waitFor();
  const moved = { message: 'the words that were clear before another window saved' };
  await expect.poll(clearedBefore, moved).toEqual(words);

  // The reader has its editor open, with nothing typed, when the second save comes. It must report
  // that save there, and the same words must be clear once the editor is left.
  await edit(reader, 20);
  await writer.keyboard.type('more\n');
  await save(writer);
  const state = { message: 'what the editor says once another window has saved' };
  await expect.poll(() => saying(reader, 'dirty-state'), state).toContain('磁盘已被其他窗口更新');
  await reader.keyboard.press('Escape');
  await reader.locator('#edit-view').waitFor({ state: 'hidden' });
  await expect.poll(clearedBefore, moved).toEqual(words);
});

it('names no sort that does not hold, and reads header and rows alike, whatever another window does', async () => {
  // 41 is prime, so the 40 amounts all differ, and in the file they do not simply rise: factor 7
  // gives 0, 7, … 35, 1 and factor 5 gives 0, 5, … 40, 4. A sorted view can therefore be told from
  // an unsorted one.
  const table = (word: string, factor: number) =>
    ['编号,数量', ...numbered(40).map((_, n) => `${word}${n},${(n * factor) % 41}`)].join('\n');
  const file = write(table('旧的', 7), '.csv');
  const [reader, writer] = await openTwice(file);
  for (const page of [reader, writer]) await setOption(page, 'schema', 'on');
  const column = (col: number) => reader.locator(`#text-view .cell[data-col="${col}"]`).allTextContents();
  /** Of which table the rows are, and whether they stand as the bar says, or else as in the file. */
  const rows = async () => {
    // The columns are read one after the other, so a redraw in between can give a mixed picture;
    // the caller polls until it settles.
    const [names, amounts] = [await column(0), await column(1)];
    const isNamed = await reader.locator('#table-view-bar').isVisible();
    // With the bar visible the amounts must rise. Without it the numbers in the names must, which
    // is the order of the file: '旧的12' loses its two-character word and gives 12.
    const values = isNamed ? amounts.map(Number) : names.map((name) => Number(name.slice(2)));
    const isInOrder = values.every((value, at) => at === 0 || value >= values[at - 1]!);
    return { table: names[0]?.slice(0, 2), isInOrder };
  };
  const head = reader.locator('#table-head .col-head[data-col="1"]');
  await head.hover();
  await head.locator('.col-sort').click();
  await reader.getByText('排序：数量 升序').waitFor();
  await editCell(writer.locator('.line[data-line="4"] .cell[data-col="1"]'));
  // The amounts in the file end at 40, so a 99 in the reader can only come from this edit.
  await writer.keyboard.type('99');
  await writer.keyboard.press('Enter');
  await writer.keyboard.press('Control+s');
  await expect.poll(() => column(1), { message: 'a cell that another window has saved' }).toContain('99');

  writeFileSync(file, table('新的', 5));
  await writer.keyboard.press('Control+r');
  const order = { message: 'rows in the order that the bar names, once another window has read them anew' };
  await expect.poll(rows, order).toEqual({ table: '新的', isInOrder: true });

  await readAs(writer, 'GBK');
  const words = async () => [(await head.textContent())!.slice(0, 3), (await column(0))[0]!.slice(0, 3)];
  // Reads the UTF-8 bytes of a text as GBK, as the window does with the file. Both words have 6
  // bytes and so become 3 characters, which is why `words` cuts at 3; the number behind the name
  // falls away too.
  const asGbk = (text: string) => new TextDecoder('gbk').decode(new TextEncoder().encode(text));
  const alike = { message: 'header and rows in the encoding that another window has chosen' };
  await expect.poll(words, alike).toEqual([asGbk('数量'), asGbk('新的')]);
});

it('saves a cell into its own row or not at all, and shows what another window has saved beside it', async () => {
  const rows = ['名,值', ...Array.from({ length: 12 }, (_, n) => (n % 2 === 0 ? `行${n},` : ','))];
  const text = (lines: readonly string[]) => `${lines.join('\n')}\n`;
  const file = write(text(rows), '.csv');
  const [one, two] = await openTwice(file);
  for (const page of [one, two]) await setOption(page, 'schema', 'on');
  const cell = (page: Page, line: number, col = 1) =>
    page.locator(`.line[data-line="${line}"] .cell[data-col="${col}"]`);
  const change = async (page: Page, line: number, value: string, col?: number) => {
    await editCell(cell(page, line, col));
    await page.keyboard.type(value);
    await page.keyboard.press('Enter');
  };
  const isSaved = (page: Page) =>
    expect.poll(() => page.locator('#text-status').textContent()).toMatch(/^已保存/);
  const isRefused = async (page: Page) => {
    await page.locator('.page-dialog').getByText('文件已被其他程序修改 —— ').waitFor();
    await page.keyboard.press('Escape');
  };

  // A row that was saved here is changed there, while another one is unsaved here.
  await change(one, 3, 'a');
  await one.keyboard.press('Control+s');
  await isSaved(one);
  await change(one, 5, 'b');
  await cell(two, 3).getByText('a').waitFor();
  await change(two, 3, 'c');
  await two.keyboard.press('Control+s');
  await cell(one, 3).getByText('c').waitFor();
  // Only the name changes here, and the value must be the 'c' of the other window. A row built on
  // the 'a' that this window saved earlier would be written as 'd,a' and undo the other's work.
  await change(one, 3, 'd', 0);
  expect(await cell(one, 3).textContent()).toBe('c');
  await one.keyboard.press('Control+s');
  await isSaved(one);
  const saved = rows.with(2, 'd,c').with(4, ',b');
  expect(readFileSync(file, 'utf8')).toBe(text(saved));

  // All rows move, and where the empty one stood there is another.
  await change(one, 9, 'lost');
  const moved = saved.toSpliced(1, 0, '新,', ',');
  writeFileSync(file, text(moved));
  await two.keyboard.press('Control+r');
  await cell(two, 2, 0).getByText('新').waitFor();
  await change(two, 13, 'e');
  await two.keyboard.press('Control+s');
  await isSaved(two);
  await one.keyboard.press('Control+s');
  await isRefused(one);
  expect(readFileSync(file, 'utf8')).toBe(text(moved.with(12, `${moved[12]}e`)));

  // So it is with a value that is still being typed when they move.
  await one.keyboard.press('Control+z');
  await one.keyboard.press('Control+r');
  await cell(one, 13).getByText('e').waitFor();
  await editCell(cell(one, 11));
  await one.keyboard.type('lost');
  const before = moved.with(12, `${moved[12]}e`).toSpliced(1, 0, '又,', ',');
  writeFileSync(file, text(before));
  await two.keyboard.press('Control+r');
  await cell(one, 2, 0).getByText('又').waitFor();
  await one.waitForTimeout(500);
  // The value is confirmed only now, after the rows have moved, so the row must be the one meant
  // when the cell was opened.
  await one.keyboard.press('Enter');
  await one.keyboard.press('Control+s');
  await isRefused(one);
  expect(readFileSync(file, 'utf8')).toBe(text(before));
});

it('leaves open the cell that is being typed when another window saves a file that was only touched', async () => {
  const file = write(`名,值\n${'行,\n'.repeat(300)}`, '.csv');
  const [one, two] = await openTwice(file);
  for (const page of [one, two]) await setOption(page, 'schema', 'on');
  const cell = (page: Page, line: number) => page.locator(`.line[data-line="${line}"] .cell[data-col="1"]`);
  const text = one.locator('#text-view');
  await one.evaluate(() => (window as unknown as ShellWindow).__textView.gotoLine(100 as never));
  await cell(one, 110).waitFor();
  // The row at the top is cut.
  await text.evaluate((text) => text.scrollBy(0, 9));
  await editCell(cell(one, 110));
  await one.keyboard.type('first');
  await one.keyboard.press('Enter');
  await one.keyboard.press('Control+s');
  await expect.poll(() => one.textContent('#text-status')).toContain('已保存');

  await editCell(cell(two, 5));
  await two.keyboard.type('theirs');
  await two.keyboard.press('Enter');
  await editCell(cell(one, 112));
  await one.keyboard.type('se');
  const place = await text.evaluate((text) => text.scrollTop);
  // Sets both file times to one second after the epoch and leaves the content alone, so the time
  // changes though no row does.
  utimesSync(file, 1, 1);
  await two.keyboard.press('Control+s');
  await expect.poll(() => two.textContent('#text-status')).toContain('已保存');
  await drawn(one);
  // The word is split around the other window's save: 'second' comes out whole only if the input
  // kept its text and its focus.
  await one.keyboard.type('cond');
  expect(await one.locator('#ce-input:focus').inputValue()).toBe('second');
  expect(await text.evaluate((text) => text.scrollTop)).toBe(place);

  await one.keyboard.press('Enter');
  for (const _ of ['second', 'first']) await one.keyboard.press('Control+z');
  await expect.poll(() => cell(one, 112).textContent()).toBe('');
  expect(await cell(one, 110).textContent()).toBe('');
});

it('saves what is typed between two saves of another window, however long a table takes to be read', async () => {
  const file = write(`名,值\n${'行,\n'.repeat(150_000)}`, '.csv');
  const [one, two] = await openTwice(file);
  for (const page of [one, two]) {
    await setOption(page, 'schema', 'on');
    await page.locator('#table-head.on').waitFor();
  }
  // As soon as the table was read after the first one.
  const typed = one.evaluate(async () => {
    // All this runs inside the page, since round trips from the test could miss the short time
    // between the two saves. It must be started before them and awaited after: `before` is the
    // description that the first save replaces, and the loop ends only when another object stands
    // there.
    const { __table: table } = window as unknown as ShellWindow;
    const before = table.desc;
    while (table.desc === before) await new Promise((resolve) => setTimeout(resolve));
    const cell = document.querySelector('.line[data-line="8"] .cell[data-col="1"]')!;
    cell.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }));
    await new Promise((resolve) => setTimeout(resolve, 20));
    document.execCommand('insertText', false, 'mine');
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  });
  await two.evaluate(async (path) => {
    for (const row of [3, 4]) await window.koviReader.table.saveCells(path, [{ row, line: '行,x' }], null);
  }, file);
  await typed;
  await one.evaluate((path) => window.koviReader.table.describe(path), file);
  expect(await one.evaluate(() => (window as unknown as ShellWindow).__table.save())).toBe(true);
  expect(readFileSync(file, 'utf8')).toContain('mine');
});
