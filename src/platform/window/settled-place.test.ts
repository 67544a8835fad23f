/*
 * Checks the two steps of placing a window: cutting it off at the screen's end, then moving it
 * away from its parent without changing its size.
 */
import { expect, it } from 'vitest';
import type { Bounds } from '../types.ts';
import { settledPlace } from './settled-place.ts';

const box = (left: number, top: number, width: number, height: number): Bounds => ({
  left,
  top,
  width,
  height,
});
const low = box(0, 0, 1366, 768);
const narrow = box(0, 0, 1280, 1024);
const small = box(0, 0, 1280, 800);
const large = box(0, 0, 1920, 1080);

it('makes a window end on its screen that the desktop has left too high', () => {
  // 29 + 860 passes 768, so the height becomes 768 - 8 - 29 = 731. The next window ends at 795 of
  // 800 and stays.
  expect(settledPlace(box(10, 29, 1280, 860), null, [low])).toEqual(box(10, 29, 1280, 731));
  expect(settledPlace(box(1, 20, 1278, 775), null, [small])).toEqual(box(1, 20, 1278, 775));
});

const opened = box(10, 37, 1280, 860);
// The fifth case wants left 948, but the last place is 1920 - 1280 - 8 = 632; for top it is 1080 -
// 860 - 8 = 212.
it.each([
  ['right and down', opened, opened, large, [58, 85]],
  ['down where its screen is narrow', box(1, 20, 1278, 860), box(1, 20, 1278, 860), narrow, [1, 68]],
  ['right where it is low', box(10, 37, 1280, 731), box(10, 37, 1280, 731), low, [58, 37]],
  ['nowhere without any room', box(1, 20, 1278, 775), box(1, 20, 1278, 775), small, [1, 20]],
  ['as far as a large window can from a small one', box(900, 500, 800, 500), opened, large, [632, 212]],
  ['nowhere beside a window of an unknown screen', box(2000, 0, 800, 500), opened, large, [10, 37]],
])('moves a window %s', (_, parent, window, room, corner) => {
  const { left, top, ...size } = settledPlace(window, { parent, dx: 48, dy: 48 }, [room]);
  expect([left, top]).toEqual(corner);
  expect(size).toEqual({ width: window.width, height: window.height });
});
