/*
 * Cuts drawable parts out of two 180,004-unit lines that differ in two known spots, and checks
 * that either side shows the same place whatever is sought.
 */
import { expect, it } from 'vitest';
import { LONGEST_DRAWN_LINE } from './long-lines.ts';
import { longRow, partOfRow } from './row-parts.ts';

it('shows of very long lines the same place on both sides, in whole characters', () => {
  const filler = '春😀'.repeat(20_000);
  const a = `${filler}old${filler}x${filler}`;
  const b = `${filler}new${filler}y${filler}`;
  const row = longRow(a, b, true);
  const shown = [{ change: 0 }, { change: 1 }, { change: -1 }].map((sought) => partOfRow(row, sought));
  expect(shown.map(({ change, changes }) => [change, changes])).toEqual([
    [0, 2],
    [1, 2],
    [1, 2],
  ]);
  const [first, second] = shown;
  expect([first!.a!.text, first!.b!.text]).toEqual([
    expect.stringContaining('春😀old春😀'),
    expect.stringContaining('春😀new春😀'),
  ]);
  expect(second!.b).toMatchObject({ text: expect.stringContaining('春😀y春😀'), more: true });
  // Half of a surrogate pair would come back from UTF-8 as U+FFFD, so equality means that no cut
  // splits a 😀.
  for (const { text } of [first!.a!, first!.b!, second!.a!]) expect(text).toBe(Buffer.from(text).toString());

  // Without places the lines themselves are compared up to their first difference, so the count
  // stays 0.
  const quick = partOfRow({ ...row, places: [] }, { change: 'first' });
  expect([quick.a, quick.changes]).toEqual([first!.a, 0]);

  // Both changes keep the length, so these offsets mean the same text in A; the last change before
  // them is number 1.
  const hit = partOfRow(row, { side: 'b', start: a.length - 30, end: a.length - 27 });
  expect([hit.a, hit.change]).toEqual([hit.b, 1]);
  const alone = partOfRow(longRow(null, a, true), { change: 0 });
  expect([alone.a, alone.b!.from, alone.b!.text.length]).toEqual([null, 0, LONGEST_DRAWN_LINE]);
});
