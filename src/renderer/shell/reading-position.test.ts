import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ReadingPosition } from '../../core/project/positions.ts';
import type { TextFile } from './open-file.ts';
import { type PositionContext, wirePositions } from './reading-position.ts';
import { createStateStore } from './state.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const text = (line: number): ReadingPosition => ({ kind: 'text', line });

/** A file of a thousand lines, over a store that keeps positions. */
function reader(stored: Record<string, ReadingPosition> = {}) {
  const store = createStateStore();
  const saves: [string, ReadingPosition | null][] = [];
  const reports: (ReadingPosition | null)[] = [];
  let isRefusing = false;
  // Null stands for a view that can't tell its place.
  const view: { line: number | null } = { line: 0 };
  let comes = async () => {};
  const page: PositionContext = {
    state: store.state,
    koviReader: {
      project: {
        loadPosition: async (path) => stored[path] ?? null,
        savePosition: async (path, position) => {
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
    /** So long it takes to show the file in its mode. */
    takes(ms: number) {
      comes = () => new Promise((resolve) => setTimeout(resolve, ms));
    },
    refuse: (refuses: boolean) => {
      isRefusing = refuses;
    },
    // The promise settles only with the restore itself. After `takes`, a test must not await it,
    // but start it and move the time on.
    async open(path: string, fallback: ReadingPosition | null = null) {
      // Before the line goes back to 0: `stopTracking` reads the place once more, and would save 0
      // for the old file otherwise.
      positions.stopTracking();
      view.line = 0;
      const file = {
        path,
        closed: new AbortController().signal,
        // Read at each call, so a line set without a notice is seen as soon as somebody asks.
        place: () => (view.line === null ? null : text(view.line)),
        async resume(place, arrived) {
          const start = place?.kind === 'text' ? place.line : 0;
          view.line = start;
          arrived();
          await comes();
          return view.line !== start;
        },
      } as TextFile;
      store.change({ file });
      const restored = positions.restore(file, fallback);
      await vi.advanceTimersByTimeAsync(0);
      return restored;
    },
    scrollTo(line: number | null) {
      view.line = line;
      positions.notifyPositionChanged();
    },
  };
}

describe('reading positions', () => {
  it('are restored from the store, else from the fallback, and not written by opening', async () => {
    const { open, view, positions, saves } = reader({ '/a': text(300) });
    await open('/a', text(5));
    expect(view.line).toBe(300);
    positions.notifyPositionChanged();
    await open('/b', text(5));
    expect(view.line).toBe(5);
    await open('/c');
    expect(view.line).toBe(0);
    await vi.runAllTimersAsync();
    expect(saves).toEqual([]);
  });

  it('are saved once in 800 ms with the newest place, and not when the reader is back', async () => {
    const { open, scrollTo, saves, reports } = reader();
    await open('/a');
    for (let line = 1; line <= 50; line++) {
      scrollTo(line);
      await vi.advanceTimersByTimeAsync(16);
    }
    expect(saves).toEqual([['/a', text(50)]]);
    scrollTo(70);
    scrollTo(50);
    await vi.advanceTimersByTimeAsync(5000);
    expect(saves).toHaveLength(1);
    expect(reports).toEqual([text(50)]);
  });

  it('are written for the file they were read in, at once when another one opens', async () => {
    const { open, scrollTo, view, saves, reports } = reader();
    await open('/a');
    scrollTo(40);
    // Scrolled on, which the view hasn't heard yet.
    view.line = 41;
    // Asks for the place again before flushing, so 41 replaces the pending 40 and one save is
    // made.
    await open('/b');
    await vi.runAllTimersAsync();
    expect(saves).toEqual([['/a', text(41)]]);
    expect(reports).toEqual([]);
    await open('/a');
    expect(view.line).toBe(41);
  });

  it('are kept when a person reads on before the file shows in its mode', async () => {
    const { open, takes, scrollTo, saves } = reader({ '/a': text(300) });
    takes(2000);
    void open('/a');
    // Far enough for the line to be restored and followed, but well before `resume` ends at 2000
    // ms.
    await vi.advanceTimersByTimeAsync(100);
    scrollTo(330);
    // `resume` answers that the line is no longer 300, so the restore ends without settling on a
    // new baseline.
    await vi.runAllTimersAsync();
    expect(saves).toEqual([['/a', text(330)]]);
    void open('/a');
    await vi.advanceTimersByTimeAsync(100);
    scrollTo(360);
    // The first restore is still under way here; leaving must save 360 all the same.
    void open('/b');
    await vi.advanceTimersByTimeAsync(100);
    expect(saves.slice(1)).toEqual([['/a', text(360)]]);
  });

  it('are kept when the text changes around a person who has read on, and are none where it moves by itself', async () => {
    const { open, positions, view, scrollTo, saves } = reader();
    const shiftTo = (line: number) => {
      // With nothing pending, `unmoved` takes the new line as baseline, and the notice after it
      // finds no difference.
      positions.unmoved(() => {
        view.line = line;
      });
      positions.notifyPositionChanged();
    };
    await open('/a');
    shiftTo(2);
    await vi.runAllTimersAsync();
    expect(saves).toEqual([]);
    scrollTo(500);
    shiftTo(500);
    await vi.runAllTimersAsync();
    // Scrolled, which the view hasn't heard yet.
    view.line = 501;
    // `unmoved` looks at the place before the change too. That finds 501 against the baseline 500
    // and queues it; looking only afterwards would take 501 for a shift.
    shiftTo(501);
    await vi.runAllTimersAsync();
    expect(saves).toEqual([
      ['/a', text(500)],
      ['/a', text(501)],
    ]);
  });

  it('are tried again after a refused save', async () => {
    const { open, scrollTo, saves, refuse } = reader();
    await open('/a');
    refuse(true);
    scrollTo(40);
    await vi.runAllTimersAsync();
    refuse(false);
    // The baseline was set to 40 when the save began, and the refusal made it null, so the same
    // line counts as news again.
    scrollTo(40);
    await vi.runAllTimersAsync();
    expect(saves).toHaveLength(2);
  });

  it('are not written where a view has none', async () => {
    const { open, scrollTo, saves } = reader();
    await open('/a');
    // Without a place nothing gets pending, and the report that comes due is skipped as well.
    scrollTo(null);
    await vi.runAllTimersAsync();
    expect(saves).toEqual([]);
  });
});
