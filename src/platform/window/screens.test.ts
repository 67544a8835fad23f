/*
 * Tries wishes against two screens side by side, the first with a bar's height missing at its top,
 * and then against none, where every wish comes back unchanged.
 */
import { expect, it } from 'vitest';
import type { Bounds } from '../types.ts';
import { fitOnScreen } from './screens.ts';

const box = (left: number, top: number, width: number, height: number): Bounds => ({
  left,
  top,
  width,
  height,
});
const small = box(0, 30, 1280, 770);
const beside = box(1280, 0, 1920, 1080);

// In the second case left is capped at 1280 + 1920 - 1280 = 1920 and top at 1080 - 860 = 220.
it.each([
  ['larger than its screen', box(10, 40, 1280, 860), small],
  ['beyond the edge of the second one', box(2400, 400, 1280, 860), box(1920, 220, 1280, 860)],
  ['on no screen at all', box(-3000, 0, 800, 600), box(0, 30, 800, 600)],
  ['where there is room', box(1300, 20, 1280, 860), box(1300, 20, 1280, 860)],
])('keeps a window on its screen: one %s', (_, wish, expected) => {
  expect(fitOnScreen(wish, [small, beside])).toEqual(expected);
  expect(fitOnScreen(wish, [])).toEqual(wish);
});
