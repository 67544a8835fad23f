/**
 * A rectangle of selected cells, as coordinates alone: rows come and go while a table scrolls, and the selection stays. The
 * absent selection is null.
 */

export interface CellPlace {
  /** Among the rows that the view shows, header lines included wherever it shows them. */
  readonly row: number;
  readonly col: number;
}

export interface CellSelection {
  /** Where it was begun; it stays while the selection is extended. */
  readonly anchor: CellPlace;
  /** The cell that moves, is edited and is brought into view. */
  readonly focus: CellPlace;
}

export interface CellRect {
  readonly r0: number;
  readonly r1: number;
  readonly c0: number;
  readonly c1: number;
}

export interface TableDims {
  /** The first row that a key moves to; above it stand lines of the header. */
  readonly firstRow?: number;
  readonly rowCount: number;
  readonly colCount: number;
}

export function selectCell(row: number, col: number): CellSelection {
  return { anchor: { row, col }, focus: { row, col } };
}

export function extendTo(sel: CellSelection | null, row: number, col: number): CellSelection {
  return sel ? { anchor: sel.anchor, focus: { row, col } } : selectCell(row, col);
}

/** Both ends belong to it. */
export function selectionRect({ anchor, focus }: CellSelection): CellRect {
  return {
    r0: Math.min(anchor.row, focus.row),
    r1: Math.max(anchor.row, focus.row),
    c0: Math.min(anchor.col, focus.col),
    c1: Math.max(anchor.col, focus.col),
  };
}

export function isSelected(sel: CellSelection | null, row: number, col: number): boolean {
  if (!sel) return false;
  const { r0, r1, c0, c1 } = selectionRect(sel);
  return row >= r0 && row <= r1 && col >= c0 && col <= c1;
}

export function isSingleCell(sel: CellSelection | null): boolean {
  return sel !== null && sel.anchor.row === sel.focus.row && sel.anchor.col === sel.focus.col;
}

/** Selects all cells with the header, which belongs to a copy of the table. */
export function selectAll({ rowCount, colCount }: TableDims): CellSelection {
  const end = within({ row: rowCount, col: colCount }, { rowCount, colCount });
  return { anchor: { row: 0, col: 0 }, focus: end };
}

const within = ({ row, col }: CellPlace, { firstRow = 0, rowCount, colCount }: TableDims): CellPlace => ({
  row: Math.max(firstRow, Math.min(rowCount - 1, row)),
  col: Math.max(0, Math.min(colCount - 1, col)),
});

export interface Move extends TableDims {
  readonly sel: CellSelection;
  readonly key: string;
  readonly shift?: boolean;
  readonly ctrl?: boolean;
  readonly pageRows?: number;
}

/** Null for a key that moves nothing. */
export function moveSelection({ sel, key, shift, ctrl, pageRows = 20, ...dims }: Move): CellSelection | null {
  const { row, col } = sel.focus;
  const [lastRow, lastCol] = [dims.rowCount - 1, dims.colCount - 1];
  const targets: Readonly<Record<string, CellPlace>> = {
    ArrowUp: { row: ctrl ? 0 : row - 1, col },
    ArrowDown: { row: ctrl ? lastRow : row + 1, col },
    ArrowLeft: { row, col: ctrl ? 0 : col - 1 },
    ArrowRight: { row, col: ctrl ? lastCol : col + 1 },
    Home: { row: ctrl ? 0 : row, col: 0 },
    End: { row: ctrl ? lastRow : row, col: lastCol },
    PageUp: { row: row - pageRows, col },
    PageDown: { row: row + pageRows, col },
  };
  if (!Object.hasOwn(targets, key)) return null;
  const to = within(targets[key]!, dims);
  return shift ? extendTo(sel, to.row, to.col) : selectCell(to.row, to.col);
}

/** Goes to the next cell of the row, or of the column, and on in the next one; stays at the table's ends. */
export function advanceSelection({
  sel,
  kind,
  back = false,
  firstRow = 0,
  rowCount,
  colCount,
}: TableDims & {
  readonly sel: CellSelection;
  readonly kind: 'tab' | 'enter';
  readonly back?: boolean;
}): CellSelection {
  const rows = rowCount - firstRow;
  const { row, col } = within(sel.focus, { firstRow, rowCount, colCount });
  const isTab = kind === 'tab';
  const at = (isTab ? (row - firstRow) * colCount + col : col * rows + row - firstRow) + (back ? -1 : 1);
  if (at < 0 || at >= rows * colCount) return sel;
  return isTab
    ? selectCell(firstRow + Math.floor(at / colCount), at % colCount)
    : selectCell(firstRow + (at % rows), Math.floor(at / rows));
}
