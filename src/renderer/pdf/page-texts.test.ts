import { expect, it } from 'vitest';
import { wordsOf } from '../../core/pdf/printed-words.ts';
import { createPageTexts } from './page-texts.ts';

/** Each page as the lines of its text; null can't be read. */
function textsOf(...pages: readonly (readonly string[] | null)[]) {
  const getPage = async (number: number) => ({
    getTextContent: async () => ({ items: pages[number - 1]!.map((str) => ({ str, hasEOL: true })) }),
  });
  return createPageTexts({ getPage } as never);
}

it.each([
  ['files with text', textsOf([], ['a']), [false, true, false]],
  ['files without text', textsOf([], [' ']), [false, false, true]],
  ['those that can’t be read', textsOf([], null), [false, false, false]],
])('tells %s', async (_, texts, answers) => {
  const words = wordsOf('a');
  expect([await texts.has(0, words), await texts.has(1, words), await texts.areEmpty()]).toEqual(answers);
});
