/*
 * Plays a file that grows and shrinks against SearchedGrowth, holding each search open until
 * `reach` answers it. Its `take` reports back through `searchedTo`, which is what starts the next
 * look when the file has grown meanwhile.
 */
import { expect, it } from 'vitest';
import type { SearchPage } from '../../bridge/families/lines.ts';
import { SearchedGrowth } from './appended-hits.ts';

it('searches a growing file once for each of its sizes, and for nobody who has gone on', async () => {
  const asked: number[] = [];
  const taken: number[] = [];
  let answer = (_: SearchPage) => {};
  const growth = new SearchedGrowth({
    search(line) {
      asked.push(line);
      return new Promise((resolve) => (answer = resolve));
    },
    take(line, { nextByte = 0, nextLine = 0 }) {
      taken.push(line);
      growth.searchedTo({ nextByte, nextLine });
    },
  });
  const reach = async (nextByte: number, nextLine: number) => {
    answer({ hits: [], truncated: false, nextByte, nextLine });
    await new Promise(setImmediate);
  };
  growth.grownTo(100);
  growth.searchedTo({ nextByte: 100, nextLine: 10 });
  expect(asked).toEqual([]);
  growth.grownTo(120);
  growth.grownTo(150);
  await reach(120, 12);
  await reach(150, 15);
  expect(asked).toEqual([9, 11]);

  // The file has become shorter: no further look would reach the size that was told.
  growth.grownTo(200);
  await reach(90, 9);
  expect(taken).toEqual([9, 11, 14]);

  // This fourth search is asked for, but `end` comes before its answer, so nothing is taken.
  growth.grownTo(210);
  growth.end();
  await reach(210, 21);
  expect([asked.length, taken.length]).toEqual([4, 3]);
});
