import { expect, it } from 'vitest';
import type { DiffRow } from '../../bridge/families/diff.ts';
import { RowCache } from './row-cache.ts';

const row = (at: number, text = `row ${at}`): DiffRow =>
  ({ status: 'equal', aLine: at + 1, bLine: at + 1, aText: text, bText: `${text}\r` }) as DiffRow;

/** Six thousand rows behind a bridge that answers later, and how often it was asked. */
function rows(rowAt = row) {
  const asked: number[] = [];
  const cache = new RowCache(async (start, count) => {
    asked.push(start);
    const all = Array.from({ length: Math.min(count, 6_000 - start) }, (_, at) => rowAt(start + at));
    return { rows: all, total: 6_000, ready: true };
  });
  return { cache, asked };
}

const range = (start: number, count: number) => Array.from({ length: count }, (_, at) => start + at);

it('gives every row that was asked for, also when others have taken their room meanwhile', async () => {
  const { cache, asked } = rows();
  for (let start = 0; start < 5_900; start += 90) await cache.read(range(start, 100));
  for (let start = 5_840; start >= 0; start -= 90) {
    const read = await cache.read(range(start, 100));
    expect(read.map(({ b }) => b?.text)).toEqual(range(start, 100).map((at) => `row ${at}`));
  }
  const before = asked.length;
  expect(cache.read(range(80, 1_000))).toHaveLength(1_000);
  expect(asked).toHaveLength(before);
});

it('reads a long line again by itself when its beginning does not tell what has changed', async () => {
  const long = 'x'.repeat(50_000);
  const changed = (text: string, other: string, isCut: boolean) =>
    ({
      ...row(0),
      status: 'changed',
      aText: text,
      bText: other,
      ...(isCut && { aCut: true, bCut: true }),
    }) as DiffRow;
  const cache = new RowCache(async (_start, count) => ({
    rows: [count > 1 ? changed(long, long, true) : changed(`${long}old`, `${long}new`, false)],
    total: 1,
    ready: true,
  }));
  const [read] = await cache.read([0]);
  expect([read!.a!.text.slice(-5), read!.b!.text.slice(-5)]).toEqual(['xxold', 'xxnew']);
});

it('keeps nothing of a failed answer, and shows blanks while the pair is compared anew', async () => {
  let reply: object = { rows: [], total: 0, ready: false, error: 'gone' };
  const cache = new RowCache(async () => reply as never);
  await expect(cache.read([5])).rejects.toThrow('gone');
  reply = { rows: [], total: 0, ready: false };
  expect((await cache.read([5])).map(({ row: { status }, a }) => [status, a])).toEqual([['equal', null]]);
  reply = { rows: range(0, 64).map((at) => row(at)), total: 64, ready: true };
  expect((await cache.read([5]))[0]!.a!.text).toBe('row 5');
});
