/**
 * Every fixed number of the minimap, and the checks against them. Its picture rests on one: 3 px a line. Verdicts are
 * for diagnostics and change nothing that is drawn; only the width decides whether there is a minimap at all.
 */

/** Height of a line. At 3 px nine million lines stay below the tallest element, at 4 px they would not. */
export const MINIMAP_LINE_PX = 3;

/** Height of the ink in a line; the rest is the gap that keeps dense lines apart. */
export const MINIMAP_INK_PX = 2;

/** Character cells a line, and their width. */
export const MINIMAP_COLS = 104;
export const CHAR_CELL_PX = 1;

const MARGIN_PX = 3;
export const MINIMAP_WIDTH_PX = MINIMAP_COLS * CHAR_CELL_PX + 2 * MARGIN_PX;

/** A narrower strip is not painted. */
export const MINIMAP_MIN_WIDTH_PX = 48;

/** Rows fetched and painted in one go, whatever the file's size; most strips need some 300. */
export const MAX_ROWS_PER_PAINT = 600;

const MINIMAP_PAINT_BUDGET_MS = 16;

/** Time to follow one step of scrolling, a repaint included. */
const SCROLL_SYNC_BUDGET_MS = 8;

/** How heavy the ink of a full line may be, and how much of the strip ink may cover after all. */
const RENDER_WEIGHT_MAX = 0.52;
const COVERAGE_RANGE = Object.freeze({ MIN: 0.03, MAX: 0.45 });

/** Opacity of a cell full of ink. */
export const INK_ALPHA_MAX = 0.62;

export interface TextureStats {
  /** Share of the cells that hold ink. */
  readonly inkRatio: number;
  readonly blankRatio: number;
  /** How much the rows differ in ink. Never judged: a file of equal lines looks just so. */
  readonly cv: number;
  readonly rows: number;
}

export interface TextureVerdict {
  readonly ok: boolean;
  readonly coverage: number;
  readonly reason: string;
}

export function checkTexture(
  stats: TextureStats | null | undefined,
  inkPx = MINIMAP_INK_PX,
  linePx = MINIMAP_LINE_PX,
  alphaMax = INK_ALPHA_MAX,
): TextureVerdict {
  if (!stats || stats.rows === 0) return { ok: false, coverage: 0, reason: '没有任何行被渲染' };
  const weight = (inkPx / Math.max(1, linePx)) * alphaMax;
  const coverage = stats.inkRatio * weight;
  const reason = textureFault(weight, coverage);
  return { ok: reason === '', coverage, reason };
}

function textureFault(weight: number, coverage: number): string {
  const percent = (digits: number) => `${(coverage * 100).toFixed(digits)}%`;
  if (weight > RENDER_WEIGHT_MAX) {
    return `渲染参数过重（填充率 × alpha = ${weight.toFixed(3)} 超过 ${RENDER_WEIGHT_MAX}）—— 密集文本会糊成实色。检查是否取消了行距（MINIMAP_INK_PX）或把 alpha 拉满`;
  }
  if (coverage > COVERAGE_RANGE.MAX) {
    return `视觉覆盖率 ${percent(0)} 超过 ${COVERAGE_RANGE.MAX * 100}% —— 纹理接近满幅实色，等于一片黑`;
  }
  if (coverage < COVERAGE_RANGE.MIN) {
    return `视觉覆盖率 ${percent(1)} 低于 ${COVERAGE_RANGE.MIN * 100}% —— 纹理几乎不可见`;
  }
  return '';
}

export interface FitResult {
  readonly ok: boolean;
  readonly reason: string;
}

/** Whether the text keeps its shortest good line beside the minimap. */
export function fitsWithoutBreakingMeasure(availableWidthPx: number, minColumnWidthPx: number): FitResult {
  const remaining = availableWidthPx - MINIMAP_WIDTH_PX;
  if (remaining >= minColumnWidthPx) return { ok: true, reason: '' };
  const left = Math.max(0, Math.round(remaining));
  const needed = Math.round(minColumnWidthPx);
  return {
    ok: false,
    reason: `开启概览图后正文仅剩 ${left}px，不足行长下限所需的 ${needed}px`,
  };
}

export const isPaintSlow = (ms: number): boolean => ms > MINIMAP_PAINT_BUDGET_MS;
export const isScrollSlow = (ms: number): boolean => ms > SCROLL_SYNC_BUDGET_MS;
