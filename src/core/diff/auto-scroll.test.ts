/*
 * Pins the scroll curve at sample distances and checks that both axes share it.
 */
import { expect, it } from 'vitest';
import { autoscrollVelocity } from './auto-scroll.ts';

it('scrolls faster the farther the pointer is, each way by itself, and rests near the press', () => {
  const speeds = [-15, 16, 100, 200, 400, Number.NaN, Number.POSITIVE_INFINITY].map(
    (distance) => autoscrollVelocity(distance, 10).vx,
  );
  // At 100 px, 100 ** 2.2 * 0.000008 is about 0.201, rounded to 0.2.
  expect(speeds.map((speed) => Number(speed.toPrecision(2)))).toEqual([0, 0.0036, 0.2, 0.92, 4.2, 0, 0]);
  expect(autoscrollVelocity(-100, 10)).toEqual({ vx: -autoscrollVelocity(0, 100).vy, vy: 0 });
});
