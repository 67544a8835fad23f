import { expect, it } from 'vitest';
import { hasHeading } from './title.ts';

it.each([
  ['a first chapter without a title', { title: '正文', isUntitled: true, paragraphs: ['字'] }, false],
  ['one whose heading says the same', { title: '正文', paragraphs: ['字'] }, true],
  ['a cover', { title: '封面', paragraphs: [''], kinds: ['fig'] as const }, false],
])('knows whether %s has a heading', (_, each, has) => {
  expect(hasHeading(each)).toBe(has);
});
