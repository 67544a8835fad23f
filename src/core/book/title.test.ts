import { expect, it } from 'vitest';
import { hasHeading } from './title.ts';

it.each([
  ['a first chapter without a title', { title: '正文', paragraphs: ['字'] }, 0, false],
  ['a later one of that name', { title: '正文', paragraphs: ['字'] }, 1, true],
  ['a cover', { title: '封面', paragraphs: [''], kinds: ['fig'] as const }, 3, false],
])('knows whether %s has a heading', (_, each, index, has) => {
  expect(hasHeading(each, index)).toBe(has);
});
