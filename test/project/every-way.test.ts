/** A book and a table with all that can be kept about them, opened in every way there is, in the real application. */
import { mkdirSync, mkdtempSync, realpathSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { ReaderView } from '../../src/renderer/book/reader-view.ts';
import { epubOf } from '../books/epub.ts';
import { novel } from '../books/novel.ts';
import { removeFolder, startApp } from '../harness.ts';
import { closeWindow, openIn, type ShellWindow, topLine } from '../shell/window.ts';

let folder: string;
let userDataDir: string;
const at = (...names: string[]) => path.join(folder, ...names);

beforeAll(() => {
  folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'kovi-ways-')));
  userDataDir = at('user');
  mkdirSync(at('library/shelf'), { recursive: true });
  mkdirSync(at('links'));
  mkdirSync(at('bin'));
  writeFileSync(at('library/shelf/home.epub'), epubOf(novel(60_000)));
  const rows = Array.from({ length: 900 }, (_, n) => `${n},${n % 7}`);
  writeFileSync(at('library/shelf/data.csv'), ['report,', 'id,amount', ...rows].join('\n'));
  symlinkSync(at('library/shelf/home.epub'), at('links/home.epub'));
  symlinkSync(at('library/shelf/data.csv'), at('links/data.csv'));
  symlinkSync(at('library'), at('links/library'));
  writeFileSync(at('bin/zenity'), `#!/bin/sh\ncat "${at('choice')}"\n`, { mode: 0o755 });
});
afterAll(() => removeFolder(folder));

const start = (...args: string[]) =>
  startApp({ args, userDataDir, env: { PATH: `${at('bin')}:${process.env.PATH}` } });

const inPage = <T>(page: Page, run: (window: ShellWindow) => T) =>
  page.evaluate(`(${run})(window)`) as Promise<Awaited<T>>;

type ReaderWindow = ShellWindow & { readonly __reader: ReaderView };

/** What a person sees of what was kept: place, fog, look, and marks or header. */
async function seen(page: Page): Promise<unknown> {
  const fog = await inPage(page, ({ __lifecycle: { openPath }, koviReader }) =>
    openPath ? koviReader.project.loadFog(openPath) : null,
  );
  if ((await inPage(page, ({ __lifecycle }) => __lifecycle.domain)) !== 'epub') {
    return [await topLine(page), fog, await page.locator('#table-head .cell').count()];
  }
  const place = await inPage(page, (window) => {
    const { __reader: reader } = window as ReaderWindow;
    return [reader.place().chapter, reader.place().paragraph, reader.options.fogDensity];
  });
  return [...place, fog, await page.locator('#content mark').allTextContents()];
}

/** Marks, and chooses how the file is shown. */
async function use(page: Page, file: string): Promise<void> {
  await page.evaluate(async (file) => {
    const { koviReader, __setOption, __reader: reader } = window as unknown as ReaderWindow;
    await koviReader.project.saveFog(file, [[3, 0, 2]]);
    if (file.endsWith('.csv')) {
      await koviReader.table.setFileSetting(file, { headerRows: 2 });
      __setOption('schema', 'on');
      return;
    }
    const text = reader.doc!.chapters[1]!.paragraphs[2]!.slice(0, 4);
    const mark = { id: 'm', chapter: 1, paragraph: 2, start: 0, end: 4, type: 'highlight', text, note: '' };
    await koviReader.project.addAnnotation(file, mark);
    dispatchEvent(new Event('focus'));
    __setOption('fogDensity', 'heavy');
  }, file);
}

/** Reads on until the place is kept: it is followed only once the file is where it was left. */
async function readOn(page: Page, file: string): Promise<void> {
  for (let on = 0, isKept = false; !isKept; on++) {
    isKept = await page.evaluate(
      async ([file, on]) => {
        const { koviReader, __textView, __reader: reader } = window as unknown as ReaderWindow;
        if (file.endsWith('.csv')) __textView.gotoLine(500 + on);
        else reader.reveal({ chapter: 1, paragraph: 2 + on, offset: 0 });
        await new Promise((resolve) => setTimeout(resolve, 1000));
        return (await koviReader.project.loadPosition(file)) !== null;
      },
      [file, on] as const,
    );
  }
}

/** Opens a file of the shelf in this window. */
type Way = (page: Page, name: string) => Promise<unknown>;

async function fromTree(page: Page, root: string, folders: readonly string[], name: string): Promise<void> {
  await page.evaluate((root) => (window as unknown as ShellWindow).__fileTree.openProject(root), root);
  for (const each of [...folders, name]) {
    await page.locator(`#file-tree-list [data-rel$="${each}"]`).click();
  }
}

async function drop(page: Page, file: string): Promise<void> {
  const driver = await page.context().newCDPSession(page);
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    const data = { items: [], files: [file], dragOperationsMask: 1 };
    await driver.send('Input.dispatchDragEvent', { type, x: 300, y: 300, data });
  }
}

const WAYS: Readonly<Record<string, Way>> = {
  'the tree': (page, name) => fromTree(page, at('library'), ['shelf'], name),
  'the dialog': async (page, name) => {
    writeFileSync(at('choice'), at('library/shelf', name));
    await page.evaluate(() => document.getElementById('btn-open')!.click());
  },
  'a double click': (page, name) => openIn(page, at('library/shelf', name)),
  'a drop': (page, name) => drop(page, at('library/shelf', name)),
  'a recent folder': (page, name) => fromTree(page, at('library/shelf'), [], name),
  'a link to the file': (page, name) => openIn(page, at('links', name)),
  'a link to the folder': (page, name) => fromTree(page, at('links/library'), ['shelf'], name),
  'the folder above': (page, name) => fromTree(page, folder, ['library', 'shelf'], name),
};

/** The window shows nothing afterwards, and is on no folder. */
const closeAll = (page: Page) =>
  page.evaluate(async () => {
    await (window as unknown as ShellWindow).__lifecycle.closeFile();
    await window.koviReader.project.closeRoot();
  });

it('shows what was kept about a book and a table, whichever way they are opened', async () => {
  const first = await start();
  const page = await first.nextPage();
  await page.waitForFunction(() => '__openByPath' in window);
  const kept = new Map<string, unknown>();
  for (const [name, title, expected] of [
    ['home.epub', '渡口', [1, expect.any(Number), 'heavy', [[3, 0, 2]], [expect.any(String)]]],
    ['data.csv', 'data.csv', [expect.stringMatching(/^50\d /), [[3, 0, 2]], 4]],
  ] as const) {
    await WAYS['the tree']!(page, name);
    await expect.poll(() => page.title()).toContain(title);
    await use(page, at('library/shelf', name));
    await readOn(page, at('library/shelf', name));
    await expect.poll(() => seen(page), { message: name }).toEqual(expected);
    kept.set(name, await seen(page));
  }
  await closeWindow(page);
  await first.ended;

  const again = await (await start()).nextPage();
  await again.waitForFunction(() => '__openByPath' in window);
  const openAll = async (ways: Readonly<Record<string, Way>>) => {
    for (const [way, open] of Object.entries(ways)) {
      for (const [name, expected] of kept) {
        await closeAll(again);
        await open(again, name);
        await expect.poll(() => seen(again), { message: `${name} by ${way}` }).toEqual(expected);
      }
    }
  };
  await openAll(WAYS);
  await closeAll(again);
  renameSync(at('library'), at('books'));
  await openAll({ 'the renamed folder': (page, name) => fromTree(page, at('books'), ['shelf'], name) });
});
