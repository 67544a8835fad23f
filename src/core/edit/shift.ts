/**
 * Reading data that hangs on lines moves with them when a text is saved: places, fog, narration. What hasn't moved comes back
 * as the very same object, so that a save never rewrites it for nothing.
 */

import type { FogBlob } from '../fog/blob.ts';
import type { NarrationRecord } from '../project/narration.ts';
import type { ReadingPosition } from '../project/positions.ts';
import type { EditPlan } from './operations.ts';

/** Null for the line of a fog row that was deleted: its progress is gone with it. */
export function shiftLine(
  line: number,
  plan: EditPlan,
  { deletedClamp = true }: { readonly deletedClamp?: boolean } = {},
): number | null {
  if (plan.empty) return line;
  if (line >= plan.baseLineCount) return plan.clampNewLine(plan.newLineCount - 1);
  if (line < plan.changed.from) return line;
  if (!deletedClamp && plan.isDeleted(line)) return null;
  const moved = plan.newIndexOf(line);
  return moved >= plan.newLineCount && plan.newLineCount < plan.baseLineCount
    ? plan.clampNewLine(moved)
    : moved;
}

export function shiftTextPosition(position: ReadingPosition, plan: EditPlan): ReadingPosition {
  if (position.kind !== 'text') return position;
  const line = shiftLine(position.line, plan) ?? position.line;
  return line === position.line ? position : { ...position, line };
}

/** In a line that is another one now, nobody knows where the sentence stands: it is read from its beginning. */
export function shiftNarrationEntry(entry: NarrationRecord, plan: EditPlan): NarrationRecord {
  if (entry.domain !== 'text' || entry.line === undefined) return entry;
  const { col, ...rest } = entry;
  const line = shiftLine(entry.line, plan) ?? entry.line;
  const isOther = plan.isDeleted(entry.line) || plan.replacedTextOf(entry.line) !== undefined;
  if (col !== undefined && isOther) return { ...rest, line };
  return line === entry.line ? entry : { ...entry, line };
}

/** Rows as they are stored: a key and pairs of offsets. Veiled rows have negative keys. What isn't such a row stays. */
export function shiftFogRows(rows: FogBlob, plan: EditPlan): FogBlob {
  if (!Array.isArray(rows)) return rows;
  const shifted = rows.flatMap((row) => {
    const moved = shiftRow(row, plan);
    return moved ? [moved] : [];
  });
  const isSame = shifted.length === rows.length && shifted.every((row, at) => row === rows[at]);
  return isSame ? rows : shifted;
}

function shiftRow(row: readonly number[], plan: EditPlan): readonly number[] | null {
  if (!Array.isArray(row) || row.length < 3 || !Number.isInteger(row[0])) return row;
  const [key = 0, ...offsets] = row;
  const isVeiled = key < 0;
  const old = isVeiled ? -key - 1 : key;
  const line = shiftLine(old, plan, { deletedClamp: false });
  if (line === null) return null;
  const text = plan.replacedTextOf(old);
  const kept = text === undefined ? offsets : clipped(offsets, text.length);
  if (kept.length === 0) return null;
  const moved = [isVeiled ? -line - 1 : line, ...kept];
  return moved.length === row.length && moved.every((number, at) => number === row[at]) ? row : moved;
}

function clipped(offsets: readonly number[], length: number): number[] {
  const kept: number[] = [];
  for (let at = 0; at + 1 < offsets.length; at += 2) {
    const [start, end] = [Math.min(offsets[at]!, length), Math.min(offsets[at + 1]!, length)];
    if (end > start) kept.push(start, end);
  }
  return kept;
}
