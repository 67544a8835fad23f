import { expect, it } from 'vitest';
import type { DocumentModel } from './document.ts';
import { searchBookSteps } from './search.ts';

const book = (...paragraphs: string[]): DocumentModel => ({
  title: '',
  chapters: paragraphs.map((text, at) => ({ title: `${at}`, paragraphs: ['', text] })),
});

it.each<[query: string, text: string, caseSensitive: boolean, found: string[]]>([
  ['aa', 'aaaa', false, ['0 |aa|aa', '2 aa|aa|']],
  [' Reader ', 'reader READER', false, ['0 |reader| READER', '7 reader |READER|']],
  ['Reader', 'reader Reader', true, ['7 reader |Reader|']],
  ['b', `${'a'.repeat(18)}b${'c'.repeat(18)}`, false, [`18 ${'a'.repeat(18)}|b|${'c'.repeat(18)}`]],
  ['b', `${'a'.repeat(19)}b${'c'.repeat(19)}`, false, [`19 …${'a'.repeat(18)}|b|${'c'.repeat(18)}…`]],
  ['bul', 'İİstanBUL', false, ['6 İİstan|BUL|']],
  ['\u3000 ', 'a', false, []],
  ['一条 租', '第一条　租期', false, ['1 第|一条　租|期']],
  ['between party', 'Between\nParty A', false, ['0 |Between\nParty| A']],
  ['条　租', '条　租 条 租', false, ['0 |条　租| 条 租']],
])('finds %j in %j', (query, text, caseSensitive, found) => {
  const [step] = searchBookSteps(book(text), query, { ignoreCase: !caseSensitive });
  expect(step!.hits.map(({ start, before, match, after }) => `${start} ${before}|${match}|${after}`)).toEqual(
    found,
  );
});

it('passes over what the book hides', () => {
  const looks = [{ isHidden: true }, null];
  const [step] = searchBookSteps(
    { title: '', chapters: [{ title: '', paragraphs: ['a', 'a'], looks }] },
    'a',
  );
  expect(step!.hits.map(({ paragraph }) => paragraph)).toEqual([1]);
});

it('takes one chapter a step', () => {
  const steps = [...searchBookSteps(book('a', 'b', 'aa'), 'a')];
  expect(steps.map(({ hits, chaptersScanned, done }) => [hits.length, chaptersScanned, done])).toEqual([
    [1, 1, false],
    [0, 2, false],
    [2, 3, true],
  ]);
  expect([...searchBookSteps(book(), 'a')]).toEqual([]);
});
