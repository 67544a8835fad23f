/** Comparisons as a person uses them: in the real window, by keys and buttons. */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { removeFolder, shareApp, startApp } from '../harness.ts';
import type { ShellWindow } from '../shell/window.ts';

declare const window: ShellWindow;

const running = shareApp();
let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi 对比 '));
});
afterAll(() => removeFolder(folder));

function write(name: string, lines: readonly string[], end = '\n'): string {
  const file = path.join(folder, name);
  writeFileSync(file, lines.join(end) + end);
  return file;
}

async function compare(page: Page, a: string, b: string): Promise<void> {
  await page.evaluate(([a, b]) => window.__diff.enter(a!, b!), [a, b]);
  await page.waitForFunction(() => window.__diff.hunksReady);
}

const positionOf = (page: Page) => page.evaluate(() => window.__diff.changePos.index);

/** The numbers and texts of the rows that the viewport shows. */
const visibleRows = (page: Page) =>
  page.locator('#diff-view').evaluate((view) => {
    const { top, bottom } = view.getBoundingClientRect();
    const rows = [...view.querySelectorAll<HTMLElement>('.diff-line')].filter((row) => {
      const box = row.getBoundingClientRect();
      return box.bottom > top + 1 && box.top < bottom - 1;
    });
    return rows.map((row) => ({
      line: Number(row.dataset.lineNo),
      text: row.querySelector('.diff-line-body')!.textContent,
    }));
  });

it('walks through a log of 30,000 lines, by rows and by changes', async () => {
  const lines = Array.from({ length: 30_000 }, (_, line) => `INFO request ${line} done`);
  const changed = lines.map((text, line) => (line % 1_500 === 150 ? text.replace('INFO', 'WARN') : text));
  const page = await running.open();
  await compare(page, write('a.log', lines), write('b.log', changed));

  const view = page.locator('#diff-view');
  const height = await page
    .locator('.diff-line')
    .first()
    .evaluate((row) => (row as HTMLElement).offsetHeight);
  const wrong: number[] = [];
  for (const row of [...Array(10).keys()].map((step) => 12_000 - 10 * step).concat(60, 50, 0)) {
    await view.evaluate((element, top) => void (element.scrollTop = top), row * height);
    await expect.poll(async () => (await visibleRows(page))[0]?.line).toBe(row);
    for (const { line, text } of await visibleRows(page)) {
      if (!text.includes(`request ${line} done`)) wrong.push(line);
    }
  }
  expect(wrong).toEqual([]);

  const seen: number[] = [];
  for (let step = 0; step <= 20; step++) {
    await page.keyboard.press('n');
    seen.push(await positionOf(page));
  }
  expect(new Set(seen).size).toBe(20);
  expect(seen.at(-1)).toBe(seen[0]);

  await page.click('#diff-only-toggle');
  await expect.poll(async () => (await visibleRows(page))[0]?.text).toBe('⋯ 147 行相同 ⋯');
  await page.keyboard.press('Control+f');
  await page.keyboard.type('request 20000 ');
  await expect.poll(() => page.locator('.diff-hit-cur').textContent()).toBe('request 20000 ');
  await page.keyboard.press('Escape');
  expect(await page.locator('.diff-hit').count()).toBe(0);
});

it('keeps the columns of a wide table under their names, in both panes', async () => {
  const names = Array.from({ length: 60 }, (_, column) => (column === 0 ? 'id' : `column ${column}`));
  const rows = Array.from({ length: 5_000 }, (_, row) => names.map((_, column) => `${row * (column + 1)}`));
  const withColumn = rows.map((row) => row.toSpliced(30, 0, 'new'));
  withColumn[20]![56] = 'changed';
  const table = (head: readonly string[], body: readonly (readonly string[])[]) =>
    [head, ...body].map((row) => row.join(','));
  const a = write('a.csv', table(names, rows), '\r\n');
  const b = write('b.csv', table(names.toSpliced(30, 0, 'added'), withColumn), '\r\n');
  const page = await running.open();
  await compare(page, a, b);
  await page.click('#diff-layout-toggle');
  const bar = page.locator('#diff-hbar');
  await bar.evaluate((element) => void (element.scrollLeft = 1e6));
  await expect.poll(() => page.locator('[data-cell-diff="changed"]').count()).toBe(2);

  const farthest = await page.evaluate(() => {
    const leftsIn = (pane: Element) =>
      [...pane.querySelectorAll<HTMLElement>('.diff-cell')].map(
        (cell) => [cell.dataset.col, cell.getBoundingClientRect().left] as const,
      );
    const heads = [...document.querySelectorAll('#diff-head .diff-side')].map(
      (pane) => new Map(leftsIn(pane)),
    );
    const rows = [...document.querySelectorAll('#diff-view .diff-line')];
    const apart = rows.flatMap((row) =>
      [...row.querySelectorAll('.diff-side')].flatMap((pane, side) =>
        leftsIn(pane).map(([column, left]) => Math.abs(left - heads[side]!.get(column)!)),
      ),
    );
    return apart.length > 500 ? Math.max(...apart) : 'nothing drawn';
  });
  expect(farthest).toBeLessThan(1);

  const shift = await bar.evaluate((element) => element.scrollLeft);
  await page.locator('#diff-view').press('End');
  // The names stand above the rows, since they differ.
  await expect.poll(async () => (await visibleRows(page)).at(-1)?.line).toBe(5_000);
  expect(await bar.evaluate((element) => element.scrollLeft)).toBe(shift);
});

it('finds a JSON file the same that was only written otherwise, and folds one that differs', async () => {
  const packages = Object.fromEntries(
    Array.from({ length: 200 }, (_, at) => [`package-${at}`, { version: `1.${at}.0`, needs: [at, 'x'] }]),
  );
  const write_ = (name: string, value: object, indent: number) =>
    write(name, [JSON.stringify(value, null, indent)]);
  const a = write_('a.json', { name: 'lock', packages }, 2);
  const page = await running.open();
  await compare(page, a, write_('b.json', { packages, name: 'lock' }, 2));
  const summary = page.locator('#diff-summary');
  expect(await summary.textContent()).toBe('两侧内容相同（已忽略缩进与键序）');
  await page.click('#diff-mode-text');
  await expect.poll(() => summary.textContent()).toMatch(/^\+\d+ -\d+ ~\d+/);

  const other = {
    name: 'lock',
    packages: { ...packages, 'package-5': { version: '1.5.1', needs: [5, 'x'] } },
  };
  await compare(page, a, write_('c.json', other, 4));
  await expect.poll(() => page.locator('[data-diff-active]').textContent()).toContain('"version": "1.5.01"');
  await page.locator('.diff-json-fold[data-json-key="/packages/package-5"]').click();
  await expect.poll(() => page.locator('.diff-json-sum').textContent()).toBe('⟨5 行 · 1 处改动⟩');
  // A jump shows what was folded.
  await page.keyboard.press('n');
  await expect.poll(() => page.locator('[data-diff-active]').count()).toBe(1);
});

it('copies from one pane the lines of its file, and tells files of one name apart', async () => {
  const page = await running.open();
  const long = 'x'.repeat(40_000);
  const writeVersion = (version: string, lines: readonly string[]) => {
    mkdirSync(path.join(folder, version));
    return write(`${version}/t.csv`, lines);
  };
  const a = writeVersion('v1', ['id,text', '1,"a, ""b"""', '2,gone', `3,${long}`, '4,d']);
  const b = writeVersion('v2', ['id,text', '1,"a, ""c"""', `3,${long}`, 'new,row', '4,e']);
  await compare(page, a, b);
  await page.click('#diff-layout-toggle');
  expect(await page.locator('#diff-folders, .diff-folder').allTextContents()).toEqual([
    'v1 → v2',
    'v1',
    'v2',
  ]);
  /** From the first line of a pane into its last one. */
  const copied = (side: string) =>
    page.evaluate((side) => {
      const bodies = document.querySelectorAll(`.diff-side-${side}:not(.diff-side-empty) > .diff-line-body`);
      document.getSelection()!.setBaseAndExtent(bodies[0]!, 0, bodies[bodies.length - 1]!, 1);
      const clipboardData = new DataTransfer();
      bodies[0]!.dispatchEvent(
        new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }),
      );
      return clipboardData.getData('text/plain');
    }, side);
  expect(await copied('a')).toBe(`1,"a, ""b"""\n2,gone\n3,${long}\n4`);
  expect(await copied('b')).toBe(`1,"a, ""c"""\n3,${long}\nnew,row\n4`);
});

it('cuts long names in the middle without a gap, whatever room there is', async () => {
  const page = await running.open();
  const name = '一份名字很长的记录从中间让出地方来';
  await compare(page, write(`${name}一.txt`, ['雪']), write(`${name}二.txt`, ['雨']));
  for (const width of [700, 705, 711]) {
    await page.setViewportSize({ width, height: 600 });
    // The name follows in the frame after.
    await page.waitForTimeout(100);
    const shot = await page.locator('#diff-pair .file-name').first().screenshot();
    expect(await widestGap(page, shot), `at ${width} px`).toBeLessThan(9);
  }
});

/** Between two columns of a picture that hold any ink, in px. */
const widestGap = (page: Page, picture: Buffer) =>
  page.evaluate(
    async (picture) => {
      const bytes = Uint8Array.from(picture);
      const image = await createImageBitmap(new Blob([bytes]));
      const { width, height } = image;
      const canvas = new OffscreenCanvas(width, height).getContext('2d')!;
      canvas.drawImage(image, 0, 0);
      const { data } = canvas.getImageData(0, 0, width, height);
      const hasInk = (x: number) =>
        Array.from({ length: height }, (_, y) => data[4 * (y * width + x)]!).some((red) => red < 160);
      const inked = Array.from({ length: width }, (_, x) => x).filter(hasInk);
      return Math.max(...inked.slice(1).map((x, at) => x - inked[at]!));
    },
    [...picture],
  );

it('opens from the command line of any folder, and goes with its window', async () => {
  write('old.csv', ['id,n', '1,2', '2,3']);
  write('new.csv', ['id,n', '1,2', '2,4']);
  const app = await startApp({ args: ['--diff', 'old.csv', 'new.csv'], cwd: folder });
  const page = await app.nextPage();
  await expect.poll(() => page.title()).toBe('old.csv ↔ new.csv — Kovi Reader');
  await expect.poll(() => page.locator('#diff-summary').textContent()).toBe('+0 -0 ~1（1 格）');
  const compare = page.locator('#diff-compare-select');
  await compare.selectOption('exact');
  await page.click('#diff-swap');
  await expect.poll(() => page.locator('#diff-pair').textContent()).toBe('new.csv → old.csv');
  await expect.poll(() => page.locator('#diff-summary').textContent()).toBe('+0 -0 ~1（1 格）');
  expect(await compare.inputValue()).toBe('exact');
  write('new.csv', ['id,n', '1,2', '2,3']);
  await page.click('.menu[data-menu="file"] .menu-trigger');
  await page.click('[data-action="file.refresh"]');
  await expect.poll(() => page.locator('#diff-summary').textContent()).toBe('两侧内容相同');
  expect(await compare.inputValue()).toBe('exact');
  const closed = page.waitForEvent('close');
  // The window may be gone before the key is up again.
  await page.keyboard.press('Escape').catch(() => {});
  await closed;
});

it('goes back to the text that was open, also when the other file is gone', async () => {
  const file = write('open.txt', ['one', 'two']);
  const page = await running.open(file);
  await page.waitForSelector('#text-view .line');
  await compare(page, file, write('same.txt', ['one', 'two']));
  await page.keyboard.press('n');
  expect(await page.textContent('#diff-pos')).toBe('两侧内容相同');
  await page.click('#diff-close');
  await expect.poll(() => page.title()).toBe('open.txt — Kovi Reader');
  expect(await page.textContent('#info')).toBe('');
  await page.evaluate(([a, b]) => window.__diff.enter(a!, b!), [file, path.join(folder, 'gone.txt')]);
  await expect.poll(() => page.textContent('#info')).toMatch(/^对比失败：./);
  expect(await page.evaluate(() => [window.__diff.pair, document.activeElement?.id])).toEqual([
    null,
    'text-view',
  ]);
});

it('tells when a file is no longer what was compared, also after it', async () => {
  const [a, b] = [write('mine.yaml', ['x: 1', 'y: 2']), write('theirs.yaml', ['x: 1', 'y: 3'])];
  const page = await running.open(a);
  await compare(page, a, b);
  write('theirs.yaml', ['x: 1', 'y: 2']);
  await page.click('#file-changed-refresh');
  await expect.poll(() => page.locator('#diff-summary').textContent()).toBe('两侧内容相同');
  write('mine.yaml', ['other: 1']);
  await page.locator('#file-changed-bar.on').waitFor();
  await page.keyboard.press('Control+d');
  await page.click('#file-changed-refresh');
  await expect.poll(() => page.locator('#text-view').textContent()).toContain('other: 1');
});
