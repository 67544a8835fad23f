/** Word documents in the whole application. */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { ReaderView } from '../../src/renderer/book/reader-view.ts';
import { removeFolder, shareApp } from '../harness.ts';
import { zip } from '../zip.ts';

/** Of the page: only functions handed to `evaluate` see it. */
declare const __reader: ReaderView;

const app = shareApp();
let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-word-'));
});
afterAll(() => removeFolder(folder));

const paragraph = (text: string, level = 0) =>
  `<w:p>${level ? `<w:pPr><w:pStyle w:val="Heading${level}"/></w:pPr>` : ''}<w:r><w:t>${text}</w:t></w:r></w:p>`;

function write(name: string, ...paragraphs: readonly string[]): string {
  const file = path.join(folder, name);
  const document = `<w:document><w:body>${paragraphs.join('')}</w:body></w:document>`;
  writeFileSync(file, zip({ 'word/document.xml': document }));
  return file;
}

it('shows, finds and lists the headings of a contract that have no text of their own', async () => {
  const clauses = Array.from({ length: 9 }, (_, at) => [
    paragraph(`第${at + 1}条`, 2),
    paragraph('双方应当遵守本条的约定。'.repeat(9)),
  ]);
  const file = write(
    'contract.docx',
    paragraph('租赁合同', 1),
    ...clauses.flat(),
    paragraph('附件', 2),
    paragraph('签字页', 2),
  );
  const page = await app.open(file);
  await page.locator('#content .on p').first().waitFor();
  await page.keyboard.press('Control+Shift+T');
  const rows = page.locator('#toc-chapters .toc-item');
  const clauseRows = clauses.map((_, at) => `第${at + 1}条`);
  expect(await rows.allTextContents()).toEqual(['租赁合同', ...clauseRows, '附件', '签字页']);
  await rows.last().click();
  expect(await page.locator('.toc-item.on').textContent()).toBe('签字页');
  await page.keyboard.press('Control+f');
  await page.locator('#text-search').fill('租赁合同');
  await expect.poll(() => page.locator('#side-hits').textContent()).toBe('1 条');
  // The heading of the first clause stands below it; in the list both share a line.
  expect(await page.locator('.hit-text').textContent()).toBe('租赁合同 第1条');
  await page.keyboard.press('Enter');
  const found = () => page.evaluate(() => [...(CSS.highlights.get('found') ?? [])].map(String));
  expect([await found(), await page.evaluate(() => __reader.page)]).toEqual([['租赁合同'], 0]);
});

it('takes a selection by keys over a heading to the next page', async () => {
  const words = paragraph('约定。'.repeat(9));
  const file = write(
    'keys.docx',
    ...Array.from({ length: 30 }, (_, at) => paragraph(`第${at}条`, 1) + words),
  );
  const page = await app.open(file);
  await page.locator('#content .on p').first().waitFor();
  /** Whether the last selected characters are on the page. */
  const isSeen = () =>
    page.evaluate(() => {
      const selected = document.getSelection()!.getRangeAt(0).getClientRects();
      const { left, right } = [...selected].findLast(({ width }) => width > 1)!;
      const area = __reader.content.getBoundingClientRect();
      return left >= area.left && right <= area.right + 1;
    });
  for (let lines = 0; lines < 40; lines++) {
    for (const key of ['ArrowDown', 'ArrowRight']) await page.keyboard.press(`Shift+${key}`);
    expect([lines, await isSeen()]).toEqual([lines, true]);
  }
  expect(await page.evaluate(() => __reader.page)).toBeGreaterThan(0);
});

/** What is copied from the beginning of one text to the end of another; nothing where the browser copies it. */
const copied = (page: Page, from: string, to: string) =>
  page.evaluate(
    ([from, to]) => {
      const texts = (selector: string) => {
        const nodes = document.createTreeWalker(
          document.querySelector(`#content ${selector}`)!,
          NodeFilter.SHOW_TEXT,
        );
        const found: Text[] = [];
        while (nodes.nextNode()) found.push(nodes.currentNode as Text);
        return found;
      };
      const [first, last] = [texts(from)[0]!, texts(to).at(-1)!];
      document.getSelection()!.setBaseAndExtent(first, 0, last, last.length);
      let copied = '';
      const take = ({ clipboardData }: ClipboardEvent) => {
        copied = clipboardData!.getData('text/plain');
      };
      addEventListener('copy', take, { once: true });
      document.execCommand('copy');
      return copied;
    },
    [from, to] as const,
  );

const strike = (text: string) => text.replaceAll('<w:r>', '<w:r><w:rPr><w:strike/></w:rPr>');

it('tells struck words wherever they stand without the page', async () => {
  const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
  const rent = `<w:p>${run('租金 ')}${strike(run('3000'))}${run('8000 元')}</w:p>`;
  const file = write(
    'told.docx',
    strike(paragraph('第一条　租金', 1)),
    rent,
    paragraph('第二条', 1),
    paragraph('无'),
  );
  const page = await app.open(file);
  await page.locator('#content .on p').first().waitFor();
  expect(await copied(page, 'h2', 'p')).toBe('〔已划去：第一条　租金〕\n租金 〔已划去：3000〕8000 元');
  await page.keyboard.press('Control+Shift+T');
  expect(await page.locator('#toc-chapters .toc-item').allTextContents()).toEqual([
    '〔已划去：第一条　租金〕',
    '第二条',
  ]);
  await page.keyboard.press('Control+f');
  await page.locator('#text-search').fill('8000');
  expect(await page.locator('.hit-text').innerHTML()).toContain(
    '租金 <s>3000</s></span></span><mark class="hit cur">8000</mark>',
  );
});

it('draws struck words so, also in a heading', async () => {
  const clause = [paragraph('第二条　保密', 1), paragraph('双方应当保密。')].map(strike);
  const file = write('struck.docx', paragraph('第一条　租金', 1), paragraph('8000 元'), ...clause);
  const page = await app.open(file);
  await page.locator('#content .on p').first().waitFor();
  const struck = await page.locator('#content .on s').allTextContents();
  expect(struck.join('').replace(/\s/g, ' ')).toBe('第二条 保密双方应当保密。');
});

it('copies the rows of a table with a tab before every further cell', async () => {
  const row = (...cells: readonly string[]) =>
    `<w:tr>${cells.map((cell) => `<w:tc>${paragraph(cell)}</w:tc>`).join('')}</w:tr>`;
  const box = '</w:t><w:sym w:font="Wingdings" w:char="F0FE"/><w:t>';
  const table = `<w:tbl>${row('运费', '', '1', '500')}${row('', '付款', box, '现金')}${row('备注', '')}${row('无')}</w:tbl>`;
  const page = await app.open(
    write('table.docx', paragraph('价款'), table, paragraph('甲方'), paragraph('乙方')),
  );
  await page.locator('#content .on p').first().waitFor();
  expect(await copied(page, '[data-p="0"]', '[data-p="5"]')).toBe('价款\n运费\t\t1\t500\n\t付款\t☑\t现金');
  // A blank line parts paragraphs, as in the browser's own copy, and no rows.
  expect(await copied(page, '[data-p="4"]', '[data-p="9"]')).toBe('\t付款\t☑\t现金\n备注\n无\n甲方\n\n乙方');
  expect(await copied(page, '[data-p="2"]', '[data-p="3"]')).toBe('1\t500');
  // The browser copies it.
  expect(await copied(page, '[data-p="2"]', '[data-p="2"]')).toBe('');
});

it('copies a long document whole, and at once', async () => {
  const chapters = Array.from({ length: 100 }, (_, at) => ({
    title: `第${at + 1}条`,
    clauses: Array.from({ length: 200 }, (_, clause) => `${clause} ${'双方应当遵守本条的约定。'.repeat(3)}`),
  }));
  const paragraphs = chapters.flatMap(({ title, clauses }) => [
    paragraph(title, 1),
    ...clauses.map((clause) => paragraph(clause)),
  ]);
  const page = await app.open(write('long.docx', ...paragraphs));
  await page.locator('#content .on p').first().waitFor();
  await page.keyboard.press('Control+a');
  const [text, ms] = await page.evaluate(() => {
    let text = '';
    const take = ({ clipboardData }: ClipboardEvent) => {
      text = clipboardData!.getData('text/plain');
    };
    addEventListener('copy', take, { once: true });
    const start = performance.now();
    document.execCommand('copy');
    return [text, performance.now() - start] as const;
  });
  const whole = chapters.map(({ title, clauses }) => `${title}\n${clauses.join('\n\n')}`).join('\n\n');
  expect(text === whole).toBe(true);
  expect(ms).toBeLessThan(3000);
});
