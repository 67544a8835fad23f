import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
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
const shown = () => page.locator('#file-tree-list > *').allTextContents();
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
