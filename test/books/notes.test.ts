/** Marking text of a book, changing a note and deleting it, as a person does, down to the project's store. */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, renameSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { removeFolder, shareApp } from '../harness.ts';
import type { ShellWindow } from '../shell/window.ts';
import { epubOf } from './epub.ts';

const PARAGRAPHS = [
  '我冒了严寒，回到相隔二千余里，别了二十余年的故乡去。',
  '时候既然是深冬；渐近故乡时，天气又阴晦了。',
];

const app = shareApp();
let page: Page;
let folder: string;
let book: string;

beforeEach(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-notes-'));
  mkdirSync(path.join(folder, 'shelf'));
  book = path.join(folder, 'shelf', 'home.epub');
  writeFileSync(book, epubOf({ title: '故乡', chapters: [{ title: '一', paragraphs: PARAGRAPHS }] }));
  page = await app.open();
  await open();
});
afterEach(() => removeFolder(folder));

async function open(): Promise<void> {
  await page.evaluate((book) => (window as unknown as ShellWindow).__openByPath(book), book);
  // It is laid out before it is seen, and only then can a pointer select in it.
  await page.locator('#content p').first().waitFor();
}

/** As the drag of a pointer over some characters, the last paragraph's when `to` stands there. */
async function select(text: string): Promise<void> {
  const [from, to] = await page.evaluate((text) => {
    const range = document.createRange();
    const walker = document.createTreeWalker(document.querySelector('#content')!, NodeFilter.SHOW_TEXT);
    while (walker.nextNode()) {
      const node = walker.currentNode as Text;
      const start = node.data.indexOf(text);
      if (start < 0) continue;
      range.setStart(node, start);
      range.setEnd(node, start + text.length);
    }
    const { left, right, top, height } = range.getBoundingClientRect();
    return [
      [left + 1, top + height / 2],
      [right - 1, top + height / 2],
    ] as const;
  }, text);
  await page.mouse.move(from![0], from![1]);
  await page.mouse.down();
  await page.mouse.move(to![0], to![1], { steps: 4 });
  await page.mouse.up();
}

const bar = () => page.locator('#sel-bar');
const slip = () => page.locator('#ann-pop');
const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
const marks = () => page.locator('#content mark').allTextContents();
/** What a window opened afterwards finds, in time. */
const stored = () =>
  expect.poll(() =>
    page.evaluate(async (book) => {
      const { list } = await window.koviReader.project.loadAnnotations(book);
      return list.map(({ type, text, note }) => [type, text, note].filter(Boolean).join(' '));
    }, book),
  );

it('marks selected text, and shows it again when the book is opened anew', async () => {
  await select('严寒');
  await press('高亮');
  await expect.poll(marks).toEqual(['严寒']);
  expect(await bar().isVisible()).toBe(false);

  await select('深冬');
  await press('旁批');
  await page.keyboard.type(' 冷 ');
  await page.keyboard.press('Enter');
  await expect.poll(marks).toEqual(['严寒', '深冬']);
  await stored().toEqual(['highlight 严寒', 'note 深冬  冷 ']);

  await open();
  await expect.poll(marks).toEqual(['严寒', '深冬']);
  await page.keyboard.press('Control+Shift+T');
  const rows = await page.locator('#toc-annotations .toc-item').allTextContents();
  expect(rows).toEqual(['一 · 严寒', '一 · 深冬']);
});

it('shows where the reader is in a long list of contents, above the head of the notes', async () => {
  book = path.join(folder, 'long.epub');
  const rest = Array.from({ length: 59 }, (_, i) => ({ title: `第 ${i + 2} 章`, paragraphs: ['雪。'] }));
  writeFileSync(
    book,
    epubOf({ title: '长书', chapters: [{ title: '一', paragraphs: PARAGRAPHS }, ...rest] }),
  );
  await open();
  await select('严寒');
  await press('高亮');
  await page.keyboard.press('Control+Shift+T');
  await press('第 45 章');
  await page.locator('.side-body:visible').evaluate((list) => list.scrollTo(0, 0));
  for (const key of ['Escape', 'Control+Shift+T']) await page.keyboard.press(key);
  const seenRow = () =>
    page.evaluate(() => {
      const { left, bottom } = document.querySelector('.toc-item.on')!.getBoundingClientRect();
      return document.elementFromPoint(left + 5, bottom - 1)?.textContent;
    });
  await expect.poll(seenRow).toBe('第 45 章');
});

it('shows what another window has marked in the same book, once a person comes back', async () => {
  const first = page;
  page = await app.open();
  await open();
  await select('严寒');
  await press('高亮');
  await stored().toEqual(['highlight 严寒']);
  const marksOfFirst = () => first.locator('#content mark').allTextContents();
  expect(await marksOfFirst()).toEqual([]);
  await first.evaluate(() => dispatchEvent(new Event('focus')));
  await expect.poll(marksOfFirst).toEqual(['严寒']);
});

it('keeps what two people write on one mark at once, and either can be read', async () => {
  await select('严寒');
  await press('高亮');
  await stored().toEqual(['highlight 严寒']);
  const first = page;
  page = await app.open();
  await open();
  const note = '#ann-pop-note';
  for (const [each, text] of [
    [first, '冷'],
    [page, '冻'],
  ] as const) {
    await each.locator('#content mark').dblclick();
    await each.locator(note).fill(text);
  }
  for (const each of [first, page]) await each.locator('#ann-pop-save').click();
  await stored().toEqual(['highlight 严寒 冷', 'highlight 严寒 冻']);
  await page.locator('#content mark').dblclick();
  expect(await page.locator(note).inputValue()).toBe('冷');
  await press('下一条（1/2）');
  expect(await page.locator(note).inputValue()).toBe('冻');
});

it('makes no note of blanks', async () => {
  await select('严寒');
  await press('旁批');
  await page.keyboard.type('  ');
  await page.keyboard.press('Enter');
  await stored().toEqual([]);
});

it('changes a note only when it is saved, and deletes only after a question', async () => {
  await select('严寒');
  await press('划线');
  const mark = page.locator('#content mark');
  const note = page.locator('#ann-pop-note');

  const pressBeside = () => page.mouse.click(5, 400);
  for (const [typed, leave] of [
    ['typed', () => page.keyboard.press('Escape')],
    ['typed', () => press('取消')],
    ['', pressBeside],
  ] as const) {
    await mark.dblclick();
    expect(await bar().isVisible()).toBe(false);
    expect(await note.inputValue()).toBe('');
    await note.pressSequentially(typed);
    await leave();
    expect(await slip().isVisible()).toBe(false);
  }
  await mark.dblclick();
  await note.fill('记');
  await press('保存');
  await expect.poll(() => mark.getAttribute('title')).toBe('记');
  await stored().toEqual(['underline 严寒 记']);

  await mark.dblclick();
  await note.fill('还没写完');
  await press('删除');
  await page.keyboard.press('Escape');
  // Neither a press beside it nor a key that is meant for the page drops what is typed.
  await pressBeside();
  await page.keyboard.press('Escape');
  await mark.dblclick();
  expect([await note.inputValue(), ...(await marks())]).toEqual(['还没写完', '严寒']);
  await press('取消');
  await mark.dblclick();
  await press('删除');
  await press('确定');
  await expect.poll(marks).toEqual([]);
  await stored().toEqual([]);
});

it.each([
  ['slip', '保存', 'note 严寒 冷了'],
  ['slip', '放弃更改', 'note 严寒 冷'],
  ['dialog', '保存', 'note 严寒 冷,note 深冬 了'],
  ['dialog', '放弃更改', 'note 严寒 冷'],
])('asks what becomes of a note that is being written: %s, %s', async (where, answer, kept) => {
  await select('严寒');
  await press('旁批');
  await page.keyboard.type('冷');
  await page.keyboard.press('Enter');
  await expect.poll(marks).toEqual(['严寒']);
  if (where === 'slip') {
    await page.locator('#content mark').dblclick();
    await page.keyboard.press('End');
  } else {
    await select('深冬');
    await press('旁批');
  }
  await page.keyboard.type('了');
  const next = path.join(folder, 'next.txt');
  writeFileSync(next, '下一个文件');
  const opened = page.evaluate((next) => (window as unknown as ShellWindow).__openByPath(next), next);
  await page.getByText('正在写的旁批未保存').waitFor();
  await page.locator('#unsaved-dialog').getByText(answer, { exact: true }).click();
  await opened;
  expect(await page.title()).toBe('next.txt — Kovi Reader');
  expect([await slip().isVisible(), await page.locator('dialog:modal').count()]).toEqual([false, 0]);
  await stored().toEqual(kept.split(','));
});

it('keeps the slip with what is typed there within a window that gets smaller', async () => {
  await select('去。');
  await press('高亮');
  await page.locator('#content mark').dblclick();
  await page.keyboard.type('还没写完');
  await page.setViewportSize({ width: 500, height: 420 });
  const isInWindow = () =>
    page.locator('#ann-pop-save').evaluate((button) => {
      const { left, top, right, bottom } = button.getBoundingClientRect();
      return left >= 0 && top >= 0 && right <= innerWidth && bottom <= innerHeight && innerWidth === 500;
    });
  await expect.poll(isInWindow).toBe(true);
  await press('保存');
  await stored().toEqual(['highlight 去。 还没写完']);
});

it('opens each of two notes on the same words', async () => {
  for (const text of ['冒了严寒', '严寒']) {
    await select(text);
    await press('旁批');
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
    await expect.poll(marks).toEqual(['冒了严寒']);
  }
  await page.locator('#content mark').dblclick();
  const note = page.locator('#ann-pop-note');
  expect(await note.inputValue()).toBe('冒了严寒');
  await press('下一条（1/2）');
  expect(await note.inputValue()).toBe('严寒');
  await note.fill('冷');
  expect(await page.locator('#ann-pop-next').isDisabled()).toBe(true);
  await press('保存');
  await stored().toEqual(['note 冒了严寒 冒了严寒', 'note 严寒 冷']);
});

it('says of a book alone that its notes are damaged', async () => {
  await select('严寒');
  await press('高亮');
  await stored().toEqual(['highlight 严寒']);
  const kept = readdirSync(folder, { recursive: true, encoding: 'utf8' });
  const notes = kept.find((name) => name.includes('annotations') && name.endsWith('.json'))!;
  writeFileSync(path.join(folder, notes), '{');
  const banner = page.locator('#conflict-banner');
  const next = path.join(folder, 'next.txt');
  writeFileSync(next, 'next');

  await open();
  await banner.getByText('这本书的批注文件已损坏').waitFor();
  await page.evaluate((next) => (window as unknown as ShellWindow).__openByPath(next), next);
  expect([await banner.isVisible(), await page.locator('#btn-conflict').isVisible()]).toEqual([false, false]);
  await open();
  await banner.getByText('这本书的批注文件已损坏').waitFor();
  await page.evaluate(() => (window as unknown as ShellWindow).__lifecycle.closeFile());
  expect(await banner.isVisible()).toBe(false);
});

it('keeps the notes in the window while the folder of the book is away, and says so', async () => {
  await select('严寒');
  await press('高亮');
  await stored().toEqual(['highlight 严寒']);
  const shelf = path.join(folder, 'shelf');
  renameSync(shelf, path.join(folder, 'away'));
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  await select('深冬');
  await press('高亮');
  await page.getByText(/^批注未落盘（.*已不在原来的位置），本地已保留/).waitFor();
  expect([existsSync(shelf), ...(await marks())]).toEqual([false, '严寒', '深冬']);
  renameSync(path.join(folder, 'away'), shelf);
  await select('故乡');
  await press('高亮');
  await stored().toEqual(['highlight 严寒', 'highlight 深冬', 'highlight 故乡']);
  for (const told of ['#conflict-banner', '#btn-conflict']) {
    await page.locator(told).waitFor({ state: 'hidden' });
  }
  await page.evaluate(() => document.getElementById('btn-close-folder')!.click());
  await page.locator('#welcome').waitFor();
  expect(await page.title()).toBe('澄页阅读器');
});
