/**
 * Small files that come to a hundred thousand things on the page: how long each takes to open, and how long another window
 * waits meanwhile for lines of its own file.
 */

import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { PageId } from '../src/bridge/transport.ts';
import { createWorkspaces } from '../src/main/project/workspaces.ts';
import { launchApp, removeFolder } from '../test/launch.ts';
import { makePng } from '../test/picture/make-png.ts';
import type { ShellWindow } from '../test/shell/window.ts';
import { zip } from '../test/zip.ts';

declare const window: ShellWindow;

export const name = 'Small files that come to a hundred thousand things, and the window beside them';

const ASK_EVERY_MS = 20;
const MARKS = 20_000;

/**
 * Made when the run begins. The 100,000 pictures share one image and the 100,000 references one
 * note, so the files stay small while the page gets an element for each.
 */
const FILES = {
  'raised.docx': () =>
    word('<w:r><w:rPr><w:vertAlign w:val="superscript"/></w:rPr><w:t>a</w:t></w:r>'.repeat(50_000)),
  'lines.docx': () => word(`<w:r>${'<w:t>a</w:t><w:br/>'.repeat(99_000)}</w:r>`),
  'pictures.epub': () => book(`<p>${'<img src="a.png" alt=""/>'.repeat(100_000)}</p>`),
  'notes.epub': () =>
    book(
      `${'<p>a<a epub:type="noteref" href="#n">1</a></p>'.repeat(100_000)}<aside epub:type="footnote" id="n">n</aside>`,
    ),
  'marked.epub': () => book('<p>Words that many have marked.</p>'.repeat(2000)),
} as const;

export async function run(): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'hostile-'));
  const log = path.join(folder, 'log.txt');
  writeFileSync(log, Array.from({ length: 10_000 }, (_, line) => `line ${line}`).join('\n'));
  for (const [name, make] of Object.entries(FILES)) writeFileSync(path.join(folder, name), make());
  await mark(path.join(folder, 'marked.epub'));
  try {
    for (const name of Object.keys(FILES)) {
      const { openedMs, longestWaitMs } = await measure(log, path.join(folder, name));
      console.log(
        `  ${name}: open after ${(openedMs / 1000).toFixed(1)} s (aim: at most 5); the other window waited ${longestWaitMs.toFixed(0)} ms at most (aim: 50)`,
      );
    }
  } finally {
    await removeFolder(folder);
  }
}

/**
 * A new application for each file, so that no work left over from one falls into the times of the
 * next. The first window shows the log, the second opens the file.
 */
async function measure(log: string, file: string) {
  const app = await launchApp({ main: path.resolve('dist/main.js'), args: [log] });
  try {
    const page = await app.nextPage();
    await page.evaluate(() => window.koviReader.window.open({ kind: 'empty' }));
    const other = await app.nextPage();
    // Lets both windows finish starting, which would otherwise count as waiting.
    await sleep(2000);
    // Not awaited here: the questions have to run while the other window opens the file. The
    // answer is collected after `openedMs` is taken, so the ten seconds of asking don't count as
    // opening.
    const waits = askForLines(page, log);
    const started = performance.now();
    await other.evaluate((file) => window.__openByPath(file), file);
    const openedMs = performance.now() - started;
    return { openedMs, longestWaitMs: await waits };
  } finally {
    await app.stop();
  }
}

/** The longest wait for an answer within ten seconds. */
function askForLines(page: Page, file: string): Promise<number> {
  return page.evaluate(
    async ([file, every]) => {
      let longest = 0;
      // The time is looked at between two questions. An answer that is still due when the ten
      // seconds end is waited for, and counts in full.
      for (const start = performance.now(); performance.now() - start < 10_000; ) {
        const asked = performance.now();
        await window.koviReader.bigfile.readLines(file, 0, 20);
        longest = Math.max(longest, performance.now() - asked);
        await new Promise((resolve) => setTimeout(resolve, every));
      }
      return longest;
    },
    [file, ASK_EVERY_MS] as const,
  );
}

/** By a stranger, in the folder of the book. */
async function mark(book: string): Promise<void> {
  // Inside the folder of the book, so that it is deleted with it at the end of the run.
  const userDataDir = path.join(path.dirname(book), 'stranger');
  const store = createWorkspaces({ userDataDir }).storeOfRoot(0 as PageId, path.dirname(book));
  // Ten marks on each of the 2000 paragraphs of `marked.epub`, all on the same first five
  // characters, 'Words': marks 1, 2001, 4001 and so on lie on paragraph 1. The number of
  // paragraphs and the text have to match what FILES puts into that book.
  const marks = Array.from({ length: MARKS }, (_, n) => ({
    ...{ id: String(n), chapter: 0, paragraph: n % 2000, start: 0, end: 5 },
    ...{ type: 'highlight', text: 'Words', note: '', createdAt: new Date(n).toISOString() },
  }));
  await store.writeAnnotations(book, marks);
}

/**
 * A document of one paragraph, with the two parts that it needs. `content` goes in as it is, so it
 * has to be well-formed XML that may stand in a `w:p`.
 */
function word(content: string): Buffer {
  const names = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
  return zip({
    '[Content_Types].xml': '<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"/>',
    'word/document.xml': `<w:document ${names}><w:body><w:p>${content}</w:p></w:body></w:document>`,
  });
}

/**
 * A book of one chapter. The container leads to `c.opf`, whose spine names `c.xhtml`, which holds
 * `content` unescaped. The picture is packed whether or not the chapter shows it.
 */
function book(content: string): Buffer {
  const container = 'urn:oasis:names:tc:opendocument:xmlns:container';
  const names = 'xmlns="http://www.w3.org/1999/xhtml" xmlns:epub="http://www.idpf.org/2007/ops"';
  // EPUB wants `mimetype` as the first entry of the archive, so it stays at the top.
  return zip({
    mimetype: 'application/epub+zip',
    'META-INF/container.xml': `<container xmlns="${container}"><rootfiles><rootfile full-path="c.opf"/></rootfiles></container>`,
    'c.opf': `<package xmlns="http://www.idpf.org/2007/opf"><metadata/><manifest>
      <item id="c" href="c.xhtml" media-type="application/xhtml+xml"/><item id="a" href="a.png" media-type="image/png"/>
      </manifest><spine><itemref idref="c"/></spine></package>`,
    'a.png': makePng(1, 1),
    'c.xhtml': `<html ${names}><body>${content}</body></html>`,
  });
}
