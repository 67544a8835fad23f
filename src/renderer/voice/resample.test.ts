import { expect, test } from 'vitest';
import { Resampler } from './resample.ts';

const ramp = (from: number, count: number) =>
  Float32Array.from({ length: count }, (_, index) => from + index);

test('every sample is heard once and in order, over all borders of sentences', () => {
  const resampler = new Resampler(24_000, 48_000);
  const heard: number[] = [];
  let next = 0;
  // Sentences of odd lengths, each of which comes before the last one is over.
  for (const length of [7, 300, 1, 64, 129]) {
    resampler.append(ramp(next, length));
    next += length;
    while (resampler.totalIn - resampler.readPos > 70) {
      const out = new Float32Array(128);
      expect(resampler.pull(out)).toBe(128);
      heard.push(...out);
    }
  }
  expect(heard.length).toBeGreaterThan(700);
  expect(heard).toEqual(heard.map((_, frame) => frame / 2));
});

test('without input it is silent, and tells from where on', () => {
  const resampler = new Resampler(24_000, 48_000);
  resampler.append(ramp(5, 3));
  const out = new Float32Array(8).fill(9);
  expect(resampler.pull(out)).toBe(6);
  // The last sample has no neighbour but itself.
  expect([...out]).toEqual([5, 5.5, 6, 6.5, 7, 7, 0, 0]);
});
