import { expect, it } from 'vitest';
import { NOTHING_MEASURED, withDrawn } from './measured-lines.ts';

it('counts each line once, whichever screens have shown it', () => {
  /** Line n is n px high. */
  const screen = (start: number, end: number) => {
    const edges = [0];
    for (let line = start; line < end; line++) edges.push(edges.at(-1)! + line);
    return { start, edges };
  };
  const sumTo = (end: number) => (end * (end - 1)) / 2;
  let measured = NOTHING_MEASURED;
  for (const [from, to] of [
    [10, 20],
    [15, 25],
    [40, 50],
    [12, 18],
    [20, 45],
    [0, 60],
    [30, 30],
  ] as const) {
    measured = withDrawn(measured, screen(from, to));
  }
  expect(measured).toEqual({ ranges: [[0, 60]], count: 60, height: sumTo(60) });
});
