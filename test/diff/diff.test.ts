/** Comparisons in the real application: a thread of their own each, and the real bridge to the window. */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import type { DiffErrorEvent, DiffSummary } from '../../src/bridge/families/diff.ts';
import { removeFolder, shareApp } from '../harness.ts';

const running = shareApp();

/** Two versions of a text; the second with some lines changed. */
function versions(lines: number, changed: readonly number[]): readonly [string, string] {
  const folder = mkdtempSync(path.join(tmpdir(), 'kovi 对比 '));
  onTestFinished(() => removeFolder(folder));
  const all = Array.from({ length: lines }, (_, i) => `第 ${i} 行 of the text`);
  const [a, b] = [path.join(folder, 'a.txt'), path.join(folder, 'b.txt')];
  writeFileSync(a, all.join('\n'));
  for (const line of changed) all[line] += ' changed';
  writeFileSync(b, all.join('\r\n'));
  return [a, b];
}

/** Opens the pair, cancels it at once if told so, and answers how it ended. */
function compare(page: Page, pair: readonly [string, string], cancel = false) {
  return page.evaluate(
    async ({ pair: [a, b], cancel }) => {
      const { diff, on } = window.koviReader;
      const end = new Promise<DiffSummary | DiffErrorEvent>((resolve) => {
        on('diff:done', ({ summary }) => resolve(summary as DiffSummary));
        on('diff:error', resolve);
      });
      await diff.open(a, b);
      if (cancel) await diff.cancel(a, b);
      return end;
    },
    { pair, cancel },
  );
}

it('compares long texts while another window reads on, and ends when it is told to', async () => {
  const pair = versions(300_000, [100, 250_000]);
  const [page, other] = [await running.open(), await running.open(pair[0])];
  expect(await compare(page, pair, true)).toMatchObject({ cancelled: true });
  const ending = compare(page, pair);
  const read = await other.evaluate((file) => window.koviReader.bigfile.readLines(file, 5, 1), pair[0]);
  expect(read.lines).toEqual(['第 5 行 of the text']);
  expect(await ending).toMatchObject({ stats: { equal: 299_998, changed: 2 }, coarse: false });

  const shown = await page.evaluate(async ([a, b]) => {
    const { diff } = window.koviReader;
    return [await diff.hunks(a, b), await diff.readRows(a, b, 250_000, 1)] as const;
  }, pair);
  expect(shown[0].hunks).toEqual([
    [100, 100],
    [250_000, 250_000],
  ]);
  expect(shown[1].rows[0]).toMatchObject({ status: 'changed', bText: '第 250000 行 of the text changed\r' });
});
