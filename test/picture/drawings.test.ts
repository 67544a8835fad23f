// Drawings (SVG) of strangers in the whole application: whatever one costs, it harms no window and no other picture.
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { epubOf } from '../books/epub.ts';
import { removeFolder, shareApp } from '../harness.ts';
import { LONGEST_WAIT_MS } from '../patience.ts';

const app = shareApp();
let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-drawings-'));
});
afterAll(() => removeFolder(folder));

const drawing = (content: string, size = 'width="300" height="200"') =>
  `<svg xmlns="http://www.w3.org/2000/svg" ${size}>${content}</svg>`;

/** Four hundred million squares, as `#a9`. */
const levels = Array.from(
  { length: 9 },
  (_, n) => `<g id="a${n + 1}">${`<use href="#a${n}"/>`.repeat(9)}</g>`,
);
const endless = `<defs><path id="a0" d="M0 0h9v9z"/>${levels.join('')}</defs>`;
const filter =
  '<feDiffuseLighting><fePointLight z="9"/></feDiffuseLighting><feMorphology radius="99"/>'.repeat(200);

const HOSTILE = {
  used: drawing(`${endless}<use href="#a9"/>`),
  filtered: drawing(
    `<filter id="f" x="0" y="0" width="1" height="1">${filter}</filter><path d="M0 0H2000V2000z" filter="url(#f)"/>`,
    'width="2000" height="2000"',
  ),
  within: drawing(
    `<image href="data:image/svg+xml;base64,${btoa(drawing(`${endless}<use href="#a9"/>`))}"/>`,
  ),
  'later on': drawing(`${endless}<use href="#a0"><set attributeName="href" to="#a9" begin="2s"/></use>`),
  'in a wide window': drawing(
    `<style>#b { display: none } @media (min-width: 301px) { #b { display: inline } }</style>${endless}<use id="b" href="#a9"/>`,
    'viewBox="0 0 300 200"',
  ),
};

const black = '<path d="M0 0H300V200H0z"/>';
const ORDINARY = {
  plain: drawing(black),
  'fading in': drawing(
    `<style>@keyframes in { from { opacity: 0 } } path { animation: in 1s 1s both }</style>${black}`,
  ),
  'with text of a page': drawing(
    '<foreignObject width="300" height="200"><p xmlns="http://www.w3.org/1999/xhtml" style="background: #000">a</p></foreignObject>',
  ),
};

const all = Object.entries({ ...HOSTILE, ...ORDINARY });

/** Each hostile one gets five seconds of a processor, for which a busy machine needs up to thirty. */
const untilAllAreTried = { timeout: 2.5 * LONGEST_WAIT_MS };

/** By their names; null for those that are missing. Whether something black is seen. */
const shown = (page: Page, pictures: string) =>
  page.locator(pictures).evaluateAll((images) =>
    (images as HTMLImageElement[]).map((image) => {
      if (!image.naturalWidth) return null;
      const context = new OffscreenCanvas(300, 200).getContext('2d')!;
      context.drawImage(image, 0, 0, 300, 200);
      return context.getImageData(100, 25, 1, 1).data[3] === 255;
    }),
  );

it('shows a book without the drawings that never end', async () => {
  const pictures = Object.fromEntries(all.map(([, source], at) => [`${at}.svg`, Buffer.from(source)]));
  const paragraphs = all.map(([name]) => name);
  const chapter = { title: '图', paragraphs, assets: Object.keys(pictures) };
  writeFileSync(path.join(folder, 'drawings.epub'), epubOf({ title: '图', chapters: [chapter] }, pictures));
  const page = await app.open(path.join(folder, 'drawings.epub'));
  await expect.poll(() => shown(page, '.fig-image'), untilAllAreTried).toContain(true);
  // Pictures come near the page.
  await page.keyboard.press('PageDown');
  await expect
    .poll(() => shown(page, '.fig-image'), untilAllAreTried)
    .toEqual(all.map(([name]) => (name in HOSTILE ? null : true)));
  expect(await page.locator('.fig-missing').count()).toBe(Object.keys(HOSTILE).length);
});

it('names them in a Markdown document', async () => {
  for (const [name, source] of all) writeFileSync(path.join(folder, `${name}.svg`), source);
  writeFileSync(path.join(folder, 'a.md'), all.map(([name]) => `![${name}](<${name}.svg>)`).join('\n\n'));
  const page = await app.open(path.join(folder, 'a.md'));
  await page.locator('#view-mode-seg [data-mode="markdown"]').click();
  const view = page.locator('#markdown-view');
  await expect.poll(() => shown(page, '#markdown-view img')).toEqual(Object.keys(ORDINARY).map(() => true));
  await expect
    .poll(() => view.locator('button.md-image').allTextContents())
    .toEqual(Object.keys(HOSTILE).map((name) => `图片加载失败：${name}`));
});
