/*
 * Runs the fog progress against a store held in memory, under fake timers, to check when it saves,
 * under which path, and what becomes of a load or save that is overtaken or fails. Loads wait
 * until a test lets them answer, while changes reach the map at once, so a test can place an edit,
 * a clear or another file between question and answer.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { FogBlob } from '../../core/fog/blob.ts';
import { changedFog } from '../../core/fog/change.ts';
import { relock, unlock } from '../../core/fog/progress.ts';
import { createFogProgress } from './progress.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A project store that answers loads when told to. */
function storeWith(files: Record<string, FogBlob>) {
  const stored = new Map(Object.entries(files));
  const saves: string[] = [];
  const answers: (() => void)[] = [];
  let refusal: (() => Promise<boolean>) | null = null;
  const progress = createFogProgress({
    // The map is read when the answer is given, not when the load is asked for.
    loadFog: (path) => new Promise((answer) => answers.push(() => answer(stored.get(path) ?? null))),
    async changeFog(path, change) {
      const refused = refusal?.();
      // One refusal serves one save. A refused save leaves neither a path in `saves` nor a change
      // in `stored`.
      refusal = null;
      if (refused) return refused;
      saves.push(path);
      stored.set(path, changedFog(stored.get(path), change));
      return true;
    },
  });
  return {
    progress,
    stored,
    saves,
    /** The next save fails this way. */
    refuse: (how: () => Promise<boolean>) => void (refusal = how),
    async load() {
      const done = progress.restore();
      // `restore` waits for the last save before it asks the store, so the pending promises must
      // run first; otherwise `answers` would still be empty.
      await vi.advanceTimersByTimeAsync(0);
      answers.shift()!();
      return done;
    },
  };
}

describe('fog progress of the open file', () => {
  it('is saved under its own path a moment after a change, and at once when another file opens', async () => {
    const { progress, stored, saves, load } = storeWith({});
    progress.open('/a');
    await load();
    unlock(progress.state, 1, 0, 5);
    progress.changed();
    await vi.advanceTimersByTimeAsync(799);
    expect(saves).toEqual([]);
    // Covering what was never clear changes no count, and is progress all the same.
    relock(progress.state, 2, 3, 6);
    progress.changed();
    // The 800 ms count from the first change: the second, made at 799, does not start the wait
    // anew. Its cover on 2 is stored under -3, apart from the cleared ranges.
    await vi.advanceTimersByTimeAsync(1);
    expect(stored.get('/a')).toEqual([
      [1, 0, 5],
      [-3, 3, 6],
    ]);

    unlock(progress.state, 4, 0, 2);
    progress.changed();
    progress.open('/b');
    // Checked without waiting: `open` has to hand over the old record before it replaces it.
    expect(stored.get('/a')).toContainEqual([4, 0, 2]);
    await vi.runAllTimersAsync();
    expect(saves).toEqual(['/a', '/a']);
  });

  it('is saved again when the file closes after a save that failed', async () => {
    const { progress, saves, load, refuse } = storeWith({});
    progress.open('/a');
    await load();
    unlock(progress.state, 1, 0, 5);
    // A save may fail by answering false or by rejecting. After either, the progress must count as
    // unsaved again, or the next flush would find nothing to write.
    for (const how of [() => Promise.resolve(false), () => Promise.reject(new Error('gone'))]) {
      refuse(how);
      progress.flush();
      await vi.advanceTimersByTimeAsync(0);
    }
    progress.open('/b');
    expect(saves).toEqual(['/a']);
  });

  it('is not saved before the store has answered, and then joins what was stored', async () => {
    const { progress, stored, saves, load } = storeWith({ '/a': [[1, 0, 5]] });
    progress.open('/a');
    unlock(progress.state, 2, 0, 3);
    progress.changed();
    await vi.runAllTimersAsync();
    progress.flush();
    expect(saves).toEqual([]);
    expect(await load()).toBe(true);
    await vi.runAllTimersAsync();
    expect(stored.get('/a')).toEqual([
      [1, 0, 5],
      [2, 0, 3],
    ]);
  });

  it('takes no answer that was asked for another file', async () => {
    const { progress, saves, load } = storeWith({ '/a': [[1, 0, 5]] });
    progress.open('/a');
    // Not awaited, so that `/b` opens while the load for `/a` is still under way.
    const late = load();
    progress.open('/b');
    expect(await late).toBe(false);
    expect(progress.state.unlockedChars).toBe(0);
    progress.flush();
    expect(saves).toEqual([]);
  });

  it('is never written again once the file was rewritten under it', async () => {
    const { progress, saves, load } = storeWith({});
    progress.open('/a');
    await load();
    unlock(progress.state, 1, 0, 5);
    progress.changed();
    // The change above still has its save waiting. Without a path that save writes nothing,
    // neither when `open` flushes nor when the timers run.
    progress.abandon();
    progress.open('/a');
    await vi.runAllTimersAsync();
    expect(saves).toEqual([]);
  });

  it('cleared before the store has answered, it stays cleared', async () => {
    const { progress, stored, load } = storeWith({ '/a': [[1, 0, 5]] });
    progress.open('/a');
    const answer = load();
    progress.clear();
    expect(await answer).toBe(false);
    // The clear must reach the store too, though its old entry was never taken over.
    expect([progress.state.unlockedChars, stored.get('/a')]).toEqual([0, []]);
  });
});
