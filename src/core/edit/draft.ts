/**
 * A part of a file that is being edited, and the edits of all the rest. The part may move and grow: at every moment each
 * edit stands in one place alone, in the text that a person sees or among the operations elsewhere.
 */

import { RETURN_SIGN, withReturnSigns } from '../text/line-ends.ts';
import { mergeOps, windowDiffOps } from './line-diff.ts';
import { lineHash } from './line-hash.ts';
import { type EditPlan, type LineOp, validateOps } from './operations.ts';

export interface Draft {
  /** Lines of the whole file, as it is on the disk. */
  readonly baseLineCount: number;
  /** The first line of the part. */
  readonly start: number;
  /** The part as the file has it. */
  readonly lines: readonly string[];
  /** These lines as one text, as a field shows it. */
  readonly baseline: string;
  /** What the field was given: the part with its edits. */
  readonly shown: readonly string[];
  /** The number that the first line shown has once everything is saved. */
  readonly newStart: number;
  /** Edits of lines outside the part. */
  readonly elsewhere: readonly LineOp[];
  /** The last line shown is none in the file yet: it stands behind the final line break, where typing went on. */
  readonly hasOpenEnd: boolean;
}

export function draftOf(baseLineCount: number, start: number, lines: readonly string[]): Draft {
  const shown = lines.map(withReturnSigns);
  const baseline = shown.join('\n');
  return { baseLineCount, start, lines, baseline, shown, newStart: start, elsewhere: [], hasOpenEnd: false };
}

export const endOf = ({ start, lines }: Draft): number => start + lines.length;
export const textOf = ({ shown }: Draft): string => shown.join('\n');

/** The lines of the field. No line and an empty one look the same: untouched it is what it was, and of a whole file none. */
export function linesIn(draft: Draft, text: string): readonly string[] {
  const { baseLineCount, lines, baseline, hasOpenEnd, shown } = draft;
  if (text === '' && (shown.length === 0 || (baseline !== '' && lines.length === baseLineCount))) return [];
  const inField = text.split('\n');
  return hasOpenEnd && inField.at(-1) === '' ? inField.slice(0, -1) : inField;
}

export function hasEdits(draft: Draft, text: string): boolean {
  const { elsewhere, baseline, lines, hasOpenEnd } = draft;
  if (elsewhere.length > 0) return true;
  if (text !== baseline) return !(hasOpenEnd && `${text}\n` === baseline);
  return text === '' && linesIn(draft, text).length !== lines.length;
}

export type Edits =
  { readonly ok: true; readonly plan: EditPlan } | { readonly ok: false; readonly error: string };

/** Everything that a save would write, in the numbers of the file on the disk. */
export function editsOf(draft: Draft, text: string): Edits {
  const here = windowDiffOps(draft.lines.map(withReturnSigns), linesIn(draft, text), draft.start).map((op) =>
    withWitness(op, draft),
  );
  const merged = mergeOps([draft.elsewhere, here], draft.baseLineCount);
  return merged.ok ? validateOps(merged.ops, draft.baseLineCount) : merged;
}

/** The first line of a part has none before it at hand. */
function withWitness(op: LineOp, { start, lines }: Draft): LineOp {
  const line = lines[op.base - start - Number(op.kind === 'insert')];
  return line === undefined ? op : { ...op, was: lineHash(line) };
}

/** Where a line of the field stands in the file on the disk; for one that is new, the line above it. */
export function fileLineOf(draft: Draft, text: string, line: number): number {
  const edits = hasEdits(draft, text) ? editsOf(draft, text) : null;
  if (!edits?.ok) return draft.start + line;
  let [low, high] = [draft.start, endOf(draft)];
  while (low < high) {
    const middle = (low + high + 1) >>> 1;
    if (edits.plan.newIndexOf(middle) <= draft.newStart + line) low = middle;
    else high = middle - 1;
  }
  return low;
}

/** Lines were appended to the file. The part and its edits stay where they are. */
export function grownTo(draft: Draft, lineCount: number): Draft {
  return lineCount > draft.baseLineCount ? { ...draft, baseLineCount: lineCount } : draft;
}

/** Another part of the same file, with the edits that were made in it before. */
export function movedTo(
  { baseLineCount }: Draft,
  plan: EditPlan,
  start: number,
  lines: readonly string[],
): Draft {
  const end = start + lines.length;
  // What was inserted at the end of a part is shown there, and at the start of the next one.
  const isHere = ({ kind, base }: LineOp) =>
    base >= start && (base < end || (base === end && kind === 'insert'));
  return {
    ...draftOf(baseLineCount, start, lines),
    shown: withEdits(plan, start, lines.map(withReturnSigns)),
    newStart: plan.newIndexOf(start) - plan.insertTextsAt(start).length,
    elsewhere: plan.ops.filter((op) => !isHere(op)),
  };
}

/** The same part once all edits are in the file, which has so many lines now. The field goes on with its text. */
export function savedAs(draft: Draft, plan: EditPlan, lineCount: number, text: string): Draft {
  const edited = withEdits(plan, draft.start, draft.lines);
  // In a file, an empty last line is only the end of the one before; but behind a byte-order mark there always is a line.
  const lines = lineCount > plan.newLineCount ? [''] : edited.slice(0, lineCount - draft.newStart);
  const shown = text === '' && lines.length === 0 ? [] : text.split('\n');
  const hasOpenEnd = shown.length > lines.length;
  return { ...draftOf(lineCount, draft.newStart, lines), baseline: text, shown, hasOpenEnd };
}

/** Why a new text can't be written as it looks; undefined when it can. */
export function returnsIn(draft: Draft, { ops }: EditPlan): string | undefined {
  const isMeant = !draft.lines.some((line) => line.includes('\r'));
  const op = ops.find((each) => each.kind !== 'delete' && each.text.includes(RETURN_SIGN));
  if (isMeant || !op) return undefined;
  return `第 ${op.base + 1} 行含有单独的回车符（显示为 ${RETURN_SIGN}），无法原样写回。请删去它，或不要改动这一行`;
}

function withEdits(plan: EditPlan, start: number, lines: readonly string[]): string[] {
  const edited: string[] = [];
  for (let at = 0; at <= lines.length; at++) {
    for (const text of plan.insertTextsAt(start + at)) edited.push(text);
    if (at === lines.length || plan.isDeleted(start + at)) continue;
    edited.push(plan.replacedTextOf(start + at) ?? lines[at]!);
  }
  return edited;
}
