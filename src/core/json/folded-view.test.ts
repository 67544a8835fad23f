/*
 * Follows the JSON view state through whole expansions, folding, the block window and checks. The
 * `view` functions take the state as an argument, and the tests read the effect back from it,
 * mostly through the same lookups by line. One `state` variable is shared and replaced before each
 * test, so the order of calls matters within a test but not between tests. The last test reads
 * entire texts without that state.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { detectJsonShape } from './detect.ts';
import * as view from './folded-view.ts';
import { createJsonState, errorAt, type JsonViewState, notesAt, storeLint } from './state.ts';
import { expandRows, readWholeText } from './whole.ts';

/**
 * File lines count from 0 here, as do the lines given to `errorAt` and `notesAt`, whereas the
 * messages for people count from 1.
 */
const rows = (...texts: string[]) => texts.map((text, line) => ({ line, text }));
const expandWhole = (...texts: string[]) => view.acceptExpansion(state, expandRows(rows(...texts)));
let state: JsonViewState;

beforeEach(() => {
  state = createJsonState();
});

// With no expansion a view line is the file line itself, so 7 stays 7, and a null mask means that
// nothing is hidden.
it('answers for itself while there is nothing', () => {
  expect(view.foldInfoAt(state, 0)).toEqual({ foldable: false, collapsed: false, hidden: 0 });
  expect([view.visibleMask(state), view.windowPlanOf(state, 0, 1)]).toEqual([null, null]);
  expect([view.toViewLine(state, 7), view.windowRowToViewLine(state, 7), view.windowTotal(state)]).toEqual([
    7, 7, 0,
  ]);
  expect([errorAt(state, 0), notesAt(state, 0)]).toEqual([null, []]);
});

describe('a whole expansion', () => {
  it('forgets the issues of the one before', () => {
    expect(expandWhole('{"a":1,', '}')).toMatchObject({
      ok: false,
      viewLines: 2,
      error: { line: 1, code: 'trailing-comma' },
    });
    expect(errorAt(state, 1)).not.toBeNull();
    expect(expandWhole('{"a":1,"a":2}')).toEqual({ ok: true, viewLines: 4, error: null });
    expect([state.errors.size, notesAt(state, 0).length]).toEqual([0, 1]);
  });

  // The state must stay without an expansion, and the 2 view lines are again the rows handed in,
  // the empty one included.
  it('is refused when the formatted lines do not read back to the same value', () => {
    const deep = `${'['.repeat(33)}1${']'.repeat(33)}`;
    expect(expandWhole(deep, '')).toMatchObject({ ok: false, viewLines: 2 });
    expect(state.expanded).toBeNull();
  });

  it('folds', () => {
    expandWhole('{"a":{"b":1},"n":1,"c":{"d":{"e":2}}}');
    const shown = () => view.visibleMask(state)?.flatMap((visible, line) => (visible ? [line] : []));
    expect(view.collapseToTopLevel(state)).toBe(true);
    expect(view.collapseToTopLevel(state)).toBe(false);
    expect(shown()).toEqual([0, 1, 3, 4, 5, 9, 10]);
    expect(view.foldInfoAt(state, 5)).toEqual({ foldable: true, collapsed: true, hidden: 3 });
    expect(view.expandAllFolds(state)).toBe(true);
    expect([view.toggleFold(state, 10), view.toggleFold(state, 0), shown()]).toEqual([false, true, [0, 10]]);
    expect([view.toggleFold(state, 0), view.visibleMask(state)]).toEqual([true, null]);
  });
});

describe('the block window', () => {
  it('replaces an expansion and keeps the detection', () => {
    state.detect = detectJsonShape(['{"a":1}'], { exact: true });
    expandWhole('{"a":[1]}');
    view.toggleFold(state, 0);
    // The window is entered with the shape "lines" on purpose: the detection must still say
    // "whole" afterwards.
    view.enterWindow(state, { shape: 'lines', rowCount: 2 });
    expect(state).toMatchObject({ expanded: null, foldRanges: null, detect: { shape: 'whole' } });
    expect(state.collapsed.size).toBe(0);
  });

  it('reports the issues of a block once', () => {
    view.enterWindow(state, { shape: 'lines', rowCount: 2 });
    const projection = view.projectBlock(state, rows('{"a":1,}', '{"a":}'));
    // Projecting a block leaves the state alone; its issues arrive only when it is recorded. The
    // second recording, after a trim, must not double the note on the trailing comma.
    expect(state.errors.size).toBe(0);
    view.windowRecord(state, 0, projection);
    view.windowTrim(state, { max: 0 });
    view.windowRecord(state, 0, projection);
    expect([notesAt(state, 0).length, errorAt(state, 1)?.code]).toEqual([1, 'unexpected-char']);
  });
});

it('replaces all other issues by those of a check', () => {
  expandWhole('{"a":1,"a":1}');
  const found = view.lintWhole(rows('{"a":1}', '{"a":1}'));
  expect(storeLint(state, found, 'none')).toMatchObject({ ok: false, checked: 1, shape: 'none' });
  expect([notesAt(state, 0), errorAt(state, 1)?.code]).toEqual([[], 'trailing-content']);
});

it('checks line-wise JSON row by row, strictly or not', () => {
  const lines = rows('{"a":1,}', '{"a":1}');
  expect(view.lintLinesBatch(lines)).toMatchObject({ ok: false, checked: 2 });
  expect(view.lintLinesBatch(lines, { strict: false })).toMatchObject({ ok: true });
});

it('finds the first view line of a file line, or of the next one there is', () => {
  const projection = { ...view.projectBlock(state, []), originalLineNumbers: [0, 0, 0, 1, 1, 2] };
  state.expanded = projection;
  expect([0, 1, 9].map((line) => view.toViewLine(state, line))).toEqual([0, 3, 5]);
});

it('reads an entire text: valid JSON is expanded, other text is only described', () => {
  const read = (...texts: string[]) => {
    const { detect, expansion } = readWholeText(rows(...texts), {});
    return [detect.shape, detect.strictError?.code ?? null, expansion?.projection.lines.length ?? null];
  };
  const rowsOfLog = Array.from(
    { length: 300 },
    (_, i) => `{"id":${i},"text":"a row of its own"}${i < 299 ? ',' : ''}`,
  );
  // Each of the 300 objects takes four lines, and the outer brackets add two: 1202.
  expect(read('[', ...rowsOfLog, ']')).toEqual(['whole', null, 1202]);
  expect(read('{"a":1,}')).toEqual(['whole', 'trailing-comma', null]);
  expect(read('{"a":1}', '{"a":2}')).toEqual(['lines', null, null]);
  expect(read('{', '"a":', '}')).toEqual(['invalid', 'unexpected-char', null]);
});
