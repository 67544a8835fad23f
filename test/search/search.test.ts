import { appendFileSync, chmodSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import iconv from 'iconv-lite';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type App, launchWithWindow, removeFolder } from '../launch.ts';
import { closeWindow, type ShellWindow, settled, topLine } from '../shell/window.ts';

declare const window: ShellWindow;

let folder: string;
let app: App;
let page: Page;

beforeAll(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-search-'));
  const bin = path.join(folder, 'bin');
  mkdirSync(bin);
  // Whoever is asked for a name for a new file answers with this one.
  writeFileSync(path.join(bin, 'zenity'), `#!/bin/sh\necho "${target()}"\n`);
  chmodSync(path.join(bin, 'zenity'), 0o755);
  [app, page] = await launchWithWindow({ env: { PATH: `${bin}:${process.env.PATH}` } });
});
afterAll(async () => {
  await app.stop();
  await removeFolder(folder);
});

const target = () => path.join(folder, 'written.txt');

function write(name: string, content: string | Buffer): string {
  const file = path.join(folder, name);
  writeFileSync(file, content);
  return file;
}

async function open(file: string): Promise<void> {
  await page.evaluate((wanted) => window.__openByPath(wanted), file);
  await settled(page);
}

async function search(text: string): Promise<void> {
  await page.keyboard.press('Control+f');
  await page.locator('#text-search').fill(text);
}

const textOf = (selector: string, where = page) => expect.poll(() => where.locator(selector).textContent());
const currentMark = () => page.evaluate(() => window.__searchPanel.currentMark());

it('goes to the hit also for who presses Enter before the rest of the panel has come', async () => {
  await open(write('words.txt', `${'line\n'.repeat(300)}word\n`));
  await page.evaluate(() => {
    const field = document.querySelector<HTMLInputElement>('#text-search')!;
    field.value = 'word';
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
  });
  await page.locator('#text-view mark.hit.cur').waitFor();
});

it('finds every match of a log, shows the last one, and takes all their lines out', async () => {
  const lines = Array.from({ length: 70_000 }, (_, line) =>
    line % 7 ? `ERROR ${line} ERROR` : `info ${line}`,
  );
  const matching = lines.filter((line) => line.includes('ERROR'));
  await open(write('app.log', `${lines.join('\n')}\n`));
  const row = page.locator('.line[data-line="2"] .line-body');
  const widthOfText = () =>
    row.evaluate((row) => {
      const text = document.createRange();
      text.selectNodeContents(row);
      return text.getBoundingClientRect().width;
    });
  await row.waitFor();
  const unmarked = await widthOfText();
  await search('ERROR');
  await textOf('#side-hits').toBe('120000 条');
  await row.locator('mark').first().waitFor();
  expect(await widthOfText()).toBeCloseTo(unmarked, 1);

  await page.locator('#hit-list').evaluate((list) => list.scrollTo(0, list.scrollHeight));
  await page.locator('.hit-item[data-index="119999"]').click();
  await textOf('#text-hits').toBe('第 120000 / 120000 条');
  await expect.poll(currentMark).toMatchObject({ curCount: 1, text: 'ERROR', line: 70_000 });
  // The last row is the second match of its line.
  expect(await page.locator('.hit-item.on .hit-text').innerHTML()).toMatch(/hit">ERROR<.*hit cur">ERROR</);

  await page.locator('#text-extract').click();
  const extract = await app.nextPage();
  await textOf('#ex-count', extract).toBe('显示 50,000 / 共 60,000 行');
  expect(await extract.locator('#ex-rows .line').first().textContent()).toBe('2ERROR 1 ERROR');
  // The text size is one for all windows.
  const heightOfLine = () =>
    extract
      .locator('#ex-rows .line')
      .first()
      .evaluate((row) => row.clientHeight);
  const setSize = (size: string) => page.evaluate((size) => window.koviReader.prefs.set({ size }), size);
  const before = await heightOfLine();
  await setSize('large');
  await expect.poll(heightOfLine).toBeGreaterThan(before);
  await setSize('medium');
  await extract.keyboard.press('Control+s');
  await textOf('#ex-status', extract).toBe(`已保存 60,000 行到 ${target()}`);
  expect(readFileSync(target(), 'utf8')).toBe(`${matching.join('\n')}\n`);
  await extract.close();
});

it('shows the whole place in a small window, however many hits there are', async () => {
  await open(write('many.log', 'hit\n'.repeat(200_000)));
  await page.setViewportSize({ width: 560, height: 400 });
  await search('hit');
  await textOf('#side-hits').toBe('200000 条');
  await page.keyboard.press('Shift+Enter');
  await page.locator('#side-close').click();
  await textOf('#text-hits').toContain('第 200000');
  const place = page.locator('#text-pos');
  await expect.poll(() => place.textContent()).toMatch(/^第 199,\d+ 行 . 200,000 行$/);
  const { x, width } = (await place.boundingBox())!;
  expect(x + width).toBeLessThanOrEqual(560);
  await page.setViewportSize({ width: 1280, height: 800 });
});

it('goes through the matches of a filtered text, and leaves the field and its drawer with one Escape', async () => {
  await open(
    write(
      'steps.log',
      Array.from({ length: 900 }, (_, line) => `${line % 3 ? '' : 'third '}line`).join('\n'),
    ),
  );
  await search('third');
  await page.locator('#text-filter').click();
  await textOf('#text-status').toMatch(/^过滤「third」：300 \/ 900 行/);
  // Typed and asked for at once: the first match of the new word, not the second of the old one.
  await page.locator('#text-search').fill('ird line');
  await page.keyboard.press('Enter');
  for (let step = 0; step < 4; step++) await page.keyboard.press('ArrowDown');
  await textOf('#side-hits').toBe('第 5 / 300 条');
  await expect.poll(currentMark).toMatchObject({ text: 'ird line', line: 13 });
  await page.locator('#text-pos').click();
  await page.keyboard.type('500');
  await page.keyboard.press('Enter');
  await textOf('#text-pos').toMatch(/^第 502 行/);
  await page.locator('#text-filter').click();
  await textOf('#text-status').toMatch(/已取消过滤$/);

  await page.locator('#text-search').focus();
  await page.keyboard.press('Control+h');
  await expect.poll(() => page.locator('#replace-input').isVisible()).toBe(true);
  // Asked for again, the field is ready for other words.
  for (let press = 0; press < 2; press++) {
    await page.keyboard.press('Control+f');
    await page.keyboard.type('line');
    await expect.poll(() => page.locator('#text-search').inputValue()).toBe('line');
  }
  await page.keyboard.press('Escape');
  expect(await page.locator('#replace-input').isVisible()).toBe(false);
  expect(await page.evaluate(() => document.activeElement!.id)).toBe('text-view');
});

it('previews the only line that a replacement changes, and replaces in a copy', async () => {
  const text = `${'nothing here\r\n'.repeat(499)}the last line\r\n`;
  const file = write('one.txt', text);
  await open(file);
  await search('(l)(ast)');
  await page.keyboard.press('Alt+r');
  await textOf('#side-hits').toMatch(/^1 条/);
  await page.keyboard.press('Control+h');
  await page.locator('#replace-input').fill('$2$1');
  for (let round = 0; round < 5; round++) {
    await page.locator('#replace-preview').click();
    await textOf('#pv-summary').toBe('共 1 行、1 处 · 已列出 1 行');
    expect(await page.locator('.pv-item').textContent()).toBe('500the last linethe astl line');
    await page.keyboard.press('Escape');
  }
  await page.locator('#replace-all').click();
  await textOf('#text-status').toBe(`已替换 1 行 / 1 处 → ${target()}`);
  expect(readFileSync(target(), 'utf8')).toBe(text.replace('last', 'astl'));
  expect(readFileSync(file, 'utf8')).toBe(text);
  await page.locator('#mode-regex').click();
});

it('finds its way in formatted JSON, of which the file has one line', async () => {
  const items = Array.from({ length: 3000 }, (_, id) => ({ id, twins: [`n${id}`, `n${id}`] }));
  await open(write('answer.json', JSON.stringify(items)));
  await page.locator('#text-view').press('Control+j');
  await textOf('#text-pos').toMatch(/ 21,002 行$/);
  await search('n2024');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  await textOf('#side-hits').toBe('第 2 / 2 条');
  await textOf('#text-view .line:has(mark.cur)').toBe('14174      "n2024"');
  // There and back, the hit is where the reader is.
  for (const rows of [1, 21_002]) {
    await page.locator('#text-view').press('Control+j');
    await textOf('#text-pos').toMatch(new RegExp(` ${rows.toLocaleString('en')} 行$`));
  }
  await textOf('#text-view .line:has(mark.cur)').toBe('14174      "n2024"');
  await page.locator('#text-view').press('Control+j');
});

it('leads to each hit of a long value in formatted JSON', async () => {
  const text = Array.from({ length: 40 }, (_, n) => `item ${n}${' and more'.repeat(60)}`).join();
  await open(write('value.json', JSON.stringify({ id: 1, text })));
  await page.locator('#text-view').press('Control+j');
  await textOf('#text-pos').toMatch(/ 4 行$/);
  await search('item');
  for (const hit of [39, 38, 37]) {
    await page.keyboard.press('Shift+Enter');
    const shown = () =>
      page.evaluate(() => {
        const mark = document.querySelector('#text-view mark.cur');
        const { left = -1, right = 0 } = mark?.getBoundingClientRect() ?? {};
        return left > 0 && right < innerWidth ? Number.parseInt(mark!.nextSibling!.textContent!, 10) : null;
      });
    await expect.poll(shown).toBe(hit);
  }
  await page.locator('#text-view').press('Control+j');
});

it('keeps the window alive with an expression that never ends on lines far below', async () => {
  const lines = Array.from({ length: 3000 }, (_, line) =>
    line < 2000 ? `aab ${line}` : `${'a'.repeat(60)}! ${line}`,
  );
  await open(write('endless.log', lines.join('\n')));
  await page.locator('#mode-regex').click();
  // Half of an expression has been looked for nowhere.
  await search('(a+');
  await textOf('#query-error').toContain('正则有误');
  await textOf('#hit-empty strong').toBe('还没有搜索');
  await search('(a+)+b');
  await textOf('#side-hits').toMatch(/^500\+ 条/);
  await textOf('#text-view mark >> nth=0').toBe('aab');
  await page.locator('#text-view').press('End');
  await textOf('#text-view').toContain('! 2999');
  await page.locator('#mode-regex').click();
});

it('reads a garbled text rightly in every window, at the same line and with the same search', async () => {
  const lines = Array.from({ length: 3000 }, (_, line) => `第 ${line} 行：連接超時，正在重試 timeout`);
  const bytes = Buffer.from(iconv.encode(lines.join('\n'), 'big5'));
  const file = write('big5.txt', bytes);
  await open(file);
  await page.evaluate(() => window.__encoding.set('latin1'));
  await page.evaluate(() => window.koviReader.window.open({ kind: 'empty' }));
  const other = await app.nextPage();
  await other.evaluate((wanted) => window.__openByPath(wanted), file);
  await settled(other);
  await page.evaluate(() => window.__textView.gotoLine(1000));
  await search('timeout');
  await textOf('#side-hits').toBe('3000 条');

  await page.locator('#text-encoding').click();
  await page.locator('.enc-item', { hasText: /^Big5/ }).click();
  await expect.poll(() => topLine(page)).toBe(`1001 1001${lines[1000]}`);
  await textOf('#text-encoding').toBe('Big5（繁体中文）');
  await expect.poll(() => topLine(other)).toBe(`1 1${lines[0]}`);
  await textOf('#side-hits').toMatch(/^3000 条/);
  await textOf('.hit-item .hit-text >> nth=0').toContain('連接超時');
  expect(readFileSync(file).equals(bytes)).toBe(true);

  // Another window reads lines that another program has inserted: the matches are those of now.
  writeFileSync(file, Buffer.concat([Buffer.from('timeout\n'), bytes]));
  await other.keyboard.press('F5');
  await textOf('#side-hits').toMatch(/^3001 条/);

  // What two windows keep is kept in both.
  for (const [where, text] of [
    [page, 'one'],
    [other, 'two'],
  ] as const) {
    await where.keyboard.press('Control+f');
    await where.locator('#text-search').fill(text);
    await where.locator('#toggle-marks').click();
    await where.locator('#mark-add').click();
    await where.keyboard.press('Enter');
  }
  const marks = () => page.locator('.mark-apply').allTextContents();
  await expect.poll(marks).toEqual(['two', 'one']);
  await other.close();
});

it('asks before a window closes what becomes of the note on a keyword that is being written', async () => {
  const file = write('closed.txt', 'timeout');
  await page.evaluate((path) => window.koviReader.window.open({ kind: 'file', path }), file);
  const other = await app.nextPage();
  await settled(other);
  await other.keyboard.press('Control+f');
  await other.locator('#text-search').fill('timeout');
  await other.locator('#toggle-marks').click();
  await other.locator('#mark-add').click();
  await other.keyboard.type('超时');
  await closeWindow(other);
  await other.getByText('正在写的关键词备注未保存').waitFor();
  const closed = other.waitForEvent('close');
  await other.locator('#unsaved-dialog').getByText('保存', { exact: true }).click();
  await closed;
  const kept = () => page.evaluate(() => localStorage.getItem('kovi-reader:keywords'));
  await expect.poll(kept).toContain('"note":"超时"');
});

it('leads from the settings to the encodings, every time', async () => {
  await open(write('settings.txt', 'text'));
  for (let time = 0; time < 2; time++) {
    await page.evaluate(() => document.querySelector<HTMLElement>('#btn-settings')!.click());
    await page.locator('#settings-overlay').getByText('此文件', { exact: true }).first().click();
    await page.locator('#settings-overlay').getByText('编码与结构', { exact: true }).first().click();
    await page.locator('#fe-open-encoding').click();
    await page.locator('#enc-popover').waitFor();
    await page.keyboard.press('Escape');
    await page.locator('#enc-popover').waitFor({ state: 'hidden' });
  }
});

it('searches for whole words of an input method, and leaves it the keyboard when a chip is pressed', async () => {
  await open(write('words.txt', '雪\nxue\nxue'));
  await search('');
  const client = await page.context().newCDPSession(page);
  await client.send('Input.imeSetComposition', { text: 'xue', selectionStart: 3, selectionEnd: 3 });
  await page.waitForTimeout(500);
  expect(await page.locator('#side-hits').textContent()).toBe('');
  await client.send('Input.insertText', { text: '雪' });
  await textOf('#side-hits').toMatch(/^1 条/);
  await page.locator('#mode-regex').click();
  await page.keyboard.type('|x');
  await textOf('#side-hits').toMatch(/^3 条/);
  await page.locator('#mode-regex').click();
});

it('finds what is appended to a log, also the rest of a line, and goes on to it', async () => {
  const file = write('growing.log', `${'start\n'.repeat(200)}FAT`);
  await open(file);
  await search('FATAL');
  await textOf('#hit-empty strong').toBe('没有找到「FATAL」');
  appendFileSync(file, 'AL fir');
  await textOf('#side-hits').toBe('1 条');
  await textOf('.hit-text').toBe('FATAL fir');
  appendFileSync(file, 'st\n');
  await textOf('.hit-text').toBe('FATAL first');
  await page.keyboard.press('Enter');
  await expect.poll(currentMark).toMatchObject({ text: 'FATAL', line: 201 });
  appendFileSync(file, `${'info\n'.repeat(50)}FATAL FATAL\n${'FATAL\n'.repeat(600)}`);
  await textOf('#side-hits').toBe('第 1 / 603 条');
  await page.keyboard.press('Enter');
  await expect.poll(currentMark).toMatchObject({ text: 'FATAL', line: 252 });
  writeFileSync(file, 'another FATAL\n');
  await textOf('#side-hits').toBe('第 2 / 603+ 条');
});

it('goes to what is appended also while only the matching lines show', async () => {
  const file = write('filtered.log', 'WARN 1\ninfo\n');
  await open(file);
  await search('WARN');
  await textOf('#side-hits').toMatch(/^1 条/);
  await page.locator('#text-filter').click();
  await textOf('#text-pos').toContain('过滤后 1/1');
  appendFileSync(file, 'info\nWARN 2\n');
  await textOf('#side-hits').toMatch(/^2 条/);
  await page.locator('#text-search').press('Shift+Enter');
  await expect.poll(currentMark).toMatchObject({ text: 'WARN', line: 4 });
  await page.locator('#text-filter').click();
});

it('closes the preview of a replacement with Escape, whatever has the keyboard, and nothing behind it', async () => {
  await open(write('replaced.txt', 'old\n'.repeat(250)));
  await search('old');
  const preview = page.locator('#replace-preview');
  if (!(await preview.isVisible())) await page.locator('#text-search').press('Control+h');
  await preview.click();
  const more = page.locator('#pv-more');
  await expect.poll(() => page.locator('.pv-item').count()).toBeGreaterThan(199);
  if (await more.isVisible()) await more.click();
  await more.waitFor({ state: 'hidden' });
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  await page.keyboard.press('Escape');
  await page.locator('#preview-overlay').waitFor({ state: 'hidden' });
  expect(await page.locator('#side-panel').isVisible()).toBe(true);
});
