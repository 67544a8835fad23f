/**
 * The unsaved changes of a table's cells. Each line that was touched keeps its text of the file and the new values by column;
 * what shows and what is saved follows from these, so that no undo, sort or save in between can lose or misplace one.
 */

import { pieceOf, splitPieces, splitRow } from './cells.ts';

export interface CellChange {
  /** The line of the file, from 0. */
  readonly row: number;
  readonly col: number;
  readonly before: string;
  readonly after: string;
}

/** Changes that were made, and are undone, at once. */
export type EditStep = readonly CellChange[];

/** Lines by their number in the file, each put together when it is asked for. It follows the edits: who sends them takes a copy. */
export interface ChangedLines extends Iterable<[row: number, text: string]> {
  readonly size: number;
  get(row: number): string | undefined;
}

export interface TableEdits {
  /** `textOf`: the text of a line in the file; asked once for each line. */
  apply(step: EditStep, textOf: (row: number) => string): void;
  /** The step that was taken back, or made again; null when there is none. */
  undo(): EditStep | null;
  redo(): EditStep | null;
  readonly canUndo: boolean;
  /** Whole lines that differ from the file. */
  readonly pending: ChangedLines;
  /** What a touched line says in the file. */
  textInFile(row: number): string;
  /** Cells that differ from the file: by line, whether a column is one. */
  readonly dirty: ReadonlyMap<number, { has(col: number): boolean }>;
  readonly dirtyCount: number;
  /** These lines stand in the file now. What was changed since they were sent stays. */
  saved(lines: ReadonlyMap<number, string>): void;
  /**
   * Some of the touched lines may say something else in the file now: all, or those from one on and before another. Those
   * without an unsaved value are forgotten, with their steps, so that the new text shows.
   */
  outdate(from?: number, before?: number): void;
  /** Once nothing differs any more, what is left fits no line: to be discarded. */
  readonly isOutdated: boolean;
  discard(): void;
}

export const UNDO_LIMIT = 200;

interface EditedLine {
  readonly text: string;
  /** What the line said before the first save: an undo brings its cells back with their quotes. */
  readonly first: string;
  /** The cells of the text, once they were needed. */
  cells?: readonly string[];
  /** By column, the values that differ from the text's. */
  readonly values: Map<number, string>;
}

export function createEdits(delim: string): TableEdits {
  const lines = new Map<number, EditedLine>();
  /** The values of those lines that differ from the file. */
  const dirty = new Map<number, EditedLine['values']>();
  let dirtyCount = 0;
  let isOutdated = false;
  let done: readonly EditStep[] = [];
  let undone: readonly EditStep[] = [];

  const pending: ChangedLines = {
    get size() {
      return dirty.size;
    },
    get: (row) => (dirty.has(row) ? lineOf(lines.get(row)!, delim) : undefined),
    *[Symbol.iterator]() {
      for (const row of dirty.keys()) yield [row, lineOf(lines.get(row)!, delim)];
    },
  };

  const cellsOf = (line: EditedLine) => {
    line.cells ??= splitRow(line.text, delim);
    return line.cells;
  };

  /** The cell says `now` so far. */
  function put(row: number, col: number, now: string, value: string): void {
    const line = lines.get(row)!;
    const { values } = line;
    const { size } = values;
    const inFile = values.has(col) ? cellsOf(line)[col] : now;
    if (value === inFile) values.delete(col);
    else values.set(col, value);
    dirtyCount += values.size - size;
    if (values.size > 0) dirty.set(row, values);
    else dirty.delete(row);
  }

  return {
    apply(step, textOf) {
      for (const { row, col, before, after } of step) {
        if (!lines.has(row)) lines.set(row, newLine(textOf(row)));
        put(row, col, before, after);
      }
      done = [...done, step].slice(-UNDO_LIMIT);
      undone = [];
    },
    undo() {
      const step = done.at(-1);
      if (!step) return null;
      done = done.slice(0, -1);
      undone = [...undone, step];
      for (const { row, col, before, after } of step) put(row, col, after, before);
      return step;
    },
    redo() {
      const step = undone.at(-1);
      if (!step) return null;
      undone = undone.slice(0, -1);
      done = [...done, step];
      for (const { row, col, before, after } of step) put(row, col, before, after);
      return step;
    },
    get canUndo() {
      return done.length > 0;
    },
    pending,
    textInFile: (row) => lines.get(row)!.text,
    dirty,
    get dirtyCount() {
      return dirtyCount;
    },
    saved(written) {
      for (const [row, text] of written) {
        const line = lines.get(row);
        // Taken back and forgotten since it was sent.
        if (!line) continue;
        const now = splitRow(lineOf(line, delim), delim);
        const cells = splitRow(text, delim);
        dirtyCount -= line.values.size;
        dirty.delete(row);
        lines.set(row, { ...newLine(text), cells, first: line.first });
        for (const [col, value] of now.entries()) put(row, col, cells[col]!, value);
      }
    },
    outdate(from = 0, before = Infinity) {
      for (const row of lines.keys()) {
        if (row < from || row >= before) continue;
        if (dirty.has(row)) isOutdated = true;
        else lines.delete(row);
      }
      const stillFitting = (steps: readonly EditStep[]) =>
        steps.map((step) => step.filter(({ row }) => lines.has(row))).filter(({ length }) => length > 0);
      done = stillFitting(done);
      undone = stillFitting(undone);
    },
    get isOutdated() {
      return isOutdated;
    },
    discard() {
      isOutdated = false;
      lines.clear();
      dirty.clear();
      dirtyCount = 0;
      done = undone = [];
    },
  };
}

const newLine = (text: string): EditedLine => ({ text, first: text, values: new Map() });

function lineOf({ text, first, values }: EditedLine, delim: string): string {
  const pieces = splitPieces(text, delim);
  const before = first === text ? pieces : splitPieces(first, delim);
  for (const [col, value] of values) pieces[col] = pieceOf(value, before[col]!, delim);
  return pieces.join(delim);
}
