/*
 * Checks a byte block against plain string and array operations on the same content. The tests
 * share one borrowed block: each loads pseudo-random text into it, then compares counts, skips and
 * finds over many ranges. The last test gives the block back, so it has to stay behind those that
 * still use it.
 */
import { describe, expect, it } from 'vitest';
import { borrowBlock, returnBlock } from './byte-block.ts';

const LINE_FEED = 10;

/** A few letters and line feeds, so that short needles occur often, alone and overlapping. */
function randomText(length: number, seed: number): string {
  let state = seed;
  return Array.from({ length }, () => {
    state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff;
    // Eight characters of one latin1 byte each, so string indexes are byte offsets. `[` and `{`
    // differ only in the case bit, as `a` and `A` do, yet must not match each other.
    return 'aAbBé[{\n'[(state >> 8) % 8];
  }).join('');
}

describe('byte block', () => {
  const block = borrowBlock();
  const load = (text: string) => block.bytes.write(text, 'latin1');

  it('counts and skips line feeds as a plain loop does, at every start and end', () => {
    const length = load(randomText(100, 1));
    // A line feed right behind the range is none of its own.
    block.bytes[length] = LINE_FEED;
    // Steps of three still reach each start position modulo sixteen.
    for (let from = 0; from <= length; from += 3) {
      for (let to = from; to <= length; to++) {
        const places = [...block.bytes.subarray(from, to).entries()].filter(([, byte]) => byte === LINE_FEED);
        expect(block.countLines(from, to)).toBe(places.length);
        for (let n = 1; n <= places.length + 1; n++) {
          const place = places[n - 1];
          // With two line feeds in the range, n = 3 must give −3.
          expect(block.skipLines(from, to, n)).toBe(place ? from + place[0] + 1 : -1 - places.length);
        }
      }
    }
  });

  it.each(['a', 'ab', 'AB[', 'é{', 'aab'])('finds %j wherever and only where it stands', (needle) => {
    const text = randomText(5000, 7);
    const length = load(text);
    // `none` can't occur in the text, and it moves the other needles away from offset 0.
    block.setNeedles([
      { bytes: Buffer.from('none'), ignoreCase: false },
      { bytes: Buffer.from(needle, 'latin1'), ignoreCase: false },
      { bytes: Buffer.from(needle, 'latin1'), ignoreCase: true },
    ]);
    const lower = (part: string) => part.replace(/[A-Z]/g, (letter) => letter.toLowerCase());
    for (const [index, text_, needle_] of [
      [1, text, needle],
      [2, lower(text), lower(needle)],
    ] as const) {
      for (let from = 0; from < length; from++) {
        expect(block.find(index, from, length)).toBe(text_.indexOf(needle_, from));
      }
      const first = text_.indexOf(needle_);
      // The range stops one byte short of the first match's end.
      expect(block.find(index, 0, first + needle.length - 1)).toBe(-1);
    }
    expect(block.find(0, 0, length)).toBe(-1);
  });

  it('is handed on when it is given back', () => {
    returnBlock(block);
    expect(borrowBlock()).toBe(block);
  });
});
