/*
 * Checks how loose input becomes a stored narration record, how the table stays within its limit,
 * and which texts the settings row shows. Positions go in through `recordPosition`, so cleaning
 * and trimming are exercised together.
 */
import { describe, expect, it } from 'vitest';
import {
  clearPositionRowFor,
  describeNarrationPosition,
  emptyNarration,
  MAX_NARRATIONS,
  parseNarrationFile,
  recordPosition,
  sameNarrationEntry,
} from './narration.ts';

/**
 * An invalid position returns the empty table unchanged, so looking up `a` gives undefined, which
 * the rows below use to mean rejected.
 */
const record = (position: unknown) => recordPosition(emptyNarration(), 'a', position, 9).positions.a;

describe('a narration record', () => {
  // A bad line falls back to 0, but a bad `col` or `unitIndex` is left out. 2 ** 31 wraps to a
  // negative number under `| 0` and is then raised to 0. A book position needs both chapter and
  // paragraph; only the sentence has a default.
  it.each([
    [
      { domain: 'text', line: '12' },
      { updatedAt: 9, domain: 'text', line: 12 },
    ],
    [
      { domain: 'text', line: -4 },
      { updatedAt: 9, domain: 'text', line: 0 },
    ],
    [
      { domain: 'text', line: 3, col: 12 },
      { updatedAt: 9, domain: 'text', line: 3, col: 12 },
    ],
    [
      { domain: 'text', line: 3, col: -1 },
      { updatedAt: 9, domain: 'text', line: 3 },
    ],
    [
      { domain: 'text', line: 2 ** 31 },
      { updatedAt: 9, domain: 'text', line: 0 },
    ],
    [{ domain: 'text' }, { updatedAt: 9, domain: 'text', line: 0 }],
    [
      { domain: 'doc', anchor: { chapter: 2, paragraph: 0, x: 1 }, unitIndex: 2.5 },
      { updatedAt: 9, domain: 'doc', anchor: { chapter: 2, paragraph: 0, sentence: 0 } },
    ],
    [{ domain: 'doc', anchor: { chapter: 2 } }, undefined],
    [{ domain: 'pdf' }, undefined],
    [null, undefined],
  ])('%j is kept as %j', (position, kept) => expect(record(position)).toEqual(kept));

  it('is the same when only its time differs', () => {
    expect(sameNarrationEntry({ updatedAt: 1, domain: 'text', line: 2 }, { line: 2, domain: 'text' })).toBe(
      true,
    );
    expect(sameNarrationEntry({ domain: 'text', line: 2 }, { domain: 'text', line: 3 })).toBe(false);
    // A value that is no record is compared by identity, so a missing entry differs from an empty
    // one.
    expect(sameNarrationEntry(undefined, {})).toBe(false);
  });

  it('pushes out the one updated longest ago', () => {
    let table = emptyNarration();
    // Times fall as the index rises, so `f499`, at 501, would be the first to go.
    for (let i = 0; i < MAX_NARRATIONS; i++)
      table = recordPosition(table, `f${i}`, { domain: 'text' }, 1000 - i);
    // Without `updatedAt` the record counts as time 0, which makes `f7` the oldest instead.
    table.positions.f7 = { domain: 'text' };
    table = recordPosition(table, 'new', { domain: 'text' }, 2000);
    expect(Object.keys(table.positions)).toHaveLength(MAX_NARRATIONS);
    expect('f7' in table.positions).toBe(false);
    // The table is full again, and the newcomer must survive its own trimming.
    expect('new' in recordPosition(table, 'next', { domain: 'text' }, 3000).positions).toBe(true);
  });
});

// A missing `positions` object means corrupted, while a newer version or an unchecked record such
// as 1 is still read.
it.each([
  ['', 'corrupted'],
  ['{}', 'corrupted'],
  ['[]', 'corrupted'],
  ['{"version":2,"positions":{}}', 'empty'],
  ['{"positions":{"a":1}}', 'ok'],
])('narration.json: %s reads as %s', (text, state) => expect(parseNarrationFile(text).state).toBe(state));

it('tells people where narration resumes', () => {
  expect(describeNarrationPosition({ domain: 'text', line: 0 })).toBe('第 1 行');
  expect(describeNarrationPosition({ domain: 'text', line: 'x' })).toBe('上次的位置');
  expect(describeNarrationPosition({ domain: 'doc', anchor: { chapter: 2, paragraph: 0 } })).toBe(
    '第 3 章第 1 段',
  );
  // This context passes every guard, so each variation below changes just the member it tests.
  const open = {
    ...{ bridge: true, hasFile: true, hasText: true, narrating: false, cleared: false },
    position: { domain: 'text', line: 4 },
  };
  expect(clearPositionRowFor(open)).toEqual({ enabled: true, text: '上次听到第 5 行，清除后从头开始听。' });
  expect(clearPositionRowFor({ ...open, narrating: true }).text).toMatch(/^正在朗读/);
  // With no position the row is disabled, and `cleared` decides only the second half of the text.
  const nowhere = { ...open, position: null };
  expect(clearPositionRowFor(nowhere)).toEqual({
    enabled: false,
    text: '这本书还没有续读位置，下次从这一页的第一句开始听。',
  });
  expect(clearPositionRowFor({ ...nowhere, cleared: true }).text).toContain('从头开始');
});
