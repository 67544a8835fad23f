/**
 * Makes the JSON of a file ready to show, in a state of its own: until it is shown, and when it is refused, nothing has
 * changed. What may be one value is read to its last row before anything is said about it; line-wise JSON is judged by
 * its first rows.
 */

import { mayFail } from '../../../core/app/faults.ts';
import type { JsonShapeDetection } from '../../../core/json/detect.ts';
import { acceptExpansion, enterWindow, foldInfoAt } from '../../../core/json/folded-view.ts';
import { canExpandWhole, fitsViewLineBudget, SNIFF_LINES } from '../../../core/json/json-limits.ts';
import type { SourceRow } from '../../../core/json/lint.ts';
import { createJsonState, type JsonViewState } from '../../../core/json/state.ts';
import type { WholeExpansion } from '../../../core/json/whole.ts';
import { isEstimateConfident } from '../../../core/json/window.ts';
import { availableModes } from '../../../core/view/modes.ts';
import { readWhole } from '../../json/reader.ts';
import type { Turn } from '../newest-only.ts';
import type { TextSurface } from '../seams.ts';
import type { TextView } from '../text-view.ts';
import { createBlockReader } from './blocks.ts';
import type { JsonLines, Place } from './json-rows.ts';
import { hasTooManyLines, type ReadBytes } from './long-text.ts';
import { findPlaces, lastUpTo } from './places.ts';
import { awaitRowCount, createBreath, readAllRows, readSomeRows, rowsAtHand } from './reading.ts';
import { REASON, Refusal } from './refusal.ts';
import { shapeOfStart } from './shape.ts';
import { createWholeLines } from './whole-lines.ts';
import { blockSizeFor, createWindowLines, loadAround } from './window-lines.ts';

export interface PreparedJson {
  readonly state: JsonViewState;
  /** For the view's own state, once that has taken over the prepared one. */
  readonly createLines: (json: JsonViewState) => JsonLines;
  readonly facts: JsonFacts;
}

export interface JsonFacts {
  /** View lines of a whole text. */
  readonly expanded?: number;
  /** Containers too deep to expand stand as one line each. */
  readonly truncated?: boolean;
  /** The number of view lines rests on few rows. */
  readonly estimated?: boolean;
}

/** `placeToShow`: asked for once all rows of the file are counted. */
export async function prepareJson(
  text: TextView,
  placeToShow: () => Place,
  turn: Turn,
  readBytes: ReadBytes,
): Promise<PreparedJson> {
  const { surface: view } = text;
  const total = await awaitRowCount(text, turn.check);
  const place = placeToShow();
  if (total <= 0) throw new Refusal(REASON.noRows);
  const { path, bytes } = view.file;
  const file = { name: path ?? '', byteSize: bytes };
  if (await isTooLong(text, total, turn, readBytes)) throw new Refusal(REASON.tooManyLines);
  const sample = rowsAtHand(view, total) ?? (await readSomeRows(view, 0, SNIFF_LINES, turn.check));
  if (sample.length === 0) throw new Refusal(REASON.unreadable(total));
  const texts = sample.map((row) => row.text);
  const detect = shapeOfStart(texts, { ...file, exact: sample.length === total });
  checkShape(detect);
  if (detect.shape !== 'whole') return prepareWindow(view, detect, total, place, turn);

  if (!canExpandWhole(bytes)) throw new Refusal(REASON.tooLargeToExpand(bytes));
  const rows = await readAllRows(view, total, turn.check, sample);
  const whole = await readWhole(rows, { ...file, signal: turn.signal });
  turn.check();
  checkShape(whole.detect);
  return whole.expansion
    ? prepareWhole(view, whole.detect, rows, whole.expansion, turn)
    : prepareWindow(view, whole.detect, total, place, turn);
}

async function isTooLong(
  { surface: { file }, rows }: TextView,
  total: number,
  { check }: Turn,
  readBytes: ReadBytes,
): Promise<boolean> {
  // A line has two characters at least.
  if (!file.path || !rows || !canExpandWhole(file.bytes) || fitsViewLineBudget(file.bytes / 2)) return false;
  const source = { name: file.path, encoding: rows.reading.encoding, isOneRow: total === 1 };
  const answer = readBytes(file.path, (bytes) => hasTooManyLines(bytes, source, check));
  // Bytes that can't be read are no reason to refuse the text.
  const isTooLong = (await answer.catch(mayFail)) ?? false;
  check();
  return isTooLong;
}

function checkShape(detect: JsonShapeDetection): void {
  if (availableModes(detect).some(({ id, available }) => id === 'json' && available)) return;
  throw new Refusal(detect.strictError ? REASON.broken(detect.strictError) : REASON.noJson);
}

async function prepareWhole(
  view: TextSurface,
  detect: JsonShapeDetection,
  rows: readonly SourceRow[],
  { projection, roundtripFailed }: WholeExpansion,
  turn: Turn,
): Promise<PreparedJson> {
  // What can't be expanded would stand there as it is, under the name of formatted JSON.
  const refused = roundtripFailed ?? projection.errors[0]?.message;
  if (refused !== undefined) throw new Refusal(refused);
  const { fileLines, offsets } = await findPlaces(rows, projection.lines, createBreath());
  turn.check();
  const notes = projection.notes.map((note) => ({
    ...note,
    line: fileLines[lastUpTo(offsets, note.pos ?? 0)]!,
  }));
  const state = createJsonState();
  state.detect = detect;
  acceptExpansion(state, { projection: { ...projection, originalLineNumbers: fileLines, notes } });
  // The first question about folds computes them all: asked here, so that the first paint doesn't wait for it.
  foldInfoAt(state, 0);
  return {
    state,
    createLines: (json) => createWholeLines(view, json, { expanded: offsets, file: offsetsOf(rows) }),
    facts: { expanded: projection.lines.length, truncated: projection.truncated },
  };
}

/** Where each row begins in the text that they make together. */
function offsetsOf(rows: readonly SourceRow[]): number[] {
  let offset = 0;
  return rows.map(({ text }) => {
    const start = offset;
    offset += text.length + 1;
    return start;
  });
}

async function prepareWindow(
  view: TextSurface,
  detect: JsonShapeDetection,
  rowCount: number,
  place: Place,
  turn: Turn,
): Promise<PreparedJson> {
  const state = createJsonState();
  state.detect = detect;
  const window = enterWindow(state, {
    shape: detect.shape,
    rowCount,
    blockSize: blockSizeFor(view.file.bytes, rowCount),
  });
  const readBlock = createBlockReader(view, state, turn.check);
  await loadAround(state, place, Math.max(1, view.list.linesPerPage), readBlock);
  return {
    state,
    createLines: (json) => createWindowLines(view, json),
    facts: { estimated: !isEstimateConfident(window) },
  };
}
