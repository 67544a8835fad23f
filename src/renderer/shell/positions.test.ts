import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ReadingPosition } from '../../core/project/positions.ts';
import { type PositionContext, wirePositions } from './positions.ts';
import { createStateStore } from './state.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const text = (line: number): ReadingPosition => ({ kind: 'text', line });

/** A text view of so many lines, ten to a screen, over a store that keeps positions. */
function reader(stored: Record<string, ReadingPosition> = {}) {
  const store = createStateStore();
  const saves: [string, ReadingPosition | null][] = [];
  const reports: (ReadingPosition | null)[] = [];
  let isRefusing = false;
  const view = {
    total: 1000,
    list: { currentLine: 0 },
    parts: { markdown: null },
    originalLineOf: (row: number): number | null => row,
    viewLineOf: (line: number) => line,
    gotoLine(row: number) {
      // The last row that can stand on top is `total - 10`: with 1000 lines, a wish for 1500 ends
      // at 990. This is what cuts a restore short.
      view.list.currentLine = Math.max(0, Math.min(row, view.total - 10));
    },
  };
  const page: PositionContext = {
    state: store.state,
    opening: { currentOpenPath: () => store.state.currentTextPath },
    views: { textView: view },
    koviReader: {
      project: {
        loadPosition: async (path) => stored[path] ?? null,
        savePosition: async (path, position) => {
          // Logged before the refusal is looked at, so `saves` counts attempts, while `stored`
          // changes only on success.
          saves.push([path, position]);
          if (!isRefusing && position) stored[path] = position;
          return { ok: !isRefusing };
        },
      },
      window: { reportPosition: async (position) => reports.push(position) > 0 },
    },
  };
  const positions = wirePositions(page);
  return {
    positions,
    view,
    saves,
    reports,
    refuse: (refuses: boolean) => {
      isRefusing = refuses;
    },
    async open(path: string, fallback: ReadingPosition | null = null) {
      // Comes before the state changes, so that the old file's pending place is flushed while
      // `shown` is still its own.
      positions.stopTracking();
      // A new `shown` makes a restore or save still under way for the file before leave the
      // baseline alone.
      store.change({ textMode: true, currentTextPath: path, shown: store.state.shown + 1 });
      view.list.currentLine = 0;
      const restored = positions.restoreFilePosition(path, fallback);
      // Moves no time, but lets the promises of the save and the load run.
      await vi.advanceTimersByTimeAsync(0);
      return restored;
    },
    scrollTo(row: number) {
      view.list.currentLine = row;
      positions.notifyPositionChanged();
    },
  };
}

describe('reading positions', () => {
  it('are restored from the store, else from the fallback, and not written by opening', async () => {
    const { open, view, positions, saves } = reader({ '/a': text(300) });
    expect(await open('/a', text(5))).toBe(true);
    expect(view.list.currentLine).toBe(300);
    positions.notifyPositionChanged();
    expect(await open('/b', text(5))).toBe(true);
    expect(view.list.currentLine).toBe(5);
    expect(await open('/c')).toBe(false);
    await vi.runAllTimersAsync();
    expect(saves).toEqual([]);
  });

  it('are saved once in 800 ms with the newest place, and not when the reader is back', async () => {
    const { open, scrollTo, saves, reports } = reader();
    await open('/a');
    for (let row = 1; row <= 50; row++) {
      // Row 50 comes at 784 ms. The timer set by row 1 fires at 800 ms and takes the newest
      // pending row.
      scrollTo(row);
      await vi.advanceTimersByTimeAsync(16);
    }
    expect(saves).toEqual([['/a', text(50)]]);
    scrollTo(70);
    // Row 50 is the baseline by now, so this drops the pending 70 and the timer finds nothing to
    // write.
    scrollTo(50);
    await vi.advanceTimersByTimeAsync(5000);
    expect(saves).toHaveLength(1);
    expect(reports).toEqual([text(50)]);
  });

  it('are written for the file they were read in, at once when another one opens', async () => {
    const { open, scrollTo, view, saves, reports } = reader();
    await open('/a');
    scrollTo(40);
    await open('/b');
    await vi.runAllTimersAsync();
    expect(saves).toEqual([['/a', text(40)]]);
    expect(reports).toEqual([]);
    await open('/a');
    expect(view.list.currentLine).toBe(40);
  });

  it('are tried again after a refused save', async () => {
    const { open, scrollTo, saves, refuse } = reader();
    await open('/a');
    refuse(true);
    scrollTo(40);
    await vi.runAllTimersAsync();
    refuse(false);
    // The same row queues again, since a refused save leaves the baseline at row 0.
    scrollTo(40);
    await vi.runAllTimersAsync();
    expect(saves).toHaveLength(2);
  });

  it('are lines of the file, and none where a view has no lines', async () => {
    const { open, scrollTo, view, saves } = reader();
    await open('/a');
    view.originalLineOf = (row) => row * 100;
    scrollTo(3);
    await vi.runAllTimersAsync();
    view.originalLineOf = () => null;
    scrollTo(8);
    await vi.runAllTimersAsync();
    expect(saves).toEqual([['/a', text(300)]]);
  });

  it('beyond the estimated end are reached when the lines are counted, unless the reader has moved', async () => {
    const { open, scrollTo, view, positions, saves } = reader({ '/a': text(1500), '/b': text(1500) });
    await open('/a');
    view.total = 2000;
    // The view still stands at 990, where the restore ended, so the jump to 1500 is made up for.
    positions.finishRestore();
    expect(view.list.currentLine).toBe(1500);

    view.total = 1000;
    await open('/b');
    scrollTo(700);
    view.total = 2000;
    // 700 is not the 990 that the restore reached: the reader has moved, and stays.
    positions.finishRestore();
    expect(view.list.currentLine).toBe(700);
    await vi.runAllTimersAsync();
    expect(saves).toEqual([['/b', text(700)]]);
  });
});
