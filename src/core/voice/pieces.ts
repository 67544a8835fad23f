/** What is spoken in one go. Tables, logs and poems go on without a full stop, and nobody waits for a page to be spoken. */

import type { CharRange } from '../fog/ranges.ts';

const LONGEST_UNIT = 200;
const SOFT_END = /[\s，,、：:]/;

/** Cuts what is too long at the end of a line, else behind a comma or a blank, else where it must be. */
export function* piecesOf(
  text: string,
  from: number,
  to: number,
  isLineEnd: (at: number) => boolean = () => false,
): Generator<CharRange> {
  let start = from;
  while (to - start > LONGEST_UNIT) {
    const limit = start + LONGEST_UNIT;
    /** Behind the last place that fits; 0 for none. */
    const behind = (fits: (at: number) => boolean) => {
      let at = limit;
      while (at > start && !fits(at - 1)) at--;
      return at > start ? at : 0;
    };
    const cut = behind(isLineEnd) || behind((at) => SOFT_END.test(text[at]!)) || limit;
    // Never between the two halves of a character.
    const end = /[\ud800-\udbff]/.test(text[cut - 1]!) ? cut - 1 : cut;
    yield [start, end];
    start = end;
  }
  yield [start, to];
}
