import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { SavePace } from './save-pace.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Changes something all the time. Answers after how many milliseconds each save has begun. */
async function savesWithin(ms: number, saveMs: number): Promise<number[]> {
  const begun: number[] = [];
  const start = performance.now();
  const pace = new SavePace(() => {
    begun.push(performance.now() - start);
    return new Promise((saved) => setTimeout(saved, saveMs));
  });
  while (performance.now() - start < ms) {
    pace.changed();
    await vi.advanceTimersByTimeAsync(10);
  }
  return begun;
}

it('saves what changes all the time every moment, and less often where that takes long', async () => {
  expect((await savesWithin(5000, 20)).length).toBe(6);
  expect(await savesWithin(20_000, 1000)).toEqual([800, 5800, 10800, 15800]);
  expect(await savesWithin(60_000, 9000)).toHaveLength(4);
});

it('saves once more what has changed during a save, and at once when the reader leaves', async () => {
  let waiting = 0;
  const saved: number[] = [];
  const pace = new SavePace(() => {
    if (waiting === 0) return null;
    saved.push(waiting);
    waiting = 0;
    return new Promise((done) => setTimeout(done, 100));
  });
  const change = () => {
    waiting++;
    pace.changed();
  };
  change();
  await vi.advanceTimersByTimeAsync(850);
  change();
  change();
  await vi.advanceTimersByTimeAsync(5000);
  expect(saved).toEqual([1, 2]);
  change();
  pace.flush();
  expect(saved).toEqual([1, 2, 1]);
  await vi.runAllTimersAsync();
  expect(saved).toHaveLength(3);
});
