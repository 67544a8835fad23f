/** Turns the hashes of the lines of two texts into numbers from 0: equal for equal hashes. */

/** Two numbers a hash. */
export type Hashes = Int32Array;

export interface NumberedLines {
  readonly a: Int32Array;
  readonly b: Int32Array;
  /** All numbers are below. */
  readonly count: number;
}

export function numberHashes(a: Hashes, b: Hashes): NumberedLines {
  const lines = (a.length + b.length) / 2;
  // At most half full, so that a free place is near.
  const slots = new Int32Array(2 ** Math.ceil(Math.log2(2 * lines + 2)));
  const mask = slots.length - 1;
  const known = new Int32Array(2 * lines);
  let count = 0;

  const numbersOf = (hashes: Hashes) => {
    const numbers = new Int32Array(hashes.length / 2);
    for (let line = 0; line < numbers.length; line++) {
      const first = hashes[2 * line]!;
      const second = hashes[2 * line + 1]!;
      // Both texts mostly go on alike, and memory is slow where it is read here and there.
      const likely = line === 0 ? 0 : numbers[line - 1]! + 1;
      if (likely < count && known[2 * likely] === first && known[2 * likely + 1] === second) {
        numbers[line] = likely;
        continue;
      }
      let slot = (first ^ (second >>> 7)) & mask;
      // A slot holds a number plus one, 0 for none.
      for (;;) {
        const number = slots[slot]! - 1;
        if (number < 0) {
          known[2 * count] = first;
          known[2 * count + 1] = second;
          numbers[line] = count++;
          slots[slot] = count;
          break;
        }
        if (known[2 * number] === first && known[2 * number + 1] === second) {
          numbers[line] = number;
          break;
        }
        slot = (slot + 1) & mask;
      }
    }
    return numbers;
  };
  return { a: numbersOf(a), b: numbersOf(b), count };
}
