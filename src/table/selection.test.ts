import { expect, it } from 'vitest';
import {
  advanceSelection,
  extendTo,
  moveSelection,
  selectAll,
  selectCell,
  selectionRect,
} from './selection.ts';

const DIMS = { rowCount: 25, colCount: 6 };
const move = (sel = selectCell(5, 2), key: string, more = {}) =>
  moveSelection({ sel, key, ...DIMS, ...more });

it.each<[from: readonly [number, number], key: string, more: object, to: readonly [number, number]]>([
  [[10, 0], 'PageDown', {}, [24, 0]],
  [[3, 0], 'PageUp', {}, [0, 0]],
  [[3, 0], 'ArrowLeft', {}, [3, 0]],
  [[7, 4], 'Home', { ctrl: true }, [0, 0]],
  [[7, 4], 'Home', { ctrl: true, firstRow: 2 }, [2, 0]],
  [[7, 4], 'End', {}, [7, 5]],
  [[2, 4], 'ArrowUp', { firstRow: 2 }, [2, 4]],
])('moves from %j with %s %j', ([row, col], key, more, to) => {
  const { anchor, focus } = move(selectCell(row, col), key, more)!;
  expect([focus.row, focus.col, anchor.row, anchor.col]).toEqual([...to, ...to]);
});

it('extends from where it was begun', () => {
  let sel = selectCell(5, 2);
  for (const key of ['ArrowRight', 'ArrowRight', 'ArrowLeft']) sel = move(sel, key, { shift: true })!;
  expect(sel).toEqual({ anchor: { row: 5, col: 2 }, focus: { row: 5, col: 3 } });
  expect(selectionRect(extendTo(sel, 1, 0))).toEqual({ r0: 1, r1: 5, c0: 0, c1: 2 });
  expect(move(sel, 'a')).toBe(null);
  expect(selectAll({ rowCount: 0, colCount: 0 }).focus).toEqual({ row: 0, col: 0 });
});

it('goes on in the next row or column, and stops at the ends', () => {
  const next = (row: number, col: number, kind: 'tab' | 'enter', more = {}) =>
    advanceSelection({ sel: selectCell(row, col), kind, ...DIMS, ...more }).focus;
  expect(next(3, 5, 'tab')).toEqual({ row: 4, col: 0 });
  expect(next(4, 0, 'tab', { back: true })).toEqual({ row: 3, col: 5 });
  expect(next(24, 2, 'enter', { firstRow: 1 })).toEqual({ row: 1, col: 3 });
  expect(next(1, 0, 'tab', { firstRow: 1, back: true })).toEqual({ row: 1, col: 0 });
  expect(next(24, 5, 'tab')).toEqual({ row: 24, col: 5 });
});
