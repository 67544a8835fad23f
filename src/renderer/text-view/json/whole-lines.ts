/**
 * The rows of a file that is one JSON text: its whole expansion, less what is folded. Everything is in memory, so every
 * answer comes at once. Folds are kept by expanded lines, which folding never renumbers.
 */

import {
  collapseToTopLevel,
  expandAllFolds,
  foldInfoAt,
  type JsonViewState,
  toggleFold,
  toViewLine,
  visibleMask,
} from '../../../core/json/folded-view.ts';
import { syncGutterWidth } from '../gutter-width.ts';
import type { ExpandedLine, ScreenRow } from '../numberings.ts';
import type { TextSurface } from '../seams.ts';
import { type JsonLines, jsonRows } from './json-rows.ts';
import { lastUpTo } from './places.ts';
import { drawJsonRow } from './row.ts';

/** Where in the source each expanded line begins, and each line of the file. */
export interface SourceOffsets {
  readonly expanded: readonly number[];
  readonly file: readonly number[];
}

export function createWholeLines(view: TextSurface, json: JsonViewState, offsets: SourceOffsets): JsonLines {
  const { lines, originalLineNumbers, depths } = json.expanded!;
  /** The expanded lines that show, in order; null while all do. */
  let shown = linesInSight(json);
  let marks = notedLines(json, offsets.expanded);

  const expandedAt = (row: ScreenRow): ExpandedLine =>
    shown ? (shown[row] ?? lines.length) : (row as number);
  /** The row that shows an expanded line; for a hidden one the head that hides it. */
  const rowOfExpanded = (line: ExpandedLine): ScreenRow => (shown ? lastUpTo(shown, line) : (line as number));

  function refold(head: ExpandedLine | null): void {
    shown = linesInSight(json);
    const row = head === null ? view.list.currentLine : rowOfExpanded(head);
    view.show(jsonRows(view.rows.lines, self), { total: shown?.length ?? lines.length, row });
    // Rows keep their numbers in the whole text, which are longer than that of the last row may be.
    syncGutterWidth(view, lines.length);
  }

  function toggle(row: ScreenRow): boolean {
    const line = expandedAt(row);
    if (!toggleFold(json, line)) return false;
    refold(line);
    return true;
  }

  /** Whether a note is about this very line: by its file line, a text in one line would be marked from top to end. */
  function isNoted(line: ExpandedLine): boolean {
    if (marks.source !== json.lint) marks = notedLines(json, offsets.expanded);
    return marks.lines.has(line);
  }

  const self: JsonLines = {
    total: shown?.length ?? lines.length,
    fetch: (start, count) =>
      shown
        ? shown.slice(start, start + count).map((line) => lines[line]!)
        : lines.slice(start, start + count),
    lineOf: (row) => originalLineNumbers[expandedAt(row)] ?? null,
    rowOf: (line) => rowOfExpanded(toViewLine(json, line)),
    rowOfCharacter: (line, offset) => rowOfExpanded(lastUpTo(offsets.expanded, offsets.file[line]! + offset)),
    numberOf: expandedAt,
    placeAt(row) {
      const line = expandedAt(row);
      const fileLine = originalLineNumbers[line] ?? 0;
      return { row: fileLine, offset: line - toViewLine(json, fileLine) };
    },
    rowAt: ({ row, offset }) => rowOfExpanded(Math.min(toViewLine(json, row) + offset, lines.length - 1)),
    draw(draft) {
      const line = expandedAt(draft.row);
      const { foldable, collapsed, hidden } = foldInfoAt(json, line);
      if (!isNoted(line)) draft.element.classList.remove('json-note');
      return drawJsonRow(view, draft, {
        line,
        depth: depths[line],
        fold: foldable ? { collapsed, hidden, toggle: () => toggle(draft.row) } : undefined,
      });
    },
    folds: {
      toggle,
      expandAll() {
        const changed = expandAllFolds(json);
        if (changed) refold(null);
        return changed;
      },
      collapseToTopLevel() {
        const changed = collapseToTopLevel(json);
        if (changed) refold(null);
        return changed;
      },
    },
  };
  return self;
}

function linesInSight(json: JsonViewState): readonly ExpandedLine[] | null {
  const mask = visibleMask(json);
  return mask && Array.from(mask.keys()).filter((line) => mask[line]);
}

function notedLines({ notes, lint }: JsonViewState, offsets: readonly number[]) {
  const noted = [...notes.values()].flat();
  return { source: lint, lines: new Set(noted.map(({ pos = 0 }) => lastUpTo(offsets, pos))) };
}
