/**
 * Checks the JSON of the open file and changes nothing in it. Line-wise JSON is read in a stream until enough faults are
 * found; any other file is one text, which is read as a whole.
 */

import { lintLinesBatch } from '../../../core/json/folded-view.ts';
import { canExpandWhole, MAX_LINT_ENTRIES } from '../../../core/json/json-limits.ts';
import type { JsonIssue, JsonLintResult, SourceRow } from '../../../core/json/lint.ts';
import { lintWholeText } from '../../json/reader.ts';
import type { Turn } from '../newest-only.ts';
import type { TextSurface } from '../seams.ts';
import type { TextView } from '../text-view.ts';
import { exactRowCount, inPieces, readAllRows, readSomeRows } from './reading.ts';
import { REASON, Refusal } from './refusal.ts';

export type ShapedLint = JsonLintResult & { readonly shape: string };

export async function lintFile(
  view: TextView,
  shape: string,
  strict: boolean,
  turn: Turn,
): Promise<ShapedLint> {
  const { surface, bytes } = view;
  if (shape !== 'lines' && !canExpandWhole(bytes)) throw new Refusal(REASON.tooLargeToLint(bytes));
  const total = await exactRowCount(view, turn.check);
  if (shape !== 'lines') {
    const rows = await readAllRows(surface, total, turn.check);
    const result = await lintWholeText(rows, { strict, signal: turn.signal });
    turn.check();
    if (!isSecondValue(result, rows)) return { ...result, shape };
  }
  return { ...(await lintLines(surface, total, strict, turn)), shape: 'lines' };
}

/** The first row is a value of its own and the next one begins another: each row of such a file is right by itself. */
function isSecondValue({ errors: [error] }: JsonLintResult, rows: readonly SourceRow[]): boolean {
  const [, second] = rows.filter((row) => row.text.trim() !== '');
  return error?.code === 'trailing-content' && error.line === second?.line;
}

async function lintLines(
  view: TextSurface,
  total: number,
  strict: boolean,
  { check }: Turn,
): Promise<JsonLintResult> {
  const errors: JsonIssue[] = [];
  const notes: JsonIssue[] = [];
  let checked = 0;
  let read = 0;
  while (read < total && errors.length < MAX_LINT_ENTRIES && notes.length < MAX_LINT_ENTRIES) {
    const rows = await readSomeRows(view, read, total - read, check);
    if (rows.length === 0) break;
    for (const batch of await inPieces(rows, check, (piece) => lintLinesBatch(piece, { strict }))) {
      errors.push(...batch.errors.slice(0, MAX_LINT_ENTRIES - errors.length));
      notes.push(...batch.notes.slice(0, MAX_LINT_ENTRIES - notes.length));
      checked += batch.checked ?? 0;
    }
    read += rows.length;
  }
  return { ok: errors.length === 0, errors, notes, checked, truncated: read < total };
}
