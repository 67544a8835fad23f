/**
 * The hits of a search as a person goes through them: round and round, one match after the other, with a count that
 * never claims to be complete before it is.
 */

/** The file line of each hit, in the order of the file. Of millions of hits each costs four bytes. */
export class HitLines {
  #lines = new Uint32Array(1024);
  #length = 0;

  get length(): number {
    return this.#length;
  }

  /** As a list; good until the next hit is added. */
  get lines(): Uint32Array {
    return this.#lines.subarray(0, this.#length);
  }

  /** Drops those from a line on, and answers how many they were. */
  cutAt(line: number): number {
    const before = this.#length;
    while (this.#length > 0 && this.#lines[this.#length - 1]! >= line) this.#length--;
    return before - this.#length;
  }

  add(hits: readonly { readonly line: number }[]): void {
    const length = this.#length + hits.length;
    if (length > this.#lines.length) {
      const grown = new Uint32Array(Math.max(length, this.#lines.length * 2));
      grown.set(this.lines);
      this.#lines = grown;
    }
    for (let index = 0; index < hits.length; index++) this.#lines[this.#length + index] = hits[index]!.line;
    this.#length = length;
  }
}

/** Around the ends. Without a current hit, the next one is the first and the previous one the last. */
export function stepCursor(cursor: number, step: number, total: number): number {
  if (!(total > 0) || !Number.isFinite(total)) return -1;
  const isSet = Number.isFinite(cursor) && cursor >= 0;
  const target = isSet ? cursor + step : step >= 0 ? step - 1 : step;
  return ((target % total) + total) % total;
}

/** A hit as the text knows it. */
export interface HitPlace {
  readonly line: number;
  /** Which of its line's matches it is, from 0. */
  readonly ordinal: number;
}

export const placeOfHit = (lines: ArrayLike<number>, index: number): HitPlace => ({
  line: lines[index]!,
  ordinal: ordinalInLine(lines, index),
});

/** Which of its line's matches a hit is, from 0; −1 for no hit. The hits of a line follow each other. */
export function ordinalInLine(lines: ArrayLike<number>, index: number): number {
  const line = lines[index];
  if (line === undefined) return -1;
  let [low, high] = [0, index];
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (lines[middle]! < line) low = middle + 1;
    else high = middle;
  }
  return index - low;
}

/** `truncated`: more hits may follow. */
export function hitLabel(cursor: number, total: number, truncated = false): string {
  if (total <= 0) return '无匹配';
  const count = `${total}${truncated ? '+' : ''} 条`;
  return cursor < 0 ? count : `第 ${cursor + 1} / ${count}`;
}
