import { expect, it } from 'vitest';
import type { DiffSearchHit } from '../../bridge/families/diff.ts';
import { Find } from './find.ts';
import { findWords } from './find-bar.ts';

const hit = (row: number): DiffSearchHit => ({ row, side: 'b', col: null, start: 2, len: 3, line: row + 1 });

/** A find over rows of which the reader sees row 50 at the top. */
function find() {
  const asked: { query: string; searchId: number }[] = [];
  const revealed: number[] = [];
  const made = new Find({
    async search({ query, searchId }) {
      asked.push({ query, searchId });
      return {};
    },
    stopSearch: () => void asked.push({ query: 'stop', searchId: 0 }),
    topRow: () => 50,
    reveal: ({ row }) => revealed.push(row) > 0,
    redraw() {},
    onChange() {},
  });
  const pair = { pathA: 'a', pathB: 'b' };
  const batch = (searchId: number, ...rows: number[]) =>
    made.takeBatch({ ...pair, searchId, scanned: 100, total: 200, matched: 0, matches: rows.map(hit) });
  return { made, asked, revealed, batch, pair };
}

it('goes to the hit nearest to the reader, and from there round and round', () => {
  const { made, asked, revealed, batch } = find();
  made.run('abc');
  const { searchId } = asked[0]!;
  batch(searchId, 10, 60);
  batch(searchId, 90);
  expect(revealed).toEqual([60]);
  for (const dir of [1, 1, -1]) made.seek(dir);
  expect(revealed).toEqual([60, 90, 10, 90]);
  expect(made.of(90, 'b')).toEqual([{ start: 2, len: 3, index: 2 }]);
});

it('drops what comes late for an older find, and searches again in another result', () => {
  const { made, asked, batch } = find();
  made.run('old');
  made.run('new', true, 'a');
  batch(asked[0]!.searchId, 1, 2, 3);
  expect(made.state).toMatchObject({ query: 'new', count: 0 });
  made.again();
  expect(asked.map(({ query }) => query)).toEqual(['old', 'stop', 'new', 'stop', 'new']);
  expect(made.state).toMatchObject({ caseSensitive: true, side: 'a' });
  made.run('');
  expect([asked.at(-1)!.query, made.state.done]).toEqual(['stop', true]);
});

it('never gives out a count that may still grow, or was capped, as the last word', () => {
  const { made, asked, batch, pair } = find();
  made.run('abc');
  const { searchId } = asked[0]!;
  expect(findWords({ ...made.state, scanned: 50, rows: 200 }).text).toBe('尚无命中 · 扫描 25%');
  batch(searchId, 60);
  expect(findWords(made.state).text).toBe('第 1/1 处（新第 61 行） · 扫描 50%');
  made.takeEnd({ ...pair, searchId, scanned: 200, total: 200, matched: 1, truncated: true, limit: 1 });
  expect(findWords(made.state).text).toBe('第 1/1 处（新第 61 行） · 只列前 1 处');
});
