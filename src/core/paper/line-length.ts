/**
 * The measure of the paper: every line of body text keeps 32 to 38 full-width characters at any window width. A wider
 * window gets further columns or wider side space, never a longer line; a narrow one loses margin before line length.
 */

/** Full-width characters in a line. */
export const LINE_LENGTH = { MIN: 32, IDEAL: 35, MAX: 38 } as const;

/** Side margins and the space between two columns, in px. MIN is used in a narrow window only. */
export const MARGIN = { NORMAL: 72, MIN: 24, GAP: 72 } as const;

/**
 * The rendered width of a character as a multiple of the font size. Lower bounds take the widest, so that even the
 * least favourable line holds 32 characters; upper bounds the narrowest, so that no line exceeds 38. Measured with
 * justified Chinese prose in Noto Serif CJK SC, its punctuation at full width: another face has other ratios.
 */
const CHAR_WIDTH_RATIO = { WORST: 1.078, TYPICAL: 1.0 } as const;

/** Forgives rounding when an explicit wish fits exactly. */
const WISH_TOLERANCE = 0.000001;

const WISHES = { one: { columns: 1, label: '单栏' }, two: { columns: 2, label: '双栏' } } as const;

/** Widths of one column in whole px. */
export interface ColumnWidthRange {
  readonly min: number;
  readonly max: number;
}

/** Whole px throughout. */
export interface PaperLayout {
  readonly columns: number;
  readonly columnWidth: number;
  /** All columns and the gaps between them, exactly: a box of this width shows no part of a further column. */
  readonly contentWidth: number;
  readonly margin: number;
}

export interface FittedLayout extends PaperLayout {
  readonly ok: true;
}

export interface RefusedLayout {
  readonly ok: false;
  readonly reason: string;
}

interface Room {
  readonly windowWidth: number;
  readonly range: ColumnWidthRange;
  readonly margin: number;
}

export function columnWidthRange(fontSize: number): ColumnWidthRange {
  return {
    min: Math.ceil(fontSize * CHAR_WIDTH_RATIO.WORST * LINE_LENGTH.MIN),
    max: Math.floor(fontSize * CHAR_WIDTH_RATIO.TYPICAL * LINE_LENGTH.MAX),
  };
}

export function computeLayout(windowWidth: number, fontSize: number): PaperLayout {
  const room = roomIn(windowWidth, fontSize);
  const available = windowWidth - 2 * room.margin;
  let columns = Math.max(1, Math.floor((available + MARGIN.GAP) / (room.range.min + MARGIN.GAP)));
  while (columns > 1 && widthPerColumn(room, columns) < room.range.min) columns -= 1;
  return layOut(room, columns);
}

/**
 * As `computeLayout`, with a wish for one or two columns; any other value leaves the choice to the window. A wish that
 * would shorten the line is refused with the reason to show; the caller keeps the wish and lays out automatically.
 */
export function fitColumns(
  windowWidth: number,
  fontSize: number,
  wanted: string | null = 'auto',
): FittedLayout | RefusedLayout {
  if (wanted !== 'one' && wanted !== 'two') {
    return { ok: true, ...computeLayout(windowWidth, fontSize) };
  }
  const { columns, label } = WISHES[wanted];
  const room = roomIn(windowWidth, fontSize);
  if (widthPerColumn(room, columns) + WISH_TOLERANCE < room.range.min) {
    const reason = `当前窗口宽度放不下${label}所需的最短行长（${LINE_LENGTH.MIN} 字），请加宽窗口或改回「自动」`;
    return { ok: false, reason };
  }
  return { ok: true, ...layOut(room, columns) };
}

function roomIn(windowWidth: number, fontSize: number): Room {
  const range = columnWidthRange(fontSize);
  const degraded = windowWidth - 2 * MARGIN.NORMAL < range.min;
  const margin = degraded ? Math.max(MARGIN.MIN, Math.floor((windowWidth - range.min) / 2)) : MARGIN.NORMAL;
  return { windowWidth, range, margin };
}

function widthPerColumn({ windowWidth, margin }: Room, columns: number): number {
  return (windowWidth - 2 * margin - MARGIN.GAP * (columns - 1)) / columns;
}

function layOut(room: Room, columns: number): PaperLayout {
  const { range, margin } = room;
  const width = Math.min(range.max, Math.max(range.min, widthPerColumn(room, columns)));
  const columnWidth = Math.round(width);
  const contentWidth = columnWidth * columns + MARGIN.GAP * (columns - 1);
  return { columns, columnWidth, contentWidth, margin };
}
