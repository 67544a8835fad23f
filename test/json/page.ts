// Reads a large JSON text as the text view does, and says how long the page was deaf to input meanwhile.

import { acceptExpansion } from '../../src/core/json/folded-view.ts';
import type { SourceRow } from '../../src/core/json/lint.ts';
import { createJsonState, storeLint } from '../../src/core/json/state.ts';
import { readWholeText } from '../../src/core/json/whole.ts';
import { lintWholeText, readWhole } from '../../src/renderer/json/reader.ts';

const BYTES = 20_000_000;
/**
 * One record when expanded: two braces, four lines for `at` with its own braces, and one each for
 * `id`, `name`, `on` and `note`. It must change with the record below.
 */
const RECORD_LINES = 10;

function largeText(): SourceRow[] {
  const rows: string[] = ['['];
  // Counts UTF-16 units, not encoded bytes, and stops after the record that reaches the limit.
  for (let chars = 0, id = 0; chars < BYTES; id++) {
    const note = '这一行说明文字很长 and it goes on for a while, as notes do. '.repeat(20);
    // From 2 ** 53 on, doubles hold only even integers; the step of 2 keeps every id exact and
    // distinct.
    const record = {
      id: 2 ** 53 + 2 * id,
      name: `用户 ${id}`,
      on: id % 3 === 0,
      at: { x: id / 7, y: null },
      note,
    };
    rows.push(`${chars === 0 ? '' : ','}${JSON.stringify(record)}`);
    chars += rows.at(-1)!.length;
  }
  return [...rows, ']'].map((text, line) => ({ line, text }));
}

/** The longest time between two turns of the page's event loop while `work` runs. */
async function longestGap(work: () => Promise<unknown>): Promise<number> {
  let longest = 0;
  let last = performance.now();
  // A busy event loop delays this beat, so a long task shows up as a long gap between two beats.
  const beat = setInterval(() => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  }, 4);
  await work();
  clearInterval(beat);
  return longest;
}

const rows = largeText();

const jsonPage = {
  async read() {
    const state = createJsonState();
    const deafMs = await longestGap(async () => {
      const { detect, expansion } = await readWhole(rows, { name: 'large.json' });
      state.detect = detect;
      if (expansion) acceptExpansion(state, expansion);
    });
    const started = performance.now();
    // The same work done directly on the page's thread, as the yardstick for `deafMs` and for the
    // result.
    const { expansion } = readWholeText(rows, {});
    const directMs = performance.now() - started;
    // Compares only as many lines as the direct read has; the test checks the total against
    // `expected`.
    const same = expansion?.projection.lines.every((line, i) => line === state.expanded?.lines[i]);
    return {
      deafMs,
      directMs,
      same,
      lines: state.expanded?.lines.length,
      expected: RECORD_LINES * (rows.length - 2) + 2,
    };
  },
  async lint() {
    const state = createJsonState();
    // A copy with the wrong closing bracket; `rows` itself stays valid for the other calls.
    const broken = [...rows.slice(0, -1), { line: rows.length - 1, text: '}' }];
    storeLint(state, await lintWholeText(broken), 'whole');
    const notes = (await lintWholeText(rows)).notes.length;
    return { errors: [...state.errors], notes, records: rows.length - 2 };
  },
  async stop() {
    const work = new AbortController();
    setTimeout(() => work.abort(), 50);
    return readWhole(rows, { signal: work.signal }).then(
      () => 'read',
      (reason: Error) => reason.name,
    );
  },
};

export type JsonPage = typeof jsonPage;
// A module's constants are not global, but the test's `evaluate` calls look `jsonPage` up there.
Object.assign(globalThis, { jsonPage });
