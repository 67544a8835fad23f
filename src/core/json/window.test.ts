/*
 * Checks the block window on made-up files whose rows unfold to a known number of view lines. A
 * read is simulated by building a block's lines from its row range and handing them to
 * `recordBlock`; the assertions then look at totals, row positions, plans and slices drawn from
 * the same mutable state. The last suite runs the whole cycle of anchor, plan, read, trim and
 * slice, because a position must hold while estimates give way to exact counts.
 */
import { describe, expect, it } from 'vitest';
import type { ViewLines } from './view-lines.ts';
import {
  anchorAt,
  anchorToViewLine,
  blockRangeOf,
  createWindowState,
  isEstimateConfident,
  isMaterialized,
  isRecorded,
  type JsonWindowState,
  planWindow,
  recordBlock,
  rowToViewLine,
  sliceWindow,
  totalViewLines,
  trimBlocks,
} from './window.ts';

/** A file whose row r expands to `size(r)` view lines, each named by row and place. */
function expansion(size: (row: number) => number) {
  return (state: JsonWindowState, index: number): ViewLines => {
    const { from, to } = blockRangeOf(state, index);
    const originalLineNumbers: number[] = [];
    for (let row = from; row <= to; row++) for (let i = 0; i < size(row); i++) originalLineNumbers.push(row);
    // Rows come in ascending runs, so `indexOf` finds a row's first line and the difference is the
    // place within its expansion.
    const lines = originalLineNumbers.map((row, i) => `${row}.${i - originalLineNumbers.indexOf(row)}`);
    return { lines, originalLineNumbers, depths: lines.map(() => 0) };
  };
}

const lines = (rowCount: number, blockSize?: number) =>
  createWindowState({ shape: 'lines', rowCount, blockSize });

describe('estimates', () => {
  it('start at one view line a row and follow what was read', () => {
    const state = lines(1000);
    expect(totalViewLines(state)).toBe(1000);
    recordBlock(state, 0, expansion(() => 8)(state, 0));
    expect(totalViewLines(state)).toBe(8000);
    expect([rowToViewLine(state, 600), rowToViewLine(state, 10)]).toEqual([4800, 80]);
    expect(isEstimateConfident(state)).toBe(true);
  });

  it('count a block once, however often it is read', () => {
    const state = lines(1000);
    const block = expansion((row) => row % 3)(state, 0);
    recordBlock(state, 0, block);
    const { observedRows, observedViewLines } = state;
    // Dropping the text keeps the block's entry, and through that entry the second read adds no
    // rows and a difference of zero lines.
    trimBlocks(state, { max: 0 });
    recordBlock(state, 0, block);
    expect([state.observedRows, state.observedViewLines]).toEqual([observedRows, observedViewLines]);
  });

  it('keep the totals of blocks whose text was dropped, and their rows inside them', () => {
    const state = lines(50 * 4, 4);
    for (let index = 0; index < 50; index++)
      recordBlock(state, index, expansion((row) => (row < 40 ? 1 : 9))(state, index));
    const total = totalViewLines(state);
    // Seen from block 10, blocks 49 and 48 lie 39 and 38 away, block 0 only 10, so those two go
    // first.
    expect(trimBlocks(state, { aroundBlock: 10, max: 48 })).toEqual([49, 48]);
    expect(totalViewLines(state)).toBe(total);
    expect([isRecorded(state, 49), isMaterialized(state, 49)]).toEqual([true, false]);
    trimBlocks(state, { max: 0 });
    expect([rowToViewLine(state, 3), rowToViewLine(state, 41)]).toEqual([3, 49]);
  });
});

describe('windows', () => {
  it('cover the start from one block before it', () => {
    const state = lines(100, 10);
    expect(planWindow(state, 35, 10)).toMatchObject({
      firstBlock: 2,
      lastBlock: 4,
      baseViewLine: 20,
      missing: [2, 3, 4],
    });
    expect(planWindow(state, 5, 0)).toMatchObject({ firstBlock: 0, lastBlock: 0 });
    expect(planWindow(state, 5000, 10)).toMatchObject({ lastBlock: 9 });
  });

  it('are sliced only when complete, and pinned to the last line there is', () => {
    const state = lines(20, 10);
    const plan = planWindow(state, 15, 5);
    expect(sliceWindow(state, plan, 15, 5)).toBeNull();
    const short = expansion((row) => (row < 12 ? 1 : 0));
    for (const index of plan.missing) recordBlock(state, index, short(state, index));
    // Reading leaves 10 + 2 lines where 20 were estimated, so start 15 is pulled back to 11 and
    // one line comes out instead of five.
    expect(sliceWindow(state, plan, 15, 5)).toMatchObject({ lines: ['11.0'] });
  });

  it('of an empty file are empty', () => {
    const state = lines(0);
    const plan = planWindow(state, 3, 5);
    expect([totalViewLines(state), rowToViewLine(state, 3)]).toEqual([0, 0]);
    // The plan runs from block 0 to −1, so no text is looked up and the slice is empty rather than
    // null.
    expect(sliceWindow(state, plan, 3, 5)).toMatchObject({ lines: [] });
  });
});

describe('an anchor', () => {
  /** What the text view does for every window it shows. */
  function show(state: JsonWindowState, viewLine: number, read: ReturnType<typeof expansion>) {
    const anchor = anchorAt(state, viewLine);
    let line = anchorToViewLine(state, anchor);
    let plan = planWindow(state, line, 40);
    while (plan.missing.length > 0) {
      for (const index of plan.missing) recordBlock(state, index, read(state, index));
      // The counts just recorded shift the lines, so the plan made before them may now cover other
      // blocks, some still unread.
      line = anchorToViewLine(state, anchor);
      plan = planWindow(state, line, 40);
    }
    // Trimming waits until the loop is done, since the slice needs every planned block in memory.
    // A plan here spans at most three: each block has more than 40 lines.
    trimBlocks(state, { aroundBlock: plan.firstBlock, max: 4 });
    return { line, shown: sliceWindow(state, plan, line, 40)!.lines };
  }

  it('shows the very row of a jump, and a wheel step moves by that step', () => {
    // Rows after 6000 are 40 lines longer, so a mean learned near the start is far off for them.
    const size = (row: number) => 1 + ((row * 7919) % 23) + (row > 6000 ? 40 : 0);
    const read = expansion(size);
    const state = lines(10_000, 64);
    for (const row of [0, 7000, 9999, 1234, 6100, 7000, 5, 9000]) {
      // An estimated prefix can be fractional. For a row inside its block the floor does no harm,
      // as `anchorAt` rounds the distance up again: 15.3 becomes 15, and 15 − 10.3 becomes 5.
      const jump = show(state, Math.floor(rowToViewLine(state, row)), read);
      expect(jump.shown[0]).toBe(`${row}.0`);
      if (row === 9999) continue;
      const step = show(state, Math.floor(jump.line) + 3, read);
      expect(step.shown[0]).toBe(jump.shown[3]);
      expect(step.shown.length).toBe(40);
    }
  });
});
