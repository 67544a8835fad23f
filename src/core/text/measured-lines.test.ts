import { expect, it } from 'vitest';
import { MeasuredLines } from './measured-lines.ts';

/** Numbers from 0 to 1, the same ones for the same seed. */
function dice(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fffffff;
    return state / 0x7fffffff;
  };
}

/** The characters of each paragraph: chapters of talk, and others of long descriptions. */
function novelOf(roll: () => number): number[] {
  const paragraphs: number[] = [];
  while (paragraphs.length < 20_000) {
    const [talk, longest] = [0.2 + 0.6 * roll(), 100 + 500 * roll()];
    for (let left = 40 + 160 * roll(); left > 0; left--) {
      paragraphs.push(Math.ceil(roll() < talk ? 5 + 35 * roll() : 20 + longest * roll()));
    }
  }
  return paragraphs;
}

/** Goes through a novel in a window whose rows have `width` characters. */
class Reader {
  readonly lines = new MeasuredLines();
  readonly #seen = new Set<number>();
  readonly #novel: readonly number[];
  line = 0;
  width = 40;

  constructor(novel: readonly number[]) {
    this.#novel = novel;
    this.look();
  }

  goTo(line: number): void {
    this.line = line;
    this.look();
  }

  resize(width: number): void {
    this.width = width;
    this.look();
  }

  look(): void {
    const lineHeight = 1000 / this.width;
    const start = Math.max(0, this.line - 8);
    const edges = [0];
    for (let line = start; line < Math.min(this.#novel.length, this.line + 28); line++) {
      edges.push(edges.at(-1)! + lineHeight * this.#rowsOf(line));
      this.#seen.add(line);
    }
    const { width } = this;
    this.lines.see({ name: String(width), lineHeight, rowLength: () => width }, { start, edges });
  }

  get rowsAbove(): number {
    return this.lines.rowsAbove(this.line, String(this.width)).rows;
  }

  /** How far from the truth the number is, compared with one that had all these lines laid out in this very width. */
  get needlessError(): number {
    let truth = 0;
    for (let line = 0; line < this.line; line++) truth += this.#rowsOf(line);
    let rows = 0;
    for (const line of this.#seen) rows += this.#rowsOf(line);
    const guess = (rows / this.#seen.size) * this.line;
    return (Math.abs(this.rowsAbove - truth) - Math.abs(guess - truth)) / truth;
  }

  #rowsOf(line: number): number {
    return Math.ceil(this.#novel[line]! / this.width);
  }
}

it('is as near to the truth as what was seen allows, after whatever jumps and in whatever widths', () => {
  const errors: number[] = [];
  for (let seed = 1; seed <= 40; seed++) {
    const roll = dice(seed);
    const reader = new Reader(novelOf(roll));
    const jump = () => reader.goTo(1000 + Math.floor(18_000 * roll()));
    const resize = () => reader.resize(24 + Math.floor(36 * roll()));
    const readOn = () => {
      for (let page = 0; page < 20; page++) reader.goTo(Math.min(19_900, reader.line + 12));
    };
    const jumpMeanwhile = () => {
      reader.width = 24 + Math.floor(36 * roll());
      jump();
    };
    const steps = [jump, jump, readOn, resize, resize, jumpMeanwhile];
    jump();
    for (let step = 0; step < 40; step++) {
      steps[Math.floor(steps.length * roll() * 0.999)]!();
      errors.push(reader.needlessError);
    }
  }
  expect(Math.max(...errors)).toBeLessThan(0.6);
  expect(errors.reduce((sum, error) => sum + error) / errors.length).toBeLessThan(0.03);
});

it('finds the same number in the same width, however the window was dragged meanwhile', () => {
  const reader = new Reader(novelOf(dice(1)));
  reader.goTo(9000);
  const before = reader.rowsAbove;
  reader.resize(28);
  const narrow = reader.rowsAbove;
  expect(narrow).toBeGreaterThan(1.2 * before);
  while (reader.width < 60) reader.resize(reader.width + 1);
  while (reader.width > 28) reader.resize(reader.width - 1);
  expect(reader.rowsAbove).toBeCloseTo(narrow);
  reader.resize(40);
  expect(reader.rowsAbove).toBeCloseTo(before);
});

it('knows how high the lines are that a reader has come through', () => {
  const reader = new Reader(Array.from({ length: 5000 }, (_, line) => 1 + (line % 400)));
  for (let line = 0; line < 1200; line += 12) reader.goTo(line);
  const { rowsAbove } = reader;
  reader.goTo(4000);
  reader.goTo(1188);
  expect(reader.rowsAbove).toBe(rowsAbove);
  expect(reader.needlessError).toBeLessThan(0);
});

it('knows another text by its lines, and the same one in every width', () => {
  const lines = new MeasuredLines();
  const see = (rows: number, name = 'wide') =>
    lines.see(
      { name, lineHeight: 1, rowLength: () => 40 },
      { start: 0, edges: Array.from({ length: 31 }, (_, line) => line * rows) },
    );
  expect([see(1), see(3, 'narrow'), see(1), see(1.5), see(3, 'narrow')]).toEqual(Array(5).fill(true));
  expect([see(10), see(10, 'narrow')]).toEqual([false, false]);
});
