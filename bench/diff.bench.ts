/** Two versions of a log in the real application, from the request of a window to the rows that it paints, against `diff`. */

import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { launchApp } from '../test/launch.ts';

export const name = 'Comparing two logs of 500,000 lines with 1,000 edits';

const LINES = 500_000;
const EDITS = 1000;
const ROUNDS = 5;
const SHOWN_ROWS = 60;

export async function run(): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'diff-'));
  const [a, b] = [path.join(folder, 'a.log'), path.join(folder, 'b.log')];
  writeVersions(a, b);
  const app = await launchApp({ main: path.resolve('dist/main.js') });
  try {
    const page = await app.nextPage();
    let toolMs = Number.POSITIVE_INFINITY;
    let ourMs = Number.POSITIVE_INFINITY;
    for (let round = 0; round < ROUNDS; round++) {
      const started = performance.now();
      const { stdout } = spawnSync('diff', [a, b], { encoding: 'utf8', maxBuffer: 1e9 });
      toolMs = Math.min(toolMs, performance.now() - started);
      const found = await paintedMs(page, a, b);
      ourMs = Math.min(ourMs, found.ms);
      const expected = stdout.match(/^\d/gm)?.length;
      if (found.hunks !== expected)
        throw new Error(`diff finds ${expected} changes, the reader ${found.hunks}`);
    }
    console.log(`  ${(ourMs / toolMs).toFixed(2)} × diff (aim: at most 3)`);
  } finally {
    await app.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Every third edit changes a line, removes one or adds one. */
function writeVersions(a: string, b: string): void {
  const lines = Array.from(
    { length: LINES },
    (_, i) =>
      `2026-03-10 12:10:${10 + (i % 50)}.${100 + (i % 900)} [INFO] 网关 #${i} 处理请求 cost=${i % 997}ms`,
  );
  writeFileSync(a, `${lines.join('\n')}\n`);
  for (let edit = 0; edit < EDITS; edit++) {
    const line = edit * Math.floor(LINES / EDITS) + (edit % 7);
    if (edit % 3 === 0) lines[line] = lines[line]!.replace('处理', '拒绝');
    else lines[line] = edit % 3 === 1 ? '' : `${lines[line]}\nnew line ${edit}`;
  }
  writeFileSync(b, `${lines.filter((line) => line !== '').join('\n')}\n`);
}

function paintedMs(
  page: Page,
  a: string,
  b: string,
): Promise<{ readonly ms: number; readonly hunks: number }> {
  return page.evaluate(
    async ([a, b, count]) => {
      const { diff, on } = window.koviReader;
      const started = performance.now();
      const done = new Promise((resolve) => on('diff:done', resolve));
      await diff.open(a, b);
      await done;
      const { hunks } = await diff.hunks(a, b);
      const { rows } = await diff.readRows(a, b, hunks[0]![0], count);
      const list = document.createElement('pre');
      list.textContent = rows.map(({ aText, bText }) => bText ?? aText).join('\n');
      document.body.append(list);
      await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)));
      const ms = performance.now() - started;
      list.remove();
      await diff.close(a, b);
      return { ms, hunks: hunks.length };
    },
    [a, b, SHOWN_ROWS] as const,
  );
}
