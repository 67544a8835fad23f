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

export interface TableEdits {
  /** `textOf`: the text of a line in the file; asked once for each line. */
  apply(step: EditStep, textOf: (row: number) => string): void;
  /** The step that was taken back, or made again; null when there is none. */
  undo(): EditStep | null;
  redo(): EditStep | null;
  readonly canUndo: boolean;
  /** Whole lines that differ from the file. */
  readonly pending: ReadonlyMap<number, string>;
  /** Cells that differ from the file: by line, whether a column is one. */
  readonly dirty: ReadonlyMap<number, { has(col: number): boolean }>;
  readonly dirtyCount: number;
  /** These lines stand in the file now. What was changed since they were sent stays. */
  saved(lines: ReadonlyMap<number, string>): void;
  discard(): void;
}

export const UNDO_LIMIT = 200;

interface EditedLine {
  readonly text: string;
  /** The cells of the text. */
  readonly cells: readonly string[];
  /** By column, the values that differ from the text's. */
  readonly values: Map<number, string>;
}

export function createEdits(delim: string): TableEdits {
  const lines = new Map<number, EditedLine>();
  let done: readonly EditStep[] = [];
  let undone: readonly EditStep[] = [];

  function startFrom(row: number, text: string): void {
    lines.set(row, { text, cells: splitRow(text, delim), values: new Map() });
  }

  function put(row: number, col: number, value: string): void {
    const { cells, values } = lines.get(row)!;
    if (cells[col] === value) values.delete(col);
    else values.set(col, value);
  }

  const isChanged = ([, { values }]: [number, EditedLine]) => values.size > 0;

  return {
    apply(step, textOf) {
      for (const { row, col, after } of step) {
        if (!lines.has(row)) startFrom(row, textOf(row));
        put(row, col, after);
      }
      done = [...done, step].slice(-UNDO_LIMIT);
      undone = [];
    },
    undo() {
      const step = done.at(-1);
      if (!step) return null;
      done = done.slice(0, -1);
      undone = [...undone, step];
      for (const { row, col, before } of step) put(row, col, before);
      return step;
    },
    redo() {
      const step = undone.at(-1);
      if (!step) return null;
      undone = undone.slice(0, -1);
      done = [...done, step];
      for (const { row, col, after } of step) put(row, col, after);
      return step;
    },
    get canUndo() {
      return done.length > 0;
    },
    get pending() {
      return new Map([...lines].filter(isChanged).map(([row, line]) => [row, lineOf(line, delim)]));
    },
    get dirty() {
      return new Map([...lines].filter(isChanged).map(([row, { values }]) => [row, values]));
    },
    get dirtyCount() {
      let count = 0;
      for (const { values } of lines.values()) count += values.size;
      return count;
    },
    saved(written) {
      for (const [row, text] of written) {
        const now = splitRow(lineOf(lines.get(row)!, delim), delim);
        startFrom(row, text);
        for (const [col, value] of now.entries()) put(row, col, value);
      }
    },
    discard() {
      lines.clear();
      done = undone = [];
    },
  };
}

function lineOf({ text, values }: EditedLine, delim: string): string {
  const pieces = splitPieces(text, delim);
  for (const [col, value] of values) pieces[col] = pieceOf(value, pieces[col]!, delim);
  return pieces.join(delim);
}
