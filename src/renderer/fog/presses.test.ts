/*
 * Drives the hold and wheel gestures by direct calls, without a DOM or real time. The hold tests
 * spread one hand-moved clock into the gesture and collect what `onChange` reports, so both the
 * moment and the order of reports can be checked.
 */
import { describe, expect, it } from 'vitest';
import { createFogCoverGesture } from './cover.ts';
import { createFogSizeGesture } from './size.ts';

/** A clock that moves only when told; `late` lets time pass without running the timer, as on a busy page. */
function handClock() {
  let time = 1000;
  // There is one slot: starting another timer replaces the one before, which then never runs.
  let timer: { readonly at: number; readonly run: () => void } | null = null;
  return {
    now: () => time,
    startTimer(run: () => void, ms: number) {
      const mine = { at: time + ms, run };
      timer = mine;
      return () => {
        // A cancel kept from an earlier timer leaves a later one running.
        if (timer === mine) timer = null;
      };
    },
    late(ms: number) {
      time += ms;
    },
    pass(ms: number) {
      time += ms;
      const due = timer && timer.at <= time ? timer : null;
      // Emptied before the callback runs, so that a timer started inside it is not lost.
      if (due) timer = null;
      due?.run();
    },
  };
}

describe('holding the right button', () => {
  const start = () => {
    const clock = handClock();
    const changes: boolean[] = [];
    return {
      clock,
      changes,
      gesture: createFogCoverGesture({ ...clock, onChange: (on) => changes.push(on) }),
    };
  };

  it('does nothing when released before the hold', () => {
    const { clock, changes, gesture } = start();
    gesture.begin();
    clock.pass(200);
    gesture.end();
    clock.pass(1000);
    expect(changes).toEqual([]);
  });

  it('covers from 320 ms on until the release', () => {
    const { clock, changes, gesture } = start();
    gesture.begin();
    clock.pass(320);
    clock.pass(50);
    expect(gesture.progress()).toBe(true);
    gesture.end();
    expect(changes).toEqual([true, false]);
  });

  it('covers at the first move after the hold when the page held its timer up', () => {
    const { clock, changes, gesture } = start();
    gesture.begin();
    // `late` runs no timer, so `progress` has to judge by the clock: 319 ms is too early, 320 is
    // enough. The overdue timer gets its chance in the later `pass` and must not report a second
    // time.
    clock.late(319);
    expect(gesture.progress()).toBe(false);
    clock.late(1);
    expect(gesture.progress()).toBe(true);
    clock.pass(10);
    expect(changes).toEqual([true]);
  });
});

describe('the wheel under the left button', () => {
  it('previews from the radius at the press, and keeps the last one', () => {
    const gesture = createFogSizeGesture();
    gesture.begin(2);
    gesture.wheel(100);
    expect(gesture.em).toBeCloseTo(1.9);
    // The first turn took 2 to 1.9; three more make 1.6, and the one back gives 1.7.
    for (const delta of [100, 100, 100, -100]) gesture.wheel(delta);
    expect(gesture.end()).toBeCloseTo(1.7);
    gesture.wheel(100);
    expect([gesture.armed, gesture.engaged]).toEqual([false, false]);
  });

  it('leaves a plain click alone', () => {
    const gesture = createFogSizeGesture();
    gesture.begin(2);
    expect(gesture.end()).toBeNull();
  });
});
