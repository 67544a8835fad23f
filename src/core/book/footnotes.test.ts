/*
 * Runs `noteReferences` on a single chapter that names no references itself, so they are found by
 * their bracketed numbers, and shows each as its paragraph, its text and the paragraph of its
 * note.
 */
import { expect, it } from 'vitest';
import { noteReferences } from './footnotes.ts';

it.each([
  ['notes at the end', ['甲[1]乙[2]。', '丙', '[1] 一', '[2] 二'], ['0: [1] → 2', '0: [2] → 3']],
  [
    'numbers that begin anew in each section',
    ['甲〔1〕', '〔1〕一', '乙〔1〕', '〔1〕二'],
    ['0: 〔1〕 → 1', '2: 〔1〕 → 3'],
  ],
  [
    'a note that refers to a later one',
    ['甲【注1】', '【注1】见[2]', '[2] 二'],
    ['0: 【注1】 → 1', '1: [2] → 2'],
  ],
  ['a number without a note, or after it', ['a[3] = 4', '[1] 一', '见前[1]'], []],
])('finds %s', (_, paragraphs, expected) => {
  // The search goes from the last paragraph to the first and fills the map in that order.
  const references = [...noteReferences({ title: '', chapters: [{ title: '', paragraphs }] }, 0)].toSorted(
    ([a], [b]) => a - b,
  );
  const shown = references.flatMap(([paragraph, each]) =>
    each.map(
      ({ start, end, note }) => `${paragraph}: ${paragraphs[paragraph]!.slice(start, end)} → ${note.from}`,
    ),
  );
  expect(shown).toEqual(expected);
});
