// The modes of the text view in the real browser: formatted JSON of every shape and size, its check, and Markdown.
import path from 'node:path';
import { build, type OutputFile } from 'esbuild';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it, onTestFinished } from 'vitest';
import { findBrowser } from '../../src/platform/find-browser.ts';
import type { JsonFileName } from './json-files.ts';
import type { JsonHarness } from './json-page.ts';

declare const jsonHarness: JsonHarness;

const SITE = 'http://text-view.localhost/';
const DOCUMENT = `<!doctype html><meta charset="utf-8">
  <link rel="stylesheet" href="page.css"><link rel="stylesheet" href="markdown.css">
  <div id="text-view" tabindex="0"></div><script type="module" src="json-page.js"></script>`;

let browser: Browser;
let built: readonly OutputFile[];
beforeAll(async () => {
  const folder = import.meta.dirname;
  const source = path.resolve(folder, '../../src/renderer');
  const result = await build({
    entryPoints: {
      'json-page': `${folder}/json-page.ts`,
      'json.worker': `${source}/json/json.worker.ts`,
      page: `${folder}/page.css`,
      markdown: `${source}/markdown/markdown.css`,
    },
    bundle: true,
    format: 'esm',
    outdir: '/',
    write: false,
  });
  built = result.outputFiles;
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined });
});
afterAll(() => browser?.close());

async function open(file: JsonFileName): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 1100, height: 700 } });
  onTestFinished(() => page.close());
  await page.route(`${SITE}**`, (route) => {
    const { pathname } = new URL(route.request().url());
    const body = built.find((output) => output.path === pathname)?.text;
    const contentType = pathname.endsWith('.css') ? 'text/css' : 'text/javascript';
    return route.fulfill(body ? { contentType, body } : { contentType: 'text/html', body: DOCUMENT });
  });
  await page.goto(`${SITE}?file=${file}`);
  await page.waitForFunction(() => 'jsonHarness' in window);
  await page.evaluate(() => jsonHarness.rest());
  return page;
}

/** What stands at the top of the screen: line number and text. */
const topRow = (page: Page) =>
  page.evaluate(async () => {
    await jsonHarness.rest();
    return jsonHarness.rows()[0]!;
  });

const switchTo = (page: Page, mode: string) =>
  page.evaluate((mode) => jsonHarness.modes.setViewMode(mode), mode);

describe('a document', () => {
  it('is shown formatted at the line that was read, and leads back to it', async () => {
    const page = await open('pretty');
    await page.evaluate(() => jsonHarness.view.gotoLine(507));
    const read = await topRow(page);
    expect(await switchTo(page, 'json')).toMatchObject({ changed: true, mode: 'json', truncated: false });
    const formatted = await topRow(page);
    expect(formatted.text.trim()).toBe(read.text.trim());
    expect(
      await page.evaluate(() => jsonHarness.view.originalLineOf(jsonHarness.view.list.currentLine)),
    ).toBe(507);

    await switchTo(page, 'plain');
    expect(await topRow(page)).toEqual(read);
    await switchTo(page, 'json');
    expect(await topRow(page)).toEqual(formatted);
    // From another place it leads to the line of that place.
    await page.evaluate(() => jsonHarness.view.gotoLine(jsonHarness.modes.jsonViewLineOf(2000)));
    await switchTo(page, 'plain');
    expect((await topRow(page)).number).toBe('2001');
  });

  it('folds, and keeps the numbers of its lines', async () => {
    const page = await open('pretty');
    await switchTo(page, 'json');
    await page.click('[data-line="4"] .json-fold-toggle');
    expect(await page.evaluate(() => jsonHarness.rows().slice(0, 2))).toEqual([
      { number: '4', text: '    { ⟨14行⟩' },
      { number: '19', text: '    },' },
    ]);
    // The button of the same node stays the one that keys press.
    await page.focus('[data-line="4"] .json-fold-toggle');
    await page.keyboard.press('Enter');
    expect(await page.locator(':focus').getAttribute('aria-label')).toBe('折叠第 4 行');
    await page.keyboard.press(' ');
    expect(await page.locator(':focus').getAttribute('aria-label')).toBe('展开第 4 行');

    const folds = await page.evaluate(() => {
      const { modes, view } = jsonHarness;
      const all = view.list.totalLines;
      const changes = [
        modes.collapseJsonToTopLevel(),
        modes.collapseJsonToTopLevel(),
        view.list.totalLines,
        modes.expandAllJsonFolds(),
        modes.expandAllJsonFolds(),
      ];
      return { changes, hidden: view.list.totalLines - all };
    });
    expect(folds).toEqual({ changes: [true, false, 5, true, false], hidden: 14 });
  });

  it('in one line of 20 MB is formatted while the page answers input', async () => {
    const page = await open('oneLine');
    const { deafMs, result } = await page.evaluate(() =>
      jsonHarness.deafWhile(() => jsonHarness.modes.setViewMode('json')),
    );
    expect(result).toMatchObject({ changed: true, expanded: 170_002 });
    expect(deafMs).toBeLessThan(result.ms! / 5);
    await page.evaluate(() => jsonHarness.view.gotoLine(100_000));
    const read = await topRow(page);
    expect(read.number).toBe('100001');
    const reads = () => page.evaluate(() => jsonHarness.api.reads.length);
    const before = await reads();
    await switchTo(page, 'plain');
    expect(await reads()).toBe(before);
    await switchTo(page, 'json');
    expect(await topRow(page)).toEqual(read);
  });

  it('is told its true fault', async () => {
    const page = await open('broken');
    const fault = '第 28 行第 9 列：对象最后一项后面多了逗号';
    expect(await switchTo(page, 'json')).toMatchObject({
      changed: false,
      mode: 'plain',
      error: `${fault} —— 先处理这个错误再展开`,
    });
    const found = await page.evaluate(() => jsonHarness.modes.runJsonLint());
    expect(found).toMatchObject({ ok: false, errors: [{ line: 27, col: 9 }], checked: 1 });
    expect(await page.locator('.json-error .line-no').allTextContents()).toEqual(['28']);
  });

  it('in one line has its notes on the rows they are about', async () => {
    const page = await open('noted');
    expect(await page.evaluate(() => jsonHarness.modes.runJsonLint())).toMatchObject({
      ok: true,
      notes: [{ code: 'unsafe-integer' }, { code: 'duplicate-key' }],
    });
    await switchTo(page, 'json');
    expect(await page.locator('.json-note .line-no').allTextContents()).toEqual(['2', '8']);
  });
});

describe('a million rows of JSON', () => {
  it('show the line that was read, and the one that is jumped to', async () => {
    const page = await open('records');
    await page.evaluate(() => jsonHarness.view.gotoLine(600_000));
    expect(await switchTo(page, 'json')).toMatchObject({ changed: true, estimated: false });
    const shown = () => page.evaluate(() => jsonHarness.rows().map((row) => row.text));
    expect((await shown()).slice(0, 4)).toEqual([
      '{',
      '  "time": "05:0",',
      '  "level": "INFO",',
      '  "id": 600000,',
    ]);
    for (const line of [301_300, 512 * 900, 600_010]) {
      await page.evaluate((line) => {
        jsonHarness.view.gotoLine(jsonHarness.modes.jsonViewLineOf(line), 'center');
      }, line);
      await topRow(page);
      const place = (await shown()).indexOf(`  "id": ${line},`);
      expect(place).toBeGreaterThan(10);
      expect(place).toBeLessThan(22);
    }
    await page.evaluate(() => jsonHarness.view.gotoLine(jsonHarness.view.list.totalLines - 1));
    await topRow(page);
    expect((await shown()).at(-1)).toBe('}');
    await switchTo(page, 'plain');
    expect(Number((await topRow(page)).number)).toBeGreaterThan(999_950);
  });

  it('stay where they are while the wheel brings unread ones', async () => {
    const page = await open('records');
    await switchTo(page, 'json');
    // Into the second of the blocks in memory: a few strokes up, the one before them is needed.
    await page.evaluate(async () => {
      const { modes, view, rest } = jsonHarness;
      view.gotoLine(modes.jsonViewLineOf(700 * 300 + 100));
      await rest();
      const { blocks, blockSize } = modes.json.window!;
      const second = [...blocks.keys()].sort((a, b) => a - b).find((block) => block > 2)! + 1;
      view.gotoLine(modes.jsonViewLineOf(second * blockSize + 12));
    });
    await topRow(page);
    await page.mouse.move(500, 300);
    const places = async () => {
      const tops = await page.evaluate(async () => {
        const tops = () =>
          [...document.querySelectorAll('.line')].flatMap((row): [string, number][] => {
            const id = /"id": \d+/.exec(row.textContent)?.[0];
            return id ? [[id, Math.round(row.getBoundingClientRect().top)]] : [];
          });
        for (let before = ''; before !== String(tops()); ) {
          before = String(tops());
          await new Promise((resolve) => setTimeout(resolve, 80));
        }
        return tops();
      });
      return new Map(tops);
    };
    const reads = await page.evaluate(() => jsonHarness.api.reads.length);
    let before = await places();
    for (let stroke = 0; (await page.evaluate(() => jsonHarness.api.reads.length)) === reads; stroke++) {
      expect(stroke).toBeLessThan(200);
      await page.mouse.wheel(0, -500);
      const after = await places();
      const shared = [...before.keys()].filter((id) => after.has(id));
      for (const id of shared) expect(Math.abs(after.get(id)! - before.get(id)! - 500)).toBeLessThan(3);
      before = after;
    }
  });

  it('are checked until enough is found', async () => {
    const page = await open('faulty');
    const found = await page.evaluate(async () => {
      const found = await jsonHarness.modes.runJsonLint();
      return found.cancelled ? null : { ...found, errors: found.errors.length };
    });
    expect(found).toMatchObject({ ok: false, errors: 500, checked: 2000, truncated: true, shape: 'lines' });
  });
});

it('ends with the last row, however much longer the rows became', async () => {
  const page = await open('growing');
  await switchTo(page, 'json');
  await page.evaluate(() => jsonHarness.view.gotoLine(jsonHarness.view.list.totalLines - 1));
  await topRow(page);
  const { last, total } = await page.evaluate(() => ({
    last: Number(jsonHarness.rows().at(-1)?.number),
    total: jsonHarness.view.list.totalLines,
  }));
  expect(last).toBe(total);
});

it('shows a log with the JSON inside its lines', async () => {
  const page = await open('log');
  expect(await switchTo(page, 'json')).toMatchObject({ changed: true });
  expect(await page.evaluate(() => jsonHarness.rows().slice(0, 3))).toEqual([
    { number: '1', text: '2026-12-30 05:12:00 INFO' },
    { number: '2', text: '{' },
    { number: '3', text: '  "time": "05:0",' },
  ]);
});

describe('a switch', () => {
  it('to Markdown and back keeps the line; a refused one changes nothing', async () => {
    const page = await open('readme');
    await page.evaluate(() => jsonHarness.view.gotoLine(43));
    expect(await switchTo(page, 'markdown')).toMatchObject({
      changed: true,
      mode: 'markdown',
      viewLines: 240,
    });
    expect(await switchTo(page, 'json')).toMatchObject({
      mode: 'markdown',
      error: '这个文件里没有找到 JSON',
    });
    expect(await page.locator('#markdown-view').isVisible()).toBe(true);
    await switchTo(page, 'plain');
    expect((await topRow(page)).number).toBe('44');
  });

  it('to and fro leads to the same spot of a paragraph', async () => {
    const page = await open('readme');
    await switchTo(page, 'markdown');
    const scrolled = (top?: number) =>
      page.evaluate((top) => {
        const { host } = jsonHarness.modes.markdown;
        if (top !== undefined) host.scrollTop = top;
        return host.scrollTop;
      }, top);
    const place = await scrolled(1234);
    for (let round = 0; round < 3; round++) {
      await switchTo(page, 'plain');
      await switchTo(page, 'markdown');
    }
    expect(await scrolled()).toBe(place);
  });

  it('gives way to a newer one, and to another file', async () => {
    const page = await open('pretty');
    const results = await page.evaluate(async () => {
      const { modes, open, view } = jsonHarness;
      const first = modes.setViewMode('json');
      const second = modes.setViewMode('table');
      const third = modes.setViewMode('json');
      open('readme');
      return [await first, await second, await third, view.viewMode];
    });
    expect(results).toMatchObject([
      { cancelled: true },
      { changed: false, mode: 'plain' },
      { cancelled: true },
      'plain',
    ]);
  });

  it('says why it is refused', async () => {
    const page = await open('pretty');
    const refused = await page.evaluate(async () => {
      const { modes, api, view, open, rest } = jsonHarness;
      const errorOf = async (mode: string) => {
        const result = await modes.setViewMode(mode);
        return 'error' in result ? result.error : 'shown';
      };
      const errors = [await errorOf('markdown')];
      api.failNext = true;
      errors.push(await errorOf('json'));
      open('deep');
      errors.push(await errorOf('json'));
      open('pretty');
      await rest();
      await view.applyFilter('status');
      errors.push(await errorOf('json'));
      errors.push((await modes.runJsonLint().catch((fault: Error) => fault.message)) as string);
      return errors;
    });
    expect(refused).toEqual([
      '仅 Markdown 文件可使用此视图',
      '读取失败',
      '嵌套超过 32 层，无法完整展开，已保持原文显示',
      '请先取消原文过滤，再查看完整 JSON',
      '请先取消过滤，再校验完整 JSON',
    ]);
  });
});
