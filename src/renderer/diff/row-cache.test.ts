/*
 * Runs RowCache against stubbed bridge calls. One stub serves 6,000 rows, more than the 4,000 the
 * cache keeps, and notes the start of every block it is asked for. The long-line and failure tests
 * bring stubs of their own, and the requests noted show what was fetched rather than drawn from
 * memory.
 */
import { expect, it } from 'vitest';
import type { DiffRow, DiffSought } from '../../bridge/families/diff.ts';
import { RowCache } from './row-cache.ts';

/**
 * Side b ends in a carriage return, so an expected `row 7` there holds only if the cache strips
 * it.
 */
const row = (at: number, text = `row ${at}`): DiffRow =>
  ({
    ...{ status: 'equal', aLine: at + 1, bLine: at + 1, aText: text, bText: `${text}\r` },
    ...{ aCells: null, bCells: null, changedCols: [] },
  }) as unknown as DiffRow;

const readPart = async () => ({ error: 'no row is that long' });

/** Six thousand rows behind a bridge that answers later, and how often it was asked. */
function rows(rowAt = row) {
  const asked: number[] = [];
  const cache = new RowCache({
    async readRows(start, count) {
      asked.push(start);
      const all = Array.from({ length: Math.min(count, 6_000 - start) }, (_, at) => rowAt(start + at));
      return { rows: all, total: 6_000, ready: true };
    },
    readPart,
  });
  return { cache, asked };
}

const range = (start: number, count: number) => Array.from({ length: count }, (_, at) => start + at);

// On the way back, reading 1,940 to 2,039 fetches the block at 1,920. Storing its 64 rows pushes
// out 1,952 to 2,015, which are wanted in the same read, so the answer must not depend on what is
// still kept.
it('gives every row that was asked for, also when others have taken their room meanwhile', async () => {
  const { cache, asked } = rows();
  for (let start = 0; start < 5_900; start += 90) await cache.read(range(start, 100));
  for (let start = 5_840; start >= 0; start -= 90) {
    const read = await cache.read(range(start, 100));
    expect(read.map(({ b }) => b?.text)).toEqual(range(start, 100).map((at) => `row ${at}`));
  }
  // A Promise has no length: this passes only if the rows come synchronously.
  const before = asked.length;
  expect(cache.read(range(80, 1_000))).toHaveLength(1_000);
  expect(asked).toHaveLength(before);
});

it('draws the part of a long line that is sought, and asks for what has not come', async () => {
  const long = 'word '.repeat(10_000);
  const rowOf = (isCut: boolean): DiffRow => ({
    ...row(0, `${long}old ${long}last`),
    ...{ status: 'changed', bText: `${long}new ${long}end` },
    ...(isCut && { aCut: true, bCut: true }),
  });
  const asked: DiffSought[] = [];
  const cacheOf = (isCut: boolean) =>
    new RowCache({
      readRows: async () => ({ rows: [rowOf(isCut)], total: 1, ready: true }),
      async readPart(_row, sought) {
        asked.push(sought);
        return { a: null, b: { text: 'from afar', from: 2e6, more: false }, change: 0, changes: 5 };
      },
    });
  const cache = cacheOf(false);
  const [first] = await cache.read([0]);
  const last = await cache.showPart(0, { change: 1 });
  expect([first!.b!.text, last!.b!.text]).toEqual([
    expect.stringContaining('word new word'),
    expect.stringMatching(/word end$/),
  ]);
  // Neither side was cut, so the second change is found in the text at hand and nothing is asked.
  // The new part also replaces the first in the cache.
  expect([last!.part, cache.kept(0), asked]).toMatchObject([{ change: 1, changes: 2 }, last, []]);
  const [far] = await cacheOf(true).read([0]);
  expect([far!.b!.text, asked]).toEqual(['from afar', [{ change: 'first' }]]);
});

// The blank placeholder is never stored, so the third read of row 5 asks again and gets its text.
it('keeps nothing of a failed answer, and shows blanks while the pair is compared anew', async () => {
  let reply: object = { rows: [], total: 0, ready: false, error: 'gone' };
  const cache = new RowCache({ readRows: async () => reply as never, readPart });
  await expect(cache.read([5])).rejects.toThrow('gone');
  reply = { rows: [], total: 0, ready: false };
  expect((await cache.read([5])).map(({ row: { status }, a }) => [status, a])).toEqual([['equal', null]]);
  reply = { rows: range(0, 64).map((at) => row(at)), total: 64, ready: true };
  expect((await cache.read([5]))[0]!.a!.text).toBe('row 5');
});
