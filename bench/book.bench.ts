/**
 * Long novels, of few chapters and of very many: the first page against the same text as a plain file, and page turns. One
 * whose lines are parted by breaks is read like one of paragraphs.
 */

import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import type { DocumentModel } from '../src/core/book/document.ts';
import type { ReaderView } from '../src/renderer/book/reader-view.ts';
import { epubOf } from '../test/books/epub.ts';
import { novel } from '../test/books/novel.ts';
import { launchApp, removeFolder } from '../test/launch.ts';
import type { ShellWindow } from '../test/shell/window.ts';

export const name = 'Long novels';

const NOVELS = [
  { characters: 4_000_000, chapters: 1500 },
  { characters: 3_000_000, chapters: 375 },
];
/** In one document. */
const BROKEN_LENGTH = 500_000;
const ROUNDS = 5;
const TURNS = 40;
/** For what the window does after it has shown a file. */
const SETTLE_MS = 1000;
const OPEN_AIM_MS = 500;
const TURN_AIM_MS = 100;

/** Of the page: only functions handed to `evaluate` see it. */
declare const __reader: ReaderView;

export async function run(): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'book-'));
  const app = await launchApp({ main: path.resolve('dist/main.js') });
  try {
    const page = await app.nextPage();
    for (const { characters, chapters } of NOVELS) {
      const more = await moreMs(page, folder, novel(characters, characters / chapters));
      const label = `${characters / 1_000_000} million characters in ${chapters} chapters`;
      console.log(`  ${label}: ${more} ms more than as a plain file (aim: at most ${OPEN_AIM_MS})`);
    }
    const turns = await turnMs(page);
    const [usual, worst] = [median(turns), Math.max(...turns)].map(Math.round);
    console.log(`  page turns  ${usual} ms, the slowest ${worst} ms (aim: at most ${TURN_AIM_MS})`);
    const [first, turn] = await brokenRatios(page, folder);
    console.log(
      `  lines parted by breaks: first page ${first}, page turns ${turn} times those of paragraphs (aim: 1)`,
    );
  } finally {
    await app.stop();
    await removeFolder(folder);
  }
}

/** How much later the first page of a book comes than that of the same text in a plain file. */
async function moreMs(page: Page, folder: string, doc: DocumentModel): Promise<number> {
  const [book, text] = [path.join(folder, 'novel.epub'), path.join(folder, 'novel.txt')];
  writeFileSync(book, epubOf(doc));
  writeFileSync(text, doc.chapters.flatMap(({ title, paragraphs }) => [title, ...paragraphs]).join('\n'));
  const times: Record<string, number[]> = { [book]: [], [text]: [] };
  for (let round = 0; round < ROUNDS; round++) {
    for (const file of [text, book]) {
      await page.waitForTimeout(SETTLE_MS);
      times[file]!.push(await openMs(page, file));
    }
  }
  return Math.round(median(times[book]!) - median(times[text]!));
}

/** The same text in paragraphs, and in one whose lines they are. */
async function brokenRatios(page: Page, folder: string): Promise<readonly string[]> {
  const { title, chapters } = novel(BROKEN_LENGTH, BROKEN_LENGTH);
  const broken = chapters.map((chapter) => ({ ...chapter, paragraphs: [chapter.paragraphs.join('\n')] }));
  const files = [chapters, broken].map((chapters, at) => {
    const file = path.join(folder, `lines${at}.epub`);
    writeFileSync(file, epubOf({ title, chapters }));
    return { file, first: [] as number[], turns: [] as number[] };
  });
  for (let round = 0; round < ROUNDS; round++) {
    for (const { file, first, turns } of files) {
      await page.waitForTimeout(SETTLE_MS);
      first.push(await openMs(page, file));
      turns.push(...(await turnMs(page)));
    }
  }
  const [paragraphs, lines] = files as [(typeof files)[0], (typeof files)[0]];
  return (['first', 'turns'] as const).map((what) =>
    (median(lines[what]) / median(paragraphs[what])).toFixed(1),
  );
}

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[values.length >> 1]!;

/** Until the frame with the first page is done. */
function openMs(page: Page, file: string): Promise<number> {
  return page.evaluate(async (file) => {
    const started = performance.now();
    await (window as unknown as ShellWindow).__openByPath(file);
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    return performance.now() - started;
  }, file);
}

/** In the first chapters, then after jumps, while the rest of the book is still being laid out. */
function turnMs(page: Page): Promise<number[]> {
  return page.evaluate(async (turns) => {
    const times: number[] = [];
    for (let turn = 0; turn < turns; turn++) {
      if (turn % 8 === 7) __reader.restoreProgress(turn / turns);
      const started = performance.now();
      __reader.nextPage();
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      times.push(performance.now() - started);
    }
    return times;
  }, TURNS);
}
