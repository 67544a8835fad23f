/** Two versions of a log in the real application, from the request of a window to the rows that it paints, against `diff`. */

import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import type { DiffDoneEvent } from '../src/bridge/families/diff.ts';
import { launchApp } from '../test/launch.ts';

/**
 * The rows are read from the first change on, so the painted part begins with a difference.
 */
const SHOWN_ROWS = 60;

/**
 * The versions that `write` leaves must differ in at least one removed and one added line. Where
 * `diff` prints none of a kind, `match` gives null and that count drops out of the comparison.
 */
interface Race {
  /** How many times the tool's time is allowed. */
  readonly aim: number;
  readonly rounds: number;
  write(a: string, b: string): void;
}

/** Both have to find as many changes, and as many lines in them. */
export async function raceWithDiff({ aim, rounds, write }: Race): Promise<void> {
  // One application serves all rounds, so its start is in none of the times. The fastest round of
  // each side counts.
  const folder = mkdtempSync(path.join(tmpdir(), 'diff-'));
  const [a, b] = [path.join(folder, 'a.log'), path.join(folder, 'b.log')];
  write(a, b);
  const app = await launchApp({ main: path.resolve('dist/main.js') });
  try {
    const page = await app.nextPage();
    let toolMs = Number.POSITIVE_INFINITY;
    let ourMs = Number.POSITIVE_INFINITY;
    for (let round = 0; round < rounds; round++) {
      const started = performance.now();
      // `diff` exits with 1 when it finds changes, which `spawnSync` doesn't throw for. The raised
      // `maxBuffer` keeps long output from being cut off at the default limit.
      const { stdout } = spawnSync('diff', [a, b], { encoding: 'utf8', maxBuffer: 1e9 });
      toolMs = Math.min(toolMs, performance.now() - started);
      const { ms, ...found } = await painted(page, a, b);
      ourMs = Math.min(ourMs, ms);
      // In the plain output of `diff` each change has a head that begins with a digit, such as
      // `4001c4001`, and its lines begin with `<` or `>`. The texts of the two objects are
      // compared, so these keys must stay in the order in which `painted` returns them.
      const expected = {
        changes: stdout.match(/^\d/gm)?.length,
        removed: stdout.match(/^</gm)?.length,
        added: stdout.match(/^>/gm)?.length,
      };
      if (JSON.stringify(found) !== JSON.stringify(expected)) {
        throw new Error(`diff finds ${JSON.stringify(expected)}, the reader ${JSON.stringify(found)}`);
      }
    }
    console.log(`  ${(ourMs / toolMs).toFixed(2)} × diff (aim: at most ${aim})`);
  } finally {
    await app.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}

function painted(page: Page, a: string, b: string) {
  return page.evaluate(
    async ([a, b, count]) => {
      const { diff, on } = window.koviReader;
      const started = performance.now();
      // Listens before it asks, or an answer that comes quickly could be missed.
      const done = new Promise<DiffDoneEvent>((resolve) => on('diff:done', resolve));
      await diff.open(a, b);
      const { summary } = await done;
      const { hunks } = await diff.hunks(a, b);
      const { rows } = await diff.readRows(a, b, hunks[0]![0], count);
      const list = document.createElement('pre');
      list.textContent = rows.map(({ aText, bText }) => bText ?? aText).join('\n');
      document.body.append(list);
      // The callback of the frame runs before painting. The timeout set in it comes after, so the
      // clock stops once the rows are drawn.
      await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)));
      const ms = performance.now() - started;
      list.remove();
      await diff.close(a, b);
      // `diff` prints a changed line once as removed and once as added, hence `changed` goes into
      // both sums. A summary that isn't ready counts as zeros, which fails the comparison with
      // `diff`.
      const { removed, added, changed } = summary.ready
        ? summary.stats
        : { removed: 0, added: 0, changed: 0 };
      return { ms, changes: hunks.length, removed: removed + changed, added: added + changed };
    },
    [a, b, SHOWN_ROWS] as const,
  );
}
