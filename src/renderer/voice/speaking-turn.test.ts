/*
 * Checks with two turns in one process that the later request wins, even when the earlier one
 * starts playing last.
 */
import { expect, it, vi } from 'vitest';
import { NARRATE_STATE } from './narration-controller.ts';
import { createSpeakingTurn } from './speaking-turn.ts';

const { LOADING, PLAYING } = NARRATE_STATE;

it('lets the window speak that was asked last, though the code of the other one came later', async () => {
  const [first, second] = [vi.fn(), vi.fn()];
  const later = createSpeakingTurn(second);
  later.ask(2000);
  for (const state of [LOADING, PLAYING]) later.follow(state);
  const earlier = createSpeakingTurn(first);
  earlier.ask(1000);
  for (const state of [LOADING, PLAYING]) earlier.follow(state);
  // Channel messages arrive later: the second turn answers 1000 with its 2000, and only then the
  // first gives way.
  await expect.poll(() => first).toHaveBeenCalled();
  expect(second).not.toHaveBeenCalled();
});
