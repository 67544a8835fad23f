import { expect, it } from 'vitest';
import type { DocumentModel } from './document.ts';
import { searchBook, searchBookSteps } from './search.ts';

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
])('finds %j in %j', (query, text, caseSensitive, found) => {
  const doc = book(text);
  const { hits } = searchBook(doc, { query, caseSensitive });
  expect(hits.map(({ start, before, match, after }) => `${start} ${before}|${match}|${after}`)).toEqual(
    found,
  );
  const steps = [...searchBookSteps(doc, query, { ignoreCase: !caseSensitive })];
  expect(steps.flatMap((step) => step.hits)).toEqual(hits);
});

it('says that there is more than the limit only when there is', () => {
  const doc = book('a'.repeat(600), 'a'.repeat(400));
  expect(searchBook(doc, { query: 'a' })).toMatchObject({ truncated: false, hits: { length: 1000 } });
  expect(searchBook(doc, { query: 'a', maxHits: 999 })).toMatchObject({
    truncated: true,
    hits: { length: 999 },
  });
});

it.each<[chapters: number, query: string, chaptersPerStep: number | undefined, scanned: number[]]>([
  [20, 'a', undefined, [8, 16, 20]],
  [3, 'a', -3, [1, 2, 3]],
  [3, 'a', Number.NaN, [1, 2, 3]],
  [3, 'a', Number.POSITIVE_INFINITY, [3]],
  [3, ' ', 1, [3]],
  [0, 'a', 1, [0]],
])('covers %i chapters for %j, %s a step', (chapters, query, chaptersPerStep, scanned) => {
  const steps = [...searchBookSteps(book(...Array(chapters).fill('a')), query, { chaptersPerStep })];
  expect(steps.map((step) => step.chaptersScanned)).toEqual(scanned);
  expect(steps.map((step) => step.done)).toEqual(scanned.map((_, at) => at === scanned.length - 1));
});
