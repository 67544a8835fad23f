/**
 * Draws lines of text as the minimap shows them. Everything stands on whole device pixels, so the miniature is as sharp
 * at 125 % as at 100 %. A picture can be drawn in bands: each leaves the rest of the canvas alone.
 */

import type { LandmarkBand, MinimapGeometry, PaintWindow } from '../../core/minimap/geometry.ts';
import {
  CHAR_CELL_PX,
  checkTexture,
  INK_ALPHA_MAX,
  MINIMAP_INK_PX,
  type TextureStats,
  type TextureVerdict,
} from '../../core/minimap/minimap-numbers.ts';
import { type InkRow, textureOf, textureStats } from '../../core/minimap/texture.ts';
import { getTheme, hitColorsOf, rgbaOf } from '../../core/paper/theme.ts';

/** The strip as it was when its lines were asked for: late lines are drawn where they belonged. */
export interface Frame {
  readonly width: number;
  readonly height: number;
  readonly geometry: MinimapGeometry;
  readonly window: PaintWindow;
  readonly themeId: string;
  readonly landmarks: readonly LandmarkBand[];
  /** More hits follow than are marked. */
  readonly landmarksTruncated: boolean;
}

/** Some of the window's lines, one after the other. */
export interface Band {
  readonly start: number;
  readonly end: number;
}

export interface Quality {
  readonly stats: TextureStats;
  readonly verdict: TextureVerdict;
}

const TEXT_LEFT_PX = 3;
const LANDMARK_WIDTH_PX = 3;
const LANDMARK_RIGHT_PX = 4;
const FADE_PX = 24;

/** Rows any closer would run into one dark block. */
const CLOSEST_ROWS_PX = MINIMAP_INK_PX + 0.5;

export function drawBand(
  canvas: HTMLCanvasElement,
  frame: Frame,
  band: Band,
  lines: readonly string[],
): Quality {
  const { geometry, window, height } = frame;
  const ratio = devicePixelRatio || 1;
  fitCanvas(canvas, frame, ratio);
  const context = canvas.getContext('2d')!;
  const yOf = (line: number) => window.offsetY + (line - window.start) * geometry.effectiveLinePx;
  const px = (css: number) => Math.round(css * ratio);

  const top = band.start === window.start ? 0 : px(yOf(band.start));
  const bottom = band.end === window.end ? px(height) : px(yOf(band.end));
  context.save();
  context.beginPath();
  context.rect(0, top, canvas.width, bottom - top);
  context.clip();
  context.clearRect(0, top, canvas.width, bottom - top);

  // One of a few compressed lines stands for them; always the same one, or the picture would flicker as it scrolls.
  const step = Math.ceil(CLOSEST_ROWS_PX / geometry.effectiveLinePx);
  const first = Math.ceil(band.start / step) * step;
  const texture = textureOf(lines.filter((_, index) => (band.start + index) % step === 0));
  // Never rounded up: at some scales that would fill the gap between the rows.
  const inkHeight = Math.max(1, Math.floor(MINIMAP_INK_PX * ratio));
  context.fillStyle = getTheme(frame.themeId).fg;
  for (const [index, row] of texture.entries()) {
    drawRow(context, row, px(yOf(first + index * step)), inkHeight, px);
  }
  drawLandmarks(context, frame, px);
  context.restore();

  const stats = textureStats(texture);
  return { stats, verdict: checkTexture(stats, MINIMAP_INK_PX, geometry.effectiveLinePx * step) };
}

/** A new size empties the canvas, so it only changes together with the picture. */
function fitCanvas(canvas: HTMLCanvasElement, { width, height }: Frame, ratio: number): void {
  const [pixelWidth, pixelHeight] = [Math.round(width * ratio), Math.round(height * ratio)];
  if (canvas.width === pixelWidth && canvas.height === pixelHeight) return;
  canvas.width = pixelWidth;
  canvas.height = pixelHeight;
  canvas.style.width = `${width}px`;
  canvas.style.height = `${height}px`;
}

/** One rectangle for all neighbouring cells of the same ink. */
function drawRow(
  context: CanvasRenderingContext2D,
  row: InkRow,
  top: number,
  inkHeight: number,
  px: (css: number) => number,
): void {
  for (let start = 0; start < row.length; ) {
    const ink = row[start]!;
    let end = start + 1;
    while (row[end] === ink) end++;
    if (ink > 0) {
      const left = px(TEXT_LEFT_PX + start * CHAR_CELL_PX);
      context.globalAlpha = ink * INK_ALPHA_MAX;
      context.fillRect(left, top, px(TEXT_LEFT_PX + end * CHAR_CELL_PX) - left, inkHeight);
    }
    start = end;
  }
}

function drawLandmarks(context: CanvasRenderingContext2D, frame: Frame, px: (css: number) => number): void {
  const last = frame.landmarks.at(-1);
  if (!last) return;
  const { current } = hitColorsOf(getTheme(frame.themeId));
  const left = px(frame.width - LANDMARK_RIGHT_PX);
  const width = px(LANDMARK_WIDTH_PX);
  context.fillStyle = rgbaOf(current, 1);
  for (const { top, height, count } of frame.landmarks) {
    context.globalAlpha = Math.min(1, 0.6 + 0.12 * count);
    context.fillRect(left, px(top), width, px(height));
  }
  const end = last.top + last.height;
  const fade = Math.min(FADE_PX, frame.height - end);
  if (!frame.landmarksTruncated || fade <= 2) return;
  const gradient = context.createLinearGradient(0, px(end), 0, px(end + fade));
  gradient.addColorStop(0, rgbaOf(current, 0.5));
  gradient.addColorStop(1, rgbaOf(current, 0));
  context.globalAlpha = 1;
  context.fillStyle = gradient;
  context.fillRect(left, px(end), width, px(fade));
}
