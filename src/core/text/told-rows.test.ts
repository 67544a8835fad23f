/*
 * Checks that page numbers told by `ToldRows` hold while the guesses about unseen lines change,
 * and give way once reading disproves them. `Reader` feeds it row counts and turns its answers
 * into pages; what it has read and its `guess` change between calls, so the order of visits
 * matters.
 */
import { expect, it } from 'vitest';
import { ToldRows } from './told-rows.ts';

const PER_PAGE = 20;

/** Reads a text whose lines all take two rows. Those that were never seen are taken for `guess` rows each. */
class Reader {
  guess = 3.1;
  #read = 0;
  readonly #told = new ToldRows(PER_PAGE, (line) => {
    const known = Math.min(line, this.#read);
    const guessed = (line - known) * this.guess;
    return { rows: 2 * known + guessed, guessed };
  });

  pageAt(line: number, above = 0): number {
    return Math.round(this.#told.goTo({ line, above }, null) / PER_PAGE);
  }

  /** From the beginning, half a page at a time. */
  readTo(line: number): number {
    this.guess = 2;
    for (let each = 0; each < line; each += 5) {
      this.#read = each + 10;
      this.pageAt(each);
    }
    return this.pageAt(line);
  }
}

it('finds the number of a line again after hits elsewhere, whatever was learned there', () => {
  const reader = new Reader();
  expect(reader.pageAt(400, 1)).toBe(62);
  for (const line of [900, 10, 200, 700]) {
    reader.guess -= 0.3;
    reader.pageAt(line);
  }
  // The guess is down to 1.9 by now, which alone would give 760 rows, page 38.
  expect(reader.pageAt(400)).toBe(62);
});

it.each([100, 200, 300, 350])(
  'agrees at line 400 with the page told at line %i, not with the first guess',
  (line) => {
    const reader = new Reader();
    // 400 × 3.1 = 1240 rows, 440 more than the lines really take. Reading on from the beginning
    // makes that too much to keep.
    expect(reader.pageAt(400)).toBe(62);
    expect(reader.readTo(line)).toBe(line / 10);
    expect(reader.pageAt(400)).toBe(40);
    expect(reader.pageAt(line)).toBe(line / 10);
  },
);

it('has no more pages whenever somebody turns back from its end', () => {
  // Nobody has seen line 15.
  const told = new ToldRows(PER_PAGE, (line) => ({ rows: 2 * line, guessed: line > 15 ? 2 : 0 }));
  const visits = [1, 2, 3].map(() => {
    told.goTo({ line: 31, above: 1.5 }, null);
    const pages = Math.ceil(told.above({ line: 42, above: 0 }) / PER_PAGE);
    // 60 rows are counted but 43 known, so `goTo` settles on 55. The next visit then finds 55 + 41
    // = 96 rows, still 5 pages; 60 + 41 would make a sixth.
    told.goTo({ line: 21, above: 1 }, (pages - 2) * PER_PAGE);
    told.goTo({ line: 0, above: 0 }, null);
    return pages;
  });
  expect(visits).toEqual([5, 5, 5]);
});
