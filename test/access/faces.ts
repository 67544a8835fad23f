/** The faces that the window shows, each reached by keys as far as there are some, with small files of every kind. */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { epubOf } from '../books/epub.ts';
import { makePdf } from '../pdf/make-pdf.ts';
import { makePng } from '../picture/make-png.ts';
import type { ShellWindow } from '../shell/window.ts';

declare const window: ShellWindow;

/**
 * The text, the book and the PDF file are all made from these. Tests count on the order and the
 * wording: `find` looks for a word of the second verse, and others name lines by number.
 */
const verses = ['春眠不觉晓，处处闻啼鸟。', '夜来风雨声，花落知多少。', 'The third line has three words.'];

/**
 * The poem has 3 lines forty times over, 120 in all. Its second version changes two of the three
 * lines and repeats them only twice. The rows of goods.csv stand in the order 3, 1, 2, so that
 * sorting has something to do; goods 2.csv has another price for 1, lacks 3 and adds 4.
 */
const FILES: Readonly<Record<string, string | Buffer>> = {
  'poem.txt': `${verses.join('\n')}\n`.repeat(40),
  'poem 2.txt': `${verses.join('\n').replace('third', 'last').replace('多少', '几何')}\n`.repeat(2),
  'goods.csv': `id,name,price\n${[3, 1, 2].map((id) => `${id},货 ${id},${id * 10}\n`).join('')}`,
  'goods 2.csv': 'id,name,price\n1,货 1,12\n2,货 2,20\n4,货 4,40\n',
  'data.json': '{ "name": "渡口", "pages": [1, 2, { "last": true }] }',
  'notes.md': `# 笔记\n\n第一段，**雪**下了一夜。\n\n\`\`\`\n${'a long line of code '.repeat(20)}\n\`\`\`\n\n| a | b |\n|---|---|\n| 1 | 2 |\n`,
  'novel.epub': epubOf({
    title: '渡口',
    chapters: ['第一章', '第二章'].map((title) => ({ title, paragraphs: [...verses, ...verses] })),
  }),
  'pages.pdf': makePdf([{ lines: verses }, { lines: verses }], [{ title: '第一页', page: 0 }]),
  'hill.png': makePng(300, 200),
};

/**
 * May be called on a folder that is there already: files of these names are written over, others
 * stay.
 */
export function writeFiles(folder: string): void {
  mkdirSync(folder, { recursive: true });
  for (const [name, content] of Object.entries(FILES)) writeFileSync(path.join(folder, name), content);
}

/**
 * One state of the window and the way to it. `show` opens the file, then runs `reach`, then waits
 * for `shown`.
 */
export interface Face {
  /**
   * Not unique: "hits in it" is there for the text and for the book, so a search by name alone
   * gets the first. Tests look faces up by these words, and a changed name leaves them with
   * undefined.
   */
  readonly name: string;
  /** What shows; the empty window when absent. */
  readonly file?: keyof typeof FILES;
  /** Is there when the face is. */
  readonly shown: string;
  /**
   * Runs once the file is on view. Absent where opening the file, or the window, is enough. The
   * folder is for faces that open their files themselves, as the comparisons do.
   */
  readonly reach?: (page: Page, folder: string) => Promise<void>;
}

/**
 * Makes a `reach` out of a list of keys. Each press is awaited before the next, since a later key
 * is often meant for what an earlier one has opened.
 */
const press =
  (...keys: readonly string[]) =>
  async (page: Page) => {
    for (const key of keys) await page.keyboard.press(key);
  };

/**
 * Types into whatever field Control+F has given the keyboard to. The first hit must be there
 * before Enter, or the key would come while there is nothing to go to.
 */
const find = async (page: Page) => {
  await page.keyboard.press('Control+f');
  await page.keyboard.type('风雨');
  await page.locator('.hit-item').first().waitFor();
  await page.keyboard.press('Enter');
};

/**
 * Takes the names of two files and gives a `reach` that turns them into paths when the folder is
 * known. `evaluate` passes a single argument, so the two travel as an array.
 */
const compareWith = (a: string, b: string) => async (page: Page, folder: string) => {
  const pair = [a, b].map((name) => path.join(folder, name));
  await page.evaluate(([a, b]) => window.__diff.enter(a!, b!), pair);
  // The comparison counts as reached only when its changes have been worked out, not when it has
  // been entered.
  await page.waitForFunction(() => window.__diff.hunksReady);
};

/**
 * Keys start from where the keyboard is after opening, so a changed order of focus in the window
 * changes what they reach. In the table's header, for instance, Enter right after Shift+Tab opens
 * the column, and two steps to the right come first for its filter.
 */
export const FACES: readonly Face[] = [
  { name: 'the welcome page', shown: '#welcome:not([hidden])' },
  { name: 'the settings', shown: '#settings-modal', reach: press('Control+,') },
  { name: 'a text', file: 'poem.txt', shown: '#text-view .line' },
  { name: 'the files beside it', file: 'poem.txt', shown: '.ft-row.sel', reach: press('Control+b') },
  { name: 'a menu', file: 'poem.txt', shown: '.menu.open', reach: press('Alt', 'ArrowDown') },
  { name: 'its style', file: 'poem.txt', shown: '#opt-body button', reach: press('Control+,') },
  { name: 'hits in it', file: 'poem.txt', shown: '.hit-item.on', reach: find },
  { name: 'a text that is edited', file: 'poem.txt', shown: '#edit-view textarea', reach: press('F2') },
  { name: 'a question', file: 'poem.txt', shown: '.page-dialog', reach: press('Control+g') },
  { name: 'JSON', file: 'data.json', shown: '.json-fold-toggle', reach: press('Control+j') },
  { name: 'a document', file: 'notes.md', shown: '#markdown-view p', reach: press('Control+m') },
  { name: 'a table', file: 'goods.csv', shown: '#table-head .cell', reach: press('ArrowDown', 'ArrowDown') },
  {
    name: 'a column',
    file: 'goods.csv',
    shown: '#head-popover',
    reach: press('Shift+Tab', 'Enter'),
  },
  {
    name: 'the values of a column',
    file: 'goods.csv',
    shown: '#filter-panel .fp-item',
    reach: press('Shift+Tab', 'ArrowRight', 'ArrowRight', 'Enter'),
  },
  {
    name: 'a cell that is edited',
    file: 'goods.csv',
    shown: '#ce-input',
    reach: press('ArrowDown', 'Enter'),
  },
  { name: 'a book', file: 'novel.epub', shown: '#content .on p' },
  { name: 'selected words', file: 'novel.epub', shown: '#sel-bar.on', reach: press('Shift+End', 'Tab') },
  { name: 'its contents', file: 'novel.epub', shown: '.toc-item', reach: press('Control+Shift+T') },
  { name: 'hits in it', file: 'novel.epub', shown: '.hit-item.on', reach: find },
  { name: 'a PDF file', file: 'pages.pdf', shown: '#pdf-view canvas' },
  { name: 'a picture', file: 'hill.png', shown: '#image-view img' },
  { name: 'two texts', shown: '.diff-line', reach: compareWith('poem.txt', 'poem 2.txt') },
  { name: 'two tables', shown: '.diff-cell', reach: compareWith('goods.csv', 'goods 2.csv') },
];

/**
 * Can be called again on the same page, with another face. The order matters: keys sent before the
 * view is there would go to whatever was showing.
 */
export async function show(page: Page, folder: string, { file, shown, reach }: Face): Promise<void> {
  // The page's own scripts set this function; a call before they have run would throw.
  await page.waitForFunction(() => '__openByPath' in window);
  if (file) {
    // The path is handed over as an argument, as the callback runs in the page.
    await page.evaluate((file) => window.__openByPath(file), path.join(folder, file));
    // A table has its lines before it has its cells, which the keys are for.
    const view = file.endsWith('.csv')
      ? '#text-view .line .cell'
      : '#text-view .line, #content .on p, #pdf-view canvas, #image-view img';
    // The selector names the views of several kinds of file, and one that is hidden could come
    // first in the document. Only a visible one tells that the file is shown.
    await page.locator(view).filter({ visible: true }).first().waitFor();
  }
  await reach?.(page, folder);
  // Waits until it is visible, not just present, which matters for parts that are in the document
  // all along, such as a dialog.
  await page.locator(shown).first().waitFor();
}
