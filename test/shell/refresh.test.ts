// Two windows on one file: what one of them does to read it again changes nothing in how the other one shows it.
import { appendFileSync, mkdtempSync, renameSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { removeFolder, shareApp } from '../harness.ts';
import { openIn, readAs, type ShellWindow, settled } from './window.ts';

const app = shareApp();
let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-refresh-'));
});
afterAll(() => removeFolder(folder));

async function twoWindows(name: string, text: string): Promise<[Page, Page, (text: string) => void]> {
  const file = path.join(folder, name);
  const write = (text: string) => writeFileSync(file, text);
  write(text);
  const [one, two] = [await app.open(file), await app.open()];
  await openIn(two, file);
  for (const page of [one, two]) await settled(page);
  return [one, two, write];
}

/** All by which a person would notice that the window is another's. */
const look = (page: Page) =>
  page.evaluate(() => {
    const { __textView: view } = window as unknown as ShellWindow;
    const document_ = document.querySelector<HTMLElement>('#markdown-view:not([hidden])');
    const host = document_ ?? view.host;
    const { top } = host.getBoundingClientRect();
    const first = [...host.querySelectorAll(document_ ? '[data-source-line]' : '.line')].find(
      (row) => row.getBoundingClientRect().bottom > top + 4,
    )!;
    return {
      mode: view.viewMode,
      options: view.options,
      text: first.textContent.slice(0, 20),
      offset: Math.round(first.getBoundingClientRect().top - top),
      panel: document.querySelector('.side-tab.on')?.textContent,
      isPanelOpen: document.body.classList.contains('side-open'),
    };
  });

const refresh = async (page: Page) => {
  await page.evaluate(() => (window as unknown as ShellWindow).__fileChange.refresh());
  await settled(page);
};

const paragraphs = (word: string) =>
  Array.from({ length: 300 }, (_, i) => `${i + 1} ${word}${'雪下了一夜，灯火未眠。'.repeat(120)}`).join('\n');

describe('a refresh', () => {
  it('keeps place, look and panel of the window that asks for it, and of the other one', async () => {
    const [one, two, write] = await twoWindows('a.txt', paragraphs('旧'));
    await one.evaluate(() => (window as unknown as ShellWindow).__switchPreset('read'));
    await one.keyboard.press('Control+f');
    await one.evaluate(() => (window as unknown as ShellWindow).__textView.gotoLine(120));
    await one.locator('#text-view').hover();
    await one.mouse.wheel(0, 330);
    await settled(one);
    await two.evaluate(() => (window as unknown as ShellWindow).__textView.gotoLine(40));
    await settled(two);
    const before = [await look(one), await look(two)];
    expect(before[0]).toMatchObject({ isPanelOpen: true, options: { typeface: 'serif' } });
    expect(before[0]!.offset).toBeLessThan(-100);
    await refresh(two);
    await refresh(one);
    expect([await look(one), await look(two)]).toEqual(before);

    write(paragraphs('新'));
    await refresh(two);
    const renewed = before.map((each) => ({ ...each, text: each.text.replace('旧', '新') }));
    await expect.poll(async () => [await look(one), await look(two)]).toEqual(renewed);
  });

  it('leaves one window its rendered document, until the new one is there, and the other its source', async () => {
    const source = (word: string) => paragraphs(word).replaceAll('\n', '\n\n');
    const [one, two, write] = await twoWindows('a.md', source('旧'));
    await one.keyboard.press('Control+m');
    await one.locator('#markdown-view').waitFor();
    await one.evaluate(() => (window as unknown as ShellWindow).__textView.gotoLine(240));
    await one.mouse.move(600, 400);
    await one.mouse.wheel(0, 130);
    await two.evaluate(() => (window as unknown as ShellWindow).__textView.gotoLine(40));
    for (const page of [one, two]) await settled(page);
    const before = [await look(one), await look(two)];
    expect(before.map(({ mode }) => mode)).toEqual(['markdown', 'plain']);
    await one.evaluate(() => {
      const view = document.querySelector<HTMLElement>('#markdown-view')!;
      new MutationObserver(() => {
        if (view.hidden || view.textContent === '') document.body.dataset.blank = 'yes';
      }).observe(view, { childList: true, subtree: true, attributes: true });
    });
    await refresh(one);
    await refresh(two);
    expect([await look(one), await look(two)]).toEqual(before);
    write(source('新'));
    await refresh(two);
    await expect.poll(async () => (await look(one)).text).toContain('新');
    const renewed = before.map((each) => ({ ...each, text: each.text.replace('旧', '新') }));
    expect([await look(one), await look(two)]).toEqual(renewed);
    expect(await one.evaluate(() => document.body.dataset.blank)).toBeUndefined();
  });

  it('is none when another window saves: the text stays where it is, under its new numbers', async () => {
    const [one, two] = await twoWindows('saved.txt', paragraphs('旧'));
    await one.evaluate(() => (window as unknown as ShellWindow).__switchPreset('read'));
    await one.evaluate(() => (window as unknown as ShellWindow).__textView.gotoLine(120));
    await one.locator('#text-view').hover();
    await one.mouse.wheel(0, 330);
    await settled(one);
    const before = await look(one);
    expect(before.offset).toBeLessThan(-100);
    await two.keyboard.press('Control+e');
    await two.locator('#edit-input:focus:read-write').waitFor();
    await two.keyboard.type('一\n二\n');
    await two.keyboard.press('Control+s');
    await one.getByText('文件已在另一个窗口保存').waitFor();
    const moved = { ...before, text: before.text.replace(/^121/, '123') };
    await expect.poll(() => look(one)).toEqual(moved);
    await two.keyboard.press('Control+e');
  });

  it('is none for filtered lines and found ones either: they only get their new numbers', async () => {
    const lines = Array.from({ length: 900 }, (_, i) => `line ${i + 1}`);
    const [one, two] = await twoWindows('found.txt', lines.join('\n'));
    await one.keyboard.press('Control+f');
    await one.locator('#text-search').fill('7');
    await one.locator('#text-filter').click();
    await one.getByText('（过滤后 1/252）').waitFor();
    await one.evaluate(() => (window as unknown as ShellWindow).__textView.gotoLine(60));
    await settled(one);
    const { text } = await look(one);
    const found = () => one.locator('.hit-item').allTextContents();
    const expected = (added: number) =>
      ['7', '17', '27', '37'].map((line) => `${Number(line) + added}line ${line}`);
    await expect.poll(async () => (await found()).slice(0, 4)).toEqual(expected(0));

    await two.keyboard.press('Control+e');
    for (const added of [1, 2, 3]) {
      await two.locator('#edit-input:focus:read-write').waitFor();
      await two.keyboard.type('new\n');
      await two.keyboard.press('Control+s');
      await expect.poll(async () => (await found()).slice(0, 4)).toEqual(expected(added));
      const [line] = /\d+$/.exec(text)!;
      await expect.poll(async () => (await look(one)).text).toBe(`${Number(line) + added}line ${line}`);
    }
    await two.keyboard.press('Control+e');
  });

  it('asks again for the lines that match', async () => {
    const lines = (word: string) => Array.from({ length: 900 }, (_, i) => `${word} ${i + 1}`).join('\n');
    const [one, two, write] = await twoWindows('b.log', lines('old'));
    await one.keyboard.press('Control+f');
    await one.locator('#text-search').fill('7');
    await one.locator('#text-filter').click();
    await one.getByText('（过滤后 1/252）').waitFor();
    await one.evaluate(() => (window as unknown as ShellWindow).__textView.gotoLine(100));
    await one.getByText('（过滤后 101/252）').waitFor();
    await refresh(one);
    await one.getByText('（过滤后 101/252）').waitFor();
    write(lines('new'));
    await refresh(two);
    await expect.poll(async () => (await look(one)).text).toContain('new');
    await one.getByText('（过滤后 101/252）').waitFor();
    await one.locator('#text-filter').click();
    await one.getByText('/ 900 行').waitFor();

    // Another file is found at the path, but not read: no match can be looked for there, and the old lines show whole.
    await one.locator('#text-filter').click();
    await one.getByText('/252）').waitFor();
    const file = path.join(folder, 'b.log');
    writeFileSync(`${file}~`, 'another');
    renameSync(`${file}~`, file);
    await two.evaluate((file) => window.koviReader.bigfile.extend(file), file);
    await one.locator('#text-pos', { hasText: '/ 900 行' }).waitFor();
  });

  it('chooses no lines again where a person has just taken the filter off', async () => {
    const lines = (word: string) =>
      Array.from({ length: 1_000_000 }, (_, i) => `${word} ${i + 1}`).join('\n');
    const [one, two, write] = await twoWindows('long.log', lines('old'));
    await one.keyboard.press('Control+f');
    await one.locator('#text-search').fill('7');
    await one.locator('#text-filter').click();
    await one.getByText('过滤后').waitFor();
    write(lines('new'));
    const isOff = one.evaluate(async () => {
      const { __textView: view } = window as unknown as ShellWindow;
      while (!view.areRowsOld) await new Promise((resolve) => setTimeout(resolve, 1));
      document.getElementById('text-filter')!.click();
    });
    await refresh(two);
    await isOff;
    await one.getByText('/ 1,000,000 行').waitFor();
    await refresh(one);
    await one.getByText('/ 1,000,000 行').waitFor();
  });

  it('sorts a table as before', async () => {
    const table = (city: string) =>
      ['id,city,amount', ...Array.from({ length: 200 }, (_, i) => `${i},${city},${(i * 37) % 200}`)].join(
        '\n',
      );
    const [one, two, write] = await twoWindows('c.csv', table('Wien'));
    await one.locator('#table-head .col-head[data-col="2"]').hover();
    await one.locator('#table-head .col-sort[data-col="2"]').click();
    await one.getByText('排序：amount 升序').waitFor();
    const first = () => one.locator('#text-view .cell[data-col="2"]').first().textContent();
    expect(await first()).toBe('0');
    await refresh(one);
    await one.getByText('排序：amount 升序').waitFor();
    write(table('Graz'));
    await refresh(two);
    await expect.poll(() => one.locator('#text-view .cell[data-col="1"]').nth(1).textContent()).toBe('Graz');
    await one.getByText('排序：amount 升序').waitFor();
    await expect.poll(first).toBe('0');

    await one.evaluate(() => (window as unknown as ShellWindow).__textView.gotoLine(100));
    const place = await settled(one);
    await readAs(two, 'GBK');
    await one.locator('#text-encoding', { hasText: 'GBK' }).waitFor();
    expect(await settled(one)).toBe(place);
  });
});

it('keeps the folds of JSON that has not changed, and none in another text', async () => {
  const file = path.join(folder, 'folds.json');
  writeFileSync(file, '{"a": [1, 2, 3], "b": [4], "c": 5}');
  const page = await app.open(file);
  await settled(page);
  await page.evaluate(() => (window as unknown as ShellWindow).__textView.setViewMode('json'));
  await page.locator('.json-fold-toggle').nth(1).click();
  const rows = () => page.locator('#text-view .line').allTextContents();
  const folded = await rows();
  expect(folded).toHaveLength(8);
  await refresh(page);
  await expect.poll(rows).toEqual(folded);
  writeFileSync(file, '{"b": [4], "a": [1, 2, 3], "c": 5}');
  await refresh(page);
  await expect.poll(rows).toHaveLength(11);
});

it('tells of a growing log below its last line, also to who reads that', async () => {
  const file = path.join(folder, 'told.log');
  writeFileSync(file, Array.from({ length: 900 }, (_, n) => `line ${n}`).join('\n'));
  const page = await app.open(file);
  await settled(page);
  await page.keyboard.press('End');
  const last = page.getByText('line 899');
  await last.waitFor();
  const before = (await last.boundingBox())!;
  appendFileSync(file, '\nnew');
  const bar = page.locator('#file-changed-bar.on');
  await bar.waitFor();
  const bottom = async () => (await last.boundingBox())!.y + before.height;
  const barTop = (await bar.boundingBox())!.y;
  await expect.poll(bottom).toBeLessThanOrEqual(barTop);
  expect(await bottom()).toBeGreaterThan(barTop - 2 * before.height);
  await page.locator('#file-changed-dismiss').click();
  await expect.poll(async () => (await last.boundingBox())!.y).toBe(before.y);
});

describe('an automatic refresh of a file that has only grown', () => {
  const growing = async (name: string, text: string): Promise<[Page, (text: string) => void]> => {
    const file = path.join(folder, name);
    writeFileSync(file, text);
    const page = await app.open(file);
    await settled(page);
    await page.locator('[data-change-mode="auto"]').click();
    return [page, (text) => appendFileSync(file, text)];
  };
  const total = (page: Page) => () =>
    page.evaluate(() => (window as unknown as ShellWindow).__textView.list.totalLines);

  it('moves nothing in a filtered log, and shows the lines that match', async () => {
    const lines = Array.from({ length: 3000 }, (_, n) => `${n % 3 ? 'info' : 'WARN'} line ${n}\n`);
    const [page, append] = await growing('growing.log', lines.join(''));
    await page.evaluate(async () => {
      const { __textView: view } = window as unknown as ShellWindow;
      await view.applyFilter('WARN');
      view.gotoLine(100);
    });
    await page.getByText('WARN line 315').dblclick({ position: { x: 10, y: 8 } });
    const seen = await page.evaluateHandle(() => {
      const looks = new Set<string>();
      const look = () => {
        looks.add(`${document.querySelector('#text-view')!.textContent} ${getSelection()}`);
        requestAnimationFrame(look);
      };
      look();
      return looks;
    });
    append('info\nWARN new\nWARN');
    await expect.poll(total(page)).toBe(1002);
    append(' newer\n');
    await expect.poll(() => page.textContent('#text-status')).toContain('3,003 行');
    expect(await seen.evaluate((looks) => [...looks].map((look) => look.slice(-5)))).toEqual([' WARN']);
    await page.keyboard.press('End');
    await page.getByText('WARN newer').waitFor();
  });

  it('gives new rows of a table their place in its order', async () => {
    const [page, append] = await growing('growing.csv', 'id,amount\n1,3\n2,1\n3,2\n');
    await page.evaluate(() => (window as unknown as ShellWindow).__setOption('schema', 'on'));
    const head = page.locator('#table-head .col-head[data-col="1"]');
    await head.hover();
    await head.locator('.col-sort').click();
    const amounts = () => page.locator('#text-view .cell[data-col="1"]').allTextContents();
    await expect.poll(amounts).toEqual(['1', '2', '3']);
    append('4,0\n');
    await expect.poll(amounts).toEqual(['0', '1', '2', '3']);
  });

  it('adds rows to line-wise JSON, and leaves the folds of a text', async () => {
    const [lines, append] = await growing('growing.jsonl', '{"id":1,"of":[2]}\n'.repeat(3));
    await lines.evaluate(() => (window as unknown as ShellWindow).__textView.setViewMode('json'));
    expect(await total(lines)()).toBe(18);
    append('{"id":"new"}\n');
    await expect.poll(total(lines)).toBe(21);
    await lines.getByText('"new"').waitFor();

    const [text, appendBlank] = await growing('growing.json', '{\n"a": [1, 2, 3],\n"b": 1\n}\n');
    await text.evaluate(() => (window as unknown as ShellWindow).__textView.setViewMode('json'));
    await text.locator('.json-fold-toggle').nth(1).click();
    appendBlank('\n');
    const known = () => (window as unknown as ShellWindow).__textView.sourceLines;
    await expect.poll(() => text.evaluate(known)).toBe(5);
    expect(await text.locator('[data-folded="on"]').count()).toBe(1);
  });
});
