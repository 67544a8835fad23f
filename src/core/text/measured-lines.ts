/**
 * How many rows wrapped lines take. Each line that was laid out is known by itself, and all others are taken for the average
 * of these. What was measured in one layout counts on in another, as much higher or lower as the lines that both have shown.
 */

import type { DrawnRows } from './scroll-place.ts';

export interface WrappedLayout {
  /** Names all that decides where lines break. */
  readonly name: string;
  readonly lineHeight: number;
  /** The letters for which a row has room. */
  readonly rowLength: () => number;
}

export interface RowsAbove {
  readonly rows: number;
  /** Of these, the rows of lines that were never laid out. */
  readonly guessed: number;
}

interface Measured {
  /** Rows of the lines that are known. */
  sum: number;
  count: number;
}

/** Neighbouring lines, which are alike: a stretch of talk, a long description. */
interface Block extends Measured {
  /** By line; 0 for one that is not known. */
  readonly rows: Float64Array;
}

const BLOCK_LINES = 64;

/** Of any file. */
const MOST_BLOCKS = 2 ** 30;

/** Fewer of them may all be unlike the rest of the text, as its title page is. */
const ENOUGH_BLOCKS = 4;

/** Fewer lines say little of how two layouts, or two texts, compare. */
const ENOUGH_SHARED = 10;

/** So many times the rows, or so much less, take lines only where they say something else by now. */
const MOST_CHANGE = 2;

export class MeasuredLines {
  /** In rows of the first layout. */
  readonly #blocks = new Map<number, Block>();
  /**
   * A binary indexed tree over the blocks: each entry holds as many of them, up to its own number, as the lowest bit of that
   * says. So what is above a line costs the same however much has been read.
   */
  readonly #upTo = new Map<number, Measured>();
  /** Over all blocks, of their sums and counts: the squares, and the products. */
  readonly #squares = { sum: 0, both: 0, count: 0 };
  #sum = 0;
  #count = 0;
  #average = 1;

  #first: { readonly name: string; readonly rowLength: number } | null = null;
  /** By the layout's name, how many of its rows take the place of one of the first. Known again when it comes back. */
  readonly #scales = new Map<string, number>();
  #scale = 1;

  /** Lines that were laid out. */
  get count(): number {
    return this.#count;
  }

  /** `layout`: by its name, one that was seen. */
  rowsAbove(line: number, layout: string): RowsAbove {
    const scale = this.#scales.get(layout) ?? this.#scale;
    const ownBlock = Math.floor(line / BLOCK_LINES);
    let { sum, count } = this.#blocksAbove(ownBlock);
    for (let each = ownBlock * BLOCK_LINES; each < line; each++) {
      const rows = this.#rowsOfLine(each);
      sum += rows;
      if (rows > 0) count++;
    }
    const guessed = scale * (line - count) * this.#average;
    // Blank lines may be lower than a row, and yet no text counts fewer rows than lines.
    return { rows: Math.max(line, scale * sum + guessed), guessed };
  }

  /** Lines have been laid out. False: they are those of another text, and nothing that is known here holds for it. */
  see(layout: WrappedLayout, { start, edges }: DrawnRows): boolean {
    // None are drawn, or the text is out of sight.
    if (edges.at(-1) === 0) return true;
    const heights = edges.slice(1).map((edge, index) => (edge - edges[index]!) / layout.lineHeight);
    const ratio = this.#ratioTo(start, heights);
    const known = this.#scales.get(layout.name);
    if (known !== undefined && ratio !== null && Math.abs(Math.log(ratio / known)) > Math.log(MOST_CHANGE)) {
      return false;
    }
    this.#scale = known ?? this.#scaleOf(layout, ratio);
    this.#scales.set(layout.name, this.#scale);
    const before = this.#count;
    heights.forEach((rows, index) => void this.#take(start + index, rows / this.#scale, layout.name));
    if (this.#count > before) this.#learn();
    return true;
  }

  /** How many rows these lines take for each one that they took in the first layout. Null where too few are known. */
  #ratioTo(start: number, heights: readonly number[]): number | null {
    let [here, there, shared] = [0, 0, 0];
    heights.forEach((rows, index) => {
      const known = this.#rowsOfLine(start + index);
      if (known === 0) return;
      here += rows;
      there += known;
      shared++;
    });
    return shared >= ENOUGH_SHARED ? here / there : null;
  }

  #scaleOf({ name, rowLength }: WrappedLayout, ratio: number | null): number {
    const length = rowLength();
    this.#first ??= { name, rowLength: length };
    if (this.#count === 0) return 1;
    if (ratio !== null) return ratio;
    // The reader has gone elsewhere meanwhile. A paragraph fills all of its rows but half of the last.
    const average = ((this.#average - 0.5) * this.#first.rowLength) / length + 0.5;
    return average / this.#average;
  }

  #rowsOfLine(line: number): number {
    return this.#blocks.get(Math.floor(line / BLOCK_LINES))?.rows[line % BLOCK_LINES] ?? 0;
  }

  #take(line: number, rows: number, layout: string): void {
    const before = this.#rowsOfLine(line);
    // Whoever comes back to the first layout finds there what was measured in it.
    if (before > 0 && layout !== this.#first?.name) return;
    if (before === rows) return;
    const index = Math.floor(line / BLOCK_LINES);
    const block = this.#blocks.get(index) ?? { rows: new Float64Array(BLOCK_LINES), sum: 0, count: 0 };
    this.#blocks.set(index, block);
    block.rows[line % BLOCK_LINES] = rows;
    this.#addSquares(block, -1);
    const added = { sum: rows - before, count: before > 0 ? 0 : 1 };
    for (let entry = index + 1; entry <= MOST_BLOCKS; entry += entry & -entry) {
      const sums = this.#upTo.get(entry) ?? { sum: 0, count: 0 };
      this.#upTo.set(entry, sums);
      add(sums, added);
    }
    add(block, added);
    this.#addSquares(block, 1);
    this.#sum += added.sum;
    this.#count += added.count;
  }

  #addSquares({ sum, count }: Measured, sign: 1 | -1): void {
    this.#squares.sum += sign * sum ** 2;
    this.#squares.both += sign * sum * count;
    this.#squares.count += sign * count ** 2;
  }

  #blocksAbove(block: number): Measured {
    const above = { sum: 0, count: 0 };
    for (let entry = block; entry > 0; entry -= entry & -entry) add(above, this.#upTo.get(entry));
    return above;
  }

  /**
   * The average stays while what was measured doesn't speak against it: each screen would change it a little, and with it the
   * number of every page, as often for the worse.
   */
  #learn(): void {
    const average = this.#sum / this.#count;
    const { size } = this.#blocks;
    const { sum, both, count } = this.#squares;
    // Of what each block has more or less than the average.
    const squares = Math.max(0, sum - 2 * average * both + average ** 2 * count);
    const standardError = Math.sqrt((squares * size) / (size - 1)) / this.#count;
    const isWithin = Math.abs(average - this.#average) <= standardError;
    if (size < ENOUGH_BLOCKS || !isWithin) this.#average = average;
  }
}

function add(sums: Measured, more: Measured | undefined): void {
  sums.sum += more?.sum ?? 0;
  sums.count += more?.count ?? 0;
}
