/**
 * The ink of text seen from far away: a number for every character cell of a line, from 0 for blank to 1 for a Chinese
 * character. It is read from the real characters, so that indents, columns and blank lines keep their shape.
 */

import { MINIMAP_COLS, type TextureStats } from './minimap-numbers.ts';

/** One number a cell, always as many as there are columns. */
export type InkRow = readonly number[];

const TAB = 0x09;
const TAB_CELLS = 4;

const THIN_INK = 0.45;
const LETTER_INK = 0.75;
const WIDE_INK = 1;

/** First and last code unit of the scripts and signs that take two cells, in ascending order. */
const WIDE = [
  [0x1100, 0x115f],
  [0x2e80, 0xa4cf],
  [0xac00, 0xd7a3],
  [0xf900, 0xfaff],
  [0xfe30, 0xfe6f],
  [0xff00, 0xff60],
  [0xffe0, 0xffe6],
] as const;

const isWide = (code: number): boolean =>
  code >= WIDE[0][0] && WIDE.some(([first, last]) => code >= first && code <= last);

/** Blank, a sign of punctuation, or any other narrow character. */
function narrowInk(code: number): number {
  if (code === 0x20 || code === 0x0d) return 0;
  const isThin =
    (code >= 0x21 && code <= 0x2f) ||
    (code >= 0x3a && code <= 0x40) ||
    (code >= 0x5b && code <= 0x60) ||
    (code >= 0x7b && code <= 0x7e);
  return isThin ? THIN_INK : LETTER_INK;
}

export function lineInk(text: string, cols = MINIMAP_COLS): InkRow {
  const ink: number[] = new Array(Math.max(0, Math.floor(cols) || 0)).fill(0);
  let cell = 0;
  for (let at = 0; at < text.length && cell < ink.length; at++) {
    const code = text.charCodeAt(at);
    if (code === TAB) {
      cell = (Math.floor(cell / TAB_CELLS) + 1) * TAB_CELLS;
    } else if (isWide(code)) {
      ink.fill(WIDE_INK, cell, cell + 2);
      cell += 2;
    } else {
      ink[cell++] = narrowInk(code);
    }
  }
  return ink;
}

export function textureOf(lines: readonly string[]): InkRow[] {
  return lines.map((line) => lineInk(line));
}

export function textureStats(texture: readonly InkRow[]): TextureStats {
  const sums = texture.map((row) => row.reduce((sum, ink) => sum + ink, 0));
  const rows = sums.length;
  if (rows === 0) return { inkRatio: 0, blankRatio: 0, cv: 0, rows: 0 };
  const cells = texture.reduce((count, row) => count + row.length, 0);
  const inked = texture.reduce((count, row) => count + row.filter((ink) => ink > 0).length, 0);
  const mean = sums.reduce((total, sum) => total + sum, 0) / rows;
  const variance = sums.reduce((total, sum) => total + (sum - mean) ** 2, 0) / rows;
  return {
    inkRatio: cells > 0 ? inked / cells : 0,
    blankRatio: sums.filter((sum) => sum === 0).length / rows,
    cv: mean > 0 ? Math.sqrt(variance) / mean : 0,
    rows,
  };
}
