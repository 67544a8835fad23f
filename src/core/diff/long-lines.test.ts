/*
 * Checks the columns counted for narrow, wide and halved characters, and cuts that fall inside a
 * surrogate pair.
 */
import { expect, it } from 'vitest';
import { cutText, textUnits } from './long-lines.ts';

it('counts what a text takes on the screen', () => {
  const cases = [
    ['', 0],
    ['abc', 3],
    ['中文', 4],
    ['〿\u2329', 3],
    ['😀𠀀', 4],
    // An emoji outside the wide blocks, and half a character.
    ['🂡\ud800', 2],
  ] as const;
  expect(cases.map(([text]) => textUnits(text))).toEqual(cases.map(([, units]) => units));
  // Counting stops at the first column past the limit, hence 11 and not 100.
  expect(textUnits('a'.repeat(100), 10)).toBe(11);
});

it('never cuts a character in two', () => {
  expect([cutText('a😀b', 2), cutText('a😀b', 3), cutText('a😀b', 9)]).toEqual(['a', 'a😀', 'a😀b']);
});
