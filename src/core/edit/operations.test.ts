/*
 * Follows line edits from the refusal of bad ops to the reading data that moves with the lines.
 * The ops come either from small helpers or from `diffLines`, `windowDiffOps` and `mergeOps`, and
 * become a plan through `validateOps`. `applied` rebuilds the new text from a plan, which lets
 * random differences be judged by their effect instead of their form. The last tests hand such
 * plans to the shift functions and also check which objects come back unchanged.
 */
import { describe, expect, it } from 'vitest';
import { diffLines, mergeOps, windowDiffOps } from './line-diff.ts';
import { type EditPlan, type LineOp, validateOps } from './operations.ts';
import { shiftFogRows, shiftLine, shiftNarrationEntry, shiftTextPosition } from './shift.ts';

const insert = (base: number, text = ''): LineOp => ({ kind: 'insert', base, text });
const replace = (base: number, text = ''): LineOp => ({ kind: 'replace', base, text });
const remove = (base: number): LineOp => ({ kind: 'delete', base });

/**
 * Goes through the public check, so a case with unsorted or out-of-range ops throws instead of
 * testing a plan that could not exist.
 */
function planOf(ops: readonly LineOp[], baseLineCount: number): EditPlan {
  const checked = validateOps(ops, baseLineCount);
  if (!checked.ok) throw new Error(checked.error);
  return checked.plan;
}

/** The new text, the plain way. */
function applied(lines: readonly string[], plan: EditPlan): string[] {
  const next: string[] = [];
  // Runs one step past the last line, since an insert may have the number of lines as its base:
  // 'ab' to 'abc' inserts at 2.
  for (let line = 0; line <= lines.length; line++) {
    next.push(...plan.insertTextsAt(line));
    // `??` keeps a replacement by an empty string, which is a changed line and not a missing one.
    if (line < lines.length && !plan.isDeleted(line)) next.push(plan.replacedTextOf(line) ?? lines[line]!);
  }
  return next;
}

describe('a plan', () => {
  it.each<[unknown, string]>([
    [null, 'ops 必须是数组'],
    [[null], 'op 形状非法'],
    [[{ kind: 'move', base: 0 }], '未知 op：move'],
    [[remove(-1)], 'base 必须是非负整数'],
    [[remove(4), remove(3)], 'ops 必须按 base 非递减'],
    [[replace(10)], 'replace 的 base 越界：10'],
    [[insert(11)], 'insert 的 base 越界：11'],
    [[replace(2), remove(2)], '同一基准行被改两次：2'],
    [[{ kind: 'replace', base: 1 }], 'replace 缺少 text'],
  ])('refuses %j', (ops, error) => {
    // With 10 lines, 10 is already too far for a replace but still allowed for an insert, which is
    // refused from 11 on.
    expect(validateOps(ops, 10)).toEqual({ ok: false, error });
  });

  it('knows where each line is now', () => {
    const plan = planOf([insert(3), insert(3)], 10);
    expect([2, 3, 10].map(plan.newIndexOf)).toEqual([2, 5, 12]);
    const mixed = planOf([insert(5), insert(5), remove(5)], 10);
    // A deleted line answers with the place where it stood, after the two lines inserted before
    // it: 5 + 2 = 7.
    expect([mixed.newIndexOf(5), mixed.changed]).toEqual([7, { from: 5, to: 6, delta: 1 }]);
    const shorter = planOf([remove(8), remove(9)], 10);
    expect([shorter.newIndexOf(9), shorter.clampNewLine(8)]).toEqual([8, 7]);
  });
});

describe('the difference of two texts', () => {
  it.each([
    ['abc', 'axc', [replace(1, 'x')]],
    ['ab', 'abc', [insert(2, 'c')]],
    ['abc', 'ac', [remove(1)]],
    ['abc', 'axyc', [replace(1, 'x'), insert(2, 'y')]],
    ['', 'a', [insert(0, 'a')]],
  ])('%s to %s', (base, text, ops) => {
    expect(diffLines([...base], [...text])).toEqual(ops);
  });

  it('leads from one to the other, whatever was done', () => {
    let state = 5;
    const random = (below: number) => {
      // A fixed seed makes each failure repeatable; `>>> 0` keeps the state an unsigned 32-bit
      // number, so the quotient below stays under 1.
      state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
      return Math.floor((state / 2 ** 32) * below);
    };
    for (let run = 0; run < 300; run++) {
      // Only six different lines occur, so repeated ones give the diff many possible matches.
      const base = Array.from({ length: random(30) }, () => `${random(6)}`);
      const text = base.flatMap(
        (line) => [[], [line, `${random(6)}`], [`${random(6)}`], [line], [line]][random(5)]!,
      );
      // Every third run gets a `maxDistance` of 2; whatever ops that yields, they must still lead
      // to the exact text.
      const ops = diffLines(base, text, { maxDistance: run % 3 ? 512 : 2 });
      expect(applied(base, planOf(ops, base.length))).toEqual(text);
    }
  });

  it('leaves alone what lies between a large paste and another change', () => {
    const base = Array.from({ length: 10_000 }, (_, line) => `line ${line}`);
    const text = [...base];
    // Changed before the splice, while index 5000 still means the same line in both texts; the
    // expected op names that base, not 5600.
    text[5000] = 'changed';
    text.splice(100, 0, ...Array.from({ length: 600 }, (_, line) => `new ${line}`));
    const ops = diffLines(base, text);
    expect([ops.length, ops.at(-1)]).toEqual([601, replace(5000, 'changed')]);
  });

  it('counts from the file, and joins what was done one after another', () => {
    expect(windowDiffOps(['a', 'b', 'c'], ['a', 'b', 'x'], 1000)).toEqual([replace(1002, 'x')]);
    const folded = [insert(10, 'p')];
    const now = [insert(10, 'q'), replace(10, 'r')];
    // Inserts at one base keep the order of the lists, so 'p' stays ahead of 'q'; a replace may
    // share their base.
    expect(mergeOps([folded, now], 20)).toEqual({ ok: true, ops: [...folded, ...now] });
    expect(mergeOps([[replace(10)], [remove(10)]], 20)).toMatchObject({ error: '同一基准行被改两次：10' });
  });
});

it('moves reading data with its lines, and leaves alone what has not moved', () => {
  const place = { kind: 'text', line: 3 } as const;
  expect(shiftTextPosition(place, planOf([insert(1), insert(1)], 10))).toEqual({ kind: 'text', line: 5 });
  expect(shiftTextPosition(place, planOf([insert(4)], 10))).toBe(place);
  const last = planOf(
    Array.from({ length: 10 }, (_, n) => remove(90 + n)),
    100,
  );
  expect([shiftLine(95, last), shiftLine(120, last)]).toEqual([89, 89]);

  const rows = [
    [2, 0, 5],
    [12, 0, 5, 10, 40],
    [13, 0, 9],
    [-15, 1, 2],
  ];
  // Row 12 moves to 14 and its second range is cut at the new length of 20; row 13 goes with its
  // line. Head -15 is the cover of key 14, which moves by +2 - 1 to 15 and is stored as -16.
  const plan = planOf([insert(5), insert(5), replace(12, 'x'.repeat(20)), remove(13)], 100);
  expect(shiftFogRows(rows, plan)).toEqual([
    [2, 0, 5],
    [14, 0, 5, 10, 20],
    [-16, 1, 2],
  ]);
  expect(shiftFogRows(rows, planOf([insert(50)], 100))).toBe(rows);
});

it.each<[string, LineOp, object]>([
  ['moves with its line', insert(1), { line: 4, col: 7 }],
  ['is the beginning of a line that has changed', replace(3, 'x'), { line: 3 }],
  ['is the beginning of what follows a deleted line', remove(3), { line: 3 }],
])('the place of a sentence %s', (_what, op, place) => {
  // The column survives only where the line kept its text; after a replace or delete it must be
  // gone, not merely zero.
  const entry = { updatedAt: 1, domain: 'text', line: 3, col: 7 } as const;
  expect(shiftNarrationEntry(entry, planOf([op], 10))).toEqual({ updatedAt: 1, domain: 'text', ...place });
});
