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

/** Neighbouring lines, which are alike: a stretch of talk, a long description. */
interface Block {
  /** By line; 0 for one that is not known. */
  readonly rows: Float64Array;
  sum: number;
  count: number;
}

const BLOCK_LINES = 64;

/** Fewer of them may all be unlike the rest of the text, as its title page is. */
const ENOUGH_BLOCKS = 4;

/** Fewer lines say little of how two layouts, or two texts, compare. */
const ENOUGH_SHARED = 10;

/** So many times the rows, or so much less, take lines only where they say something else by now. */
const MOST_CHANGE = 2;

export class MeasuredLines {
  /** In rows of the first layout. */
  readonly #blocks = new Map<number, Block>();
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

  /** In the layout that was seen last. */
  rowsAbove(line: number): number {
    const ownBlock = Math.floor(line / BLOCK_LINES);
    let [sum, count] = [0, 0];
    for (const [index, block] of this.#blocks) {
      if (index >= ownBlock) continue;
      sum += block.sum;
      count += block.count;
    }
    for (let each = ownBlock * BLOCK_LINES; each < line; each++) {
      const rows = this.#rowsOfLine(each);
      sum += rows;
      if (rows > 0) count++;
    }
    return this.#scale * (sum + (line - count) * this.#average);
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
    const index = Math.floor(line / BLOCK_LINES);
    const block = this.#blocks.get(index) ?? { rows: new Float64Array(BLOCK_LINES), sum: 0, count: 0 };
    this.#blocks.set(index, block);
    block.rows[line % BLOCK_LINES] = rows;
    block.sum += rows - before;
    this.#sum += rows - before;
    if (before > 0) return;
    block.count++;
    this.#count++;
  }

  /**
   * The average stays while what was measured doesn't speak against it: each screen would change it a little, and with it the
   * number of every page, as often for the worse.
   */
  #learn(): void {
    const average = this.#sum / this.#count;
    const { size } = this.#blocks;
    let squares = 0;
    for (const { sum, count } of this.#blocks.values()) squares += (sum - average * count) ** 2;
    const standardError = Math.sqrt((squares * size) / (size - 1)) / this.#count;
    const isWithin = Math.abs(average - this.#average) <= standardError;
    if (size < ENOUGH_BLOCKS || !isWithin) this.#average = average;
  }
}
