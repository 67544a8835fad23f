import { expect, it } from 'vitest';
import { createPageTexts, normalized } from './page-texts.ts';

/** Each page as the lines of its text, which the file may have cut further. */
function textsOf(...pages: readonly (readonly string[])[]) {
  const getPage = async (number: number) => ({
    getTextContent: async () => {
      const lines = pages[number - 1];
      if (!lines) throw new Error('damaged');
      return { items: lines.flatMap((line) => [{ str: line }, { str: '', hasEOL: true }]) };
    },
  });
  return createPageTexts({ getPage } as never);
}

it.each([
  ['over the end of a line', 'Notice of Termination', true],
  ['in other case, with other blanks', '  notice  OF termination ', true],
  ['that a hyphen divides', 'early termination is', true],
  ['with a hyphen of their own at the end of a line', 'long-term', true],
  ['that a line breaks off, as in a narrow cell', '13800138000', true],
  ['over a line between Chinese characters', '租金按季支付', true],
  ['beside a Chinese character, with a blank', '使用 Windows 系统', true],
  ['and without one', '使用windows系统', true],
  ['with a wide blank', '第一条 租期', true],
  ['without the blank between two words', 'writtennotice', false],
  ['with a blank in a word', 'no tice', false],
])('finds words %s', async (_, query, isFound) => {
  const texts = textsOf([
    'A written notice of ',
    'termination is due. An early termi-',
    'nation is rare in long-',
    'term contracts. 1380013',
    '8000',
    '第一条　租期：租金按',
    '季支付，使用 Windows',
    '系统登记。',
  ]);
  expect(await texts.has(0, normalized(query))).toBe(isFound);
});

it('tells files without text from those that can’t be read', async () => {
  const ask = async (texts: ReturnType<typeof textsOf>) => [
    await texts.has(0, 'a'),
    await texts.has(1, 'a'),
    await texts.areEmpty(),
  ];
  expect(await ask(textsOf([], [' ']))).toEqual([false, false, true]);
  expect(await ask(textsOf([]))).toEqual([false, false, false]);
});
