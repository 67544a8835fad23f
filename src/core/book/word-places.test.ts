import { expect, it } from 'vitest';
import { processorMs } from '../../../test/processor-time.ts';
import { findWords } from './word-places.ts';

/** Numbers from 0 up to a limit, the same ones each time. */
function dice(seed: number): (limit: number) => number {
  let state = seed;
  return (limit) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % limit;
  };
}

function placesOf(word: string, texts: readonly string[]) {
  return texts.flatMap((text, index) =>
    Array.from(text, (_, start) => ({ text: index, start })).filter(({ start }) =>
      text.startsWith(word, start),
    ),
  );
}

it('finds what a search for each single word finds', () => {
  const roll = dice(7);
  const wordOf = (length: number) => Array.from({ length }, () => '水火木'[roll(3)]).join('');
  for (let round = 0; round < 300; round++) {
    const texts = Array.from({ length: roll(4) }, () => wordOf(roll(30)));
    const words = new Set(Array.from({ length: roll(12) }, () => wordOf(1 + roll(6))));
    const found = findWords(words, texts);
    for (const word of words) {
      const places = placesOf(word, texts);
      expect([word, found.get(word)]).toEqual([word, places.length > 1 ? null : places[0]]);
    }
  }
});

it('takes no longer for many words than for one', () => {
  const text = '水'.repeat(100_000);
  const words = new Set(Array.from({ length: 1000 }, (_, index) => `${'水'.repeat(index)}火`));
  const msFor = (words: ReadonlySet<string>) =>
    processorMs(() => expect(findWords(words, [text]).size).toBe(0));
  const one = msFor(new Set(['水火']));
  expect(msFor(words)).toBeLessThan(50 * one + 200);
});
