/*
 * Follows one answer through repeated reads until messages are taken, after which old and new
 * answers are gone.
 */
import { expect, it } from 'vitest';
import { Early } from './early.ts';

it('has its answers for every document until a page listens', () => {
  const early = new Early();
  early.answer('prefs:load', [], 'paper');
  const [first] = early.answers;
  expect(first?.[1]).toBe('paper');
  // The first one has crashed on its way.
  expect(early.answers).toEqual([first]);
  // Taking the messages drops the answers as well.
  early.takeMessages();
  expect(early.answers).toEqual([]);
  early.answer('prefs:load', [], 'old by now');
  expect(early.answers).toEqual([]);
});
