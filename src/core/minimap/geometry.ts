/**
 * Where things stand on the minimap. All lines of a file make one tall column; the strip shows a slice of it and scrolls
 * by itself, such that the thumb sits on the strip as a scroll bar's thumb sits on its track: at the top for the first
 * line, at the bottom for the last screen. Lines are 0-based; y is in CSS pixels. Numbers in, numbers out.
 */

import { clamp, fmtNum } from '../text/format-numbers.ts';
import { OVERSCAN } from '../text/large-file-limits.ts';
import { MINIMAP_LINE_PX } from './minimap-numbers.ts';

export interface MinimapGeometry {
  /** Height of the column: compressed when it would pass the given limit. */
  readonly contentHeight: number;
  readonly scrollable: boolean;
  /** Compressed height over full height. */
  readonly scale: number;
  readonly linePx: number;
  /** Height of a line after compression. */
  readonly effectiveLinePx: number;
}

export interface PaintWindow {
  readonly start: number;
  /** One past the last line. */
  readonly end: number;
  readonly count: number;
  /** Where line `start` begins in the strip: negative when it begins above. */
  readonly offsetY: number;
}

export interface ThumbRect {
  readonly top: number;
  readonly height: number;
}

export type Landmark = number | { readonly line: number };

/** Marks that share a row of pixels. */
export interface LandmarkBand {
  readonly top: number;
  readonly height: number;
  readonly count: number;
}

export interface MinimapDescription {
  /** Every line has its full height. */
  readonly exactClaim: boolean;
  readonly label: string;
}

/** A whole number from anything that calls itself one. */
const countOf = (value: number, least = 0): number => Math.max(least, Math.floor(value) || 0);

export function minimapGeometry(
  totalLines: number,
  viewportHeight: number,
  linePx = MINIMAP_LINE_PX,
  maxHeightPx = Number.POSITIVE_INFINITY,
): MinimapGeometry {
  const lineHeight = linePx > 0 ? linePx : 1;
  const fullHeight = countOf(totalLines) * lineHeight;
  const contentHeight = Math.min(fullHeight, maxHeightPx);
  const scale = fullHeight > 0 ? contentHeight / fullHeight : 1;
  return {
    contentHeight,
    scrollable: contentHeight > countOf(viewportHeight),
    scale,
    linePx: lineHeight,
    effectiveLinePx: lineHeight * scale,
  };
}

/** In the column, not in the strip. */
export function lineToY(lineNo: number, geo: MinimapGeometry): number {
  return countOf(lineNo) * geo.effectiveLinePx;
}

export function yToLine(y: number, geo: MinimapGeometry, totalLines: number): number {
  const total = countOf(totalLines);
  if (total === 0 || geo.effectiveLinePx <= 0) return 0;
  return clamp(Math.floor(Math.max(0, y) / geo.effectiveLinePx), 0, total - 1);
}

/** From 0 at the first line to exactly 1 at the last that can stand at the top of a screen. */
function scrollProgress(currentLine: number, visibleLines: number, totalLines: number): number {
  const lastStart = countOf(totalLines, 1) - countOf(visibleLines, 1);
  return clamp(countOf(currentLine) / Math.max(1, lastStart), 0, 1);
}

/** How far the thumb can move. */
function travelOf(visibleLines: number, geo: MinimapGeometry, viewportHeight: number): number {
  return Math.max(0, countOf(viewportHeight) - countOf(visibleLines, 1) * geo.effectiveLinePx);
}

/** What of the column lies above the strip. It follows from where the thumb must be, so nothing else may set it. */
export function minimapScrollTop(
  currentLine: number,
  visibleLines: number,
  totalLines: number,
  geo: MinimapGeometry,
  viewportHeight: number,
): number {
  if (!geo.scrollable) return 0;
  const range = Math.max(0, geo.contentHeight - countOf(viewportHeight));
  const thumbTop =
    scrollProgress(currentLine, visibleLines, totalLines) * travelOf(visibleLines, geo, viewportHeight);
  return Math.round(clamp(lineToY(currentLine, geo) - thumbTop, 0, range));
}

/**
 * The line that a dragged thumb asks for. Only the thumb's place on its track counts: a mapping that read the strip's
 * position would answer to its own effect.
 */
export function lineFromThumbTop(
  y: number,
  visibleLines: number,
  totalLines: number,
  viewportHeight: number,
  geo: MinimapGeometry,
): number {
  const total = countOf(totalLines);
  if (!geo.scrollable) return yToLine(y, geo, total);
  const travel = travelOf(visibleLines, geo, viewportHeight);
  if (travel <= 0) return 0;
  const lastStart = Math.max(0, total - countOf(visibleLines, 1));
  return Math.round(clamp(y / travel, 0, 1) * lastStart);
}

/** Whoever draws the thumb and whoever tests a press against it pass the same scroll position. */
export function viewportRect(
  currentLine: number,
  visibleLines: number,
  totalLines: number,
  geo: MinimapGeometry,
  viewportHeight: number,
  scrollTop?: number,
): ThumbRect {
  if (countOf(totalLines) === 0) return { top: 0, height: 0 };
  const viewport = countOf(viewportHeight);
  const above = Number.isFinite(scrollTop)
    ? scrollTop!
    : minimapScrollTop(currentLine, visibleLines, totalLines, geo, viewport);
  const height = Math.max(2, Math.min(viewport, countOf(visibleLines, 1) * geo.effectiveLinePx));
  const top = clamp(lineToY(currentLine, geo) - above, 0, Math.max(0, viewport - height));
  return { top, height };
}

/** The lines that the strip shows and a few beyond its edges: their number depends on its height alone. */
export function minimapWindow(
  scrollTop: number,
  viewportHeight: number,
  geo: MinimapGeometry,
  totalLines: number,
): PaintWindow {
  const total = countOf(totalLines);
  if (total === 0) return { start: 0, end: 0, count: 0, offsetY: 0 };
  const start = Math.max(0, yToLine(scrollTop, geo, total) - OVERSCAN);
  const rows = Math.ceil(countOf(viewportHeight) / Math.max(0.01, geo.effectiveLinePx)) + 2 * OVERSCAN;
  const end = Math.min(total, start + rows);
  return { start, end, count: end - start, offsetY: lineToY(start, geo) - scrollTop };
}

/** From top to bottom. Marks just outside count: their band may reach in. */
export function landmarksInView(
  marks: readonly Landmark[],
  geo: MinimapGeometry,
  scrollTop: number,
  viewportHeight: number,
): LandmarkBand[] {
  const counts = new Map<number, number>();
  for (const mark of marks) {
    const line = typeof mark === 'number' ? mark : mark.line;
    if (!Number.isFinite(line)) continue;
    const y = Math.round(lineToY(line, geo) - scrollTop);
    if (y >= -2 && y <= countOf(viewportHeight) + 2) counts.set(y, (counts.get(y) ?? 0) + 1);
  }
  const height = Math.max(2, Math.round(geo.effectiveLinePx));
  return [...counts].sort(([a], [b]) => a - b).map(([top, count]) => ({ top, height, count }));
}

export function describeMinimap(totalLines: number, geo: MinimapGeometry): MinimapDescription {
  if (geo.scale >= 1) {
    const scrolls = geo.scrollable ? '，随阅读位置滚动' : '';
    return { exactClaim: true, label: `概览图：逐行绘制，每行 ${geo.linePx}px${scrolls}` };
  }
  const total = fmtNum(countOf(totalLines));
  const linesPerPx = (1 / geo.effectiveLinePx).toFixed(1);
  return {
    exactClaim: false,
    label: `概览图：${total} 行超出浏览器高度上限，已压缩到每像素约 ${linesPerPx} 行`,
  };
}
