import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { ROOT } from '../launch.ts';
import { type Markup, startMarkup } from '../markup.ts';
import type * as TreePage from './file-tree-page.ts';

declare const treePage: typeof TreePage;

let markup: Markup;
let page: Page;
beforeAll(async () => {
  markup = await startMarkup(path.join(import.meta.dirname, 'file-tree-page.ts'), 'treePage');
});
afterAll(() => markup?.close());
beforeEach(async () => {
  page = await markup.open();
});

const openRoot = (root: string) =>
  page.evaluate((root) => treePage.workspace.setFolder(root, { isChosen: true }), root);
const asked = () => page.evaluate(() => treePage.questions.map(({ root, dir }) => `${root}:${dir}`));
const answer = (folders: Record<string, readonly string[]>) =>
  page.evaluate((folders) => treePage.answerFrom(folders), folders);
const shown = () => page.locator('#file-tree-list :is(.ft-row, .ft-note):not(:empty)').allTextContents();
const press = (...keys: readonly string[]) =>
  keys.reduce((before, key) => before.then(() => page.keyboard.press(key)), Promise.resolve());

it('reads a folder when it is opened, and only then', async () => {
  await openRoot('/书');
  expect(await asked()).toEqual(['/书:']);
  await answer({ '': ['小说/', '空/', '序.txt'] });
  expect(await shown()).toEqual(['▸小说', '▸空', '▸序.txt']);
  expect(await asked()).toEqual([]);

  await page.locator('#file-tree-list').focus();
  await press('ArrowRight', 'ArrowDown', 'ArrowRight');
  expect(await asked()).toEqual(['/书:小说', '/书:空']);
  await answer({ 小说: ['渡口.txt'] });
  expect(await shown()).toEqual(['▸小说', '▸渡口.txt', '▸空', '空目录', '▸序.txt']);
  await press('ArrowLeft', 'ArrowRight');
  expect(await asked()).toEqual([]);
});

it('never shows the files of the workspace before in the next one', async () => {
  await openRoot('/旧');
  await page.evaluate(() => {
    Object.assign(window, { late: treePage.questions.splice(0) });
  });
  await openRoot('/新');
  await answer({ '': ['新.txt'] });
  await page.evaluate(() => {
    const { late } = window as unknown as { late: typeof treePage.questions };
    treePage.questions.push(...late);
  });
  await answer({ '': ['旧.txt'] });
  expect(await shown()).toEqual(['▸新.txt']);
});

it('shows what another program has done to its folders when the person comes back', async () => {
  await openRoot('/书');
  await answer({ '': ['小说/', '序.txt'] });
  await page.locator('#file-tree-list').focus();
  await press('ArrowRight');
  await answer({ 小说: ['渡口.txt'] });
  await page.evaluate(() => void dispatchEvent(new Event('focus')));
  expect(await asked()).toEqual(['/书:', '/书:小说']);
  await answer({ '': ['小说/', '跋.txt'], 小说: ['渡口.txt', '续.txt'] });
  await expect.poll(shown).toEqual(['▸小说', '▸渡口.txt', '▸续.txt', '▸跋.txt']);
});

it('finds files in folders that nobody has opened, and says where it stopped looking', async () => {
  await openRoot('/书');
  await answer({ '': ['甲/', '乙/', '序.txt'] });
  const filter = page.locator('#ft-filter');
  await filter.fill('甲');
  expect(await shown()).toEqual(['正在检索…']);
  await answer({ 甲: ['渡口.txt'] });
  await answer({ 乙: ['丙/'] });
  await answer({});
  expect(await shown()).toEqual(['没有匹配的文件']);
  await filter.fill('渡');
  await expect.poll(shown).toEqual(['▸甲', '▸渡口.txt']);

  await openRoot('/大');
  const many = Array.from({ length: 300 }, (_, i) => `目录${i}/`);
  await answer({ '': many });
  await filter.fill('书');
  for (let i = 0; i < 239; i++) await answer({ 目录7: ['书.txt'] });
  await expect.poll(shown).toEqual(['▸目录7', '▸书.txt', '只检索了前 240 个目录，深层可能未包含']);
});

it('draws the rows near the window alone, and the selected one wherever it stands', async () => {
  await page.addStyleTag({ path: path.join(ROOT, 'src/renderer/styles/file-tree.css') });
  await page.addStyleTag({ content: '#file-tree { height: 600px }' });
  const files = Array.from({ length: 5000 }, (_, n) => `${n}.txt`);
  await openRoot('/书');
  await answer({ '': ['小说/', ...files] });
  const rows = page.locator('#file-tree-list .ft-row');
  const list = page.locator('#file-tree-list');
  /** What a screen reader is told, and whether it can be seen. */
  const selected = () =>
    list.evaluate((list) => {
      const row = document.getElementById(list.getAttribute('aria-activedescendant')!)!;
      const [box, { top, bottom }] = [row.getBoundingClientRect(), list.getBoundingClientRect()];
      const isSeen = box.top >= top && box.bottom <= bottom;
      return `${row.title} ${row.ariaPosInSet}/${row.ariaSetSize}${isSeen ? '' : ' out of sight'}`;
    });
  await list.focus();
  await press('ArrowDown', 'ArrowRight');
  await answer({ 小说: ['渡口.txt', '长夜.txt'] });
  await press('ArrowDown', 'ArrowDown', 'ArrowDown');
  expect(await selected()).toBe('0.txt 2/5001');

  const before = await rows.elementHandles();
  await press('ArrowDown');
  const after = await rows.elementHandles();
  const isSame = await page.evaluate(([a, b]) => a!.every((row, i) => row === b![i]), [before, after]);
  expect([before.length < 200, after.length, isSame]).toEqual([true, before.length, true]);

  await list.evaluate((list) => list.scrollTo(0, 60_000));
  await list.getByText('2300.txt').waitFor();
  expect(await selected()).toBe('1.txt 3/5001 out of sight');
  expect(await rows.count()).toBeLessThan(200);
  await press('ArrowDown');
  expect(await selected()).toBe('2.txt 4/5001');
  await press(...Array.from({ length: 60 }, () => 'ArrowDown'));
  expect(await selected()).toBe('62.txt 64/5001');

  // What is found begins at the top, and then the tree shows again where one was.
  await list.evaluate((list) => list.scrollTo(0, 60_000));
  await page.locator('#ft-filter').fill('99');
  await list.getByText('99.txt', { exact: true }).waitFor();
  await answer({});
  await page.locator('#ft-filter').fill('');
  expect(await selected()).toBe('62.txt 64/5001');
});

it('sets the letters of a name as those of any text, whatever their script', async () => {
  await page.addStyleTag({ path: path.join(ROOT, 'src/renderer/styles/base.css') });
  const names = ['مرحبا.txt', 'ספר 12.txt', 'Chloé 12.txt'.normalize('NFD'), '한국어책.txt'.normalize('NFD')];
  await openRoot('/书');
  await answer({ '': names });
  const isWhole = await page.locator('.file-name').evaluateAll((shown) => {
    /** Where each character stands, in px from the leftmost. */
    const places = (name: Element) => {
      const texts = document.createTreeWalker(name, NodeFilter.SHOW_TEXT);
      const range = document.createRange();
      const found: number[] = [];
      while (texts.nextNode()) {
        const text = texts.currentNode as Text;
        for (let at = 0; at < text.length; at++) {
          range.setStart(text, at);
          range.setEnd(text, at + 1);
          found.push(range.getBoundingClientRect().left);
        }
      }
      return found.map((left) => left - Math.min(...found));
    };
    return shown.map((name) => {
      const plain = document.createElement('p');
      Object.assign(plain, { dir: 'auto', textContent: name.textContent });
      plain.style.textAutospace = 'no-autospace';
      document.body.append(plain);
      const wanted = places(plain);
      return places(name).every((left, at) => Math.abs(left - wanted[at]!) < 1);
    });
  });
  expect(isWhole).toEqual(names.map(() => true));
});
