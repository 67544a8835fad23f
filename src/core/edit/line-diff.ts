/**
 * From a text as it was loaded and as it is now to the operations between them. It is written into a file, so it changes as
 * little as it can: a changed line keeps its place and its ending, and lines that nobody touched are never written again.
 */

import { commonLines } from '../diff/common-lines.ts';
import { Numbering, type Pairs, type Range } from '../diff/matching.ts';
import { type LineOp, validateOps } from './operations.ts';

/** Changed lines of a stretch between two anchors; beyond, its lines are compared place by place. */
const MAX_EDIT_DISTANCE = 512;

export function diffLines(
  baseLines: readonly string[],
  newLines: readonly string[],
  { maxDistance = MAX_EDIT_DISTANCE }: { readonly maxDistance?: number } = {},
): readonly LineOp[] {
  const numbering = new Numbering();
  const [a, b] = [numbering.of(baseLines), numbering.of(newLines)];
  const common = commonLines(a, b, numbering.count, {
    maxDistance,
    giveUp: (range) => equalPlaces(a, b, range),
  });
  const ops: LineOp[] = [];
  let [atA, atB] = [0, 0];
  function changeUpTo(toA: number, toB: number): void {
    while (atA < toA && atB < toB) ops.push({ kind: 'replace', base: atA++, text: newLines[atB++]! });
    while (atA < toA) ops.push({ kind: 'delete', base: atA++ });
    while (atB < toB) ops.push({ kind: 'insert', base: toA, text: newLines[atB++]! });
  }
  for (let pair = 0; pair < common.a.length; pair++) {
    changeUpTo(common.a[pair]!, common.b[pair]!);
    atA++;
    atB++;
  }
  changeUpTo(a.length, b.length);
  return ops;
}

function equalPlaces(a: Int32Array, b: Int32Array, { aLo, aHi, bLo, bHi }: Range): Pairs {
  const places = Int32Array.from({ length: Math.min(aHi - aLo, bHi - bLo) }, (_, at) => at);
  const equal = places.filter((at) => a[aLo + at] === b[bLo + at]);
  return { a: equal.map((at) => aLo + at), b: equal.map((at) => bLo + at) };
}

/** `from`: the line of the file with which the lines begin. */
export function windowDiffOps(
  baseLines: readonly string[],
  newLines: readonly string[],
  from: number,
): readonly LineOp[] {
  return diffLines(baseLines, newLines).map((op) => ({ ...op, base: op.base + from }));
}

export type MergedOps =
  | { readonly ok: true; readonly ops: readonly LineOp[] }
  | { readonly ok: false; readonly error: string; readonly ops: readonly LineOp[] };

/** Lists that were made one after another, as one. Lines inserted at one place stay in the order in which they were. */
export function mergeOps(lists: readonly (readonly LineOp[])[], baseLineCount: number): MergedOps {
  const ops = lists.flat().sort((a, b) => a.base - b.base);
  const checked = validateOps(ops, baseLineCount);
  return checked.ok ? { ok: true, ops } : { ...checked, ops };
}
