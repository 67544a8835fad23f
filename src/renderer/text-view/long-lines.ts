/**
 * A line of a million characters costs several frames to lay out, so only the part around the viewport is drawn, at
 * its place in the line. The place is computed from the widths of single characters, measured once a font.
 */

import type { LineRun, TextSurface } from './seams.ts';
import type { LongLineStore } from './stores.ts';
import { drawParts, isLongWrapped, wholeCharacter } from './wrapped-lines.ts';

/** Shorter lines are drawn whole. */
const LONG_LINE_CHARS = 1500;

/** The distance from the beginning of a line is kept for one of so many UTF-16 units. */
const STEP = 512;

/** No browser lays out more sideways, in px. */
const LONGEST_ROW = 2 ** 25;

const TAB_COLUMNS = 8;

/** So many characters without a width (marks over a letter, joiners) stand on each other; each further one gets room. */
const CROWD_CHARS = 100;
const CROWD_WIDTH = 8;

/** Lines whose measures are kept: several screens of them. */
const MAX_MEASURED = 200;

const isHighSurrogate = (code: number): boolean => code >= 0xd800 && code < 0xdc00;
const isLowSurrogate = (code: number): boolean => code >= 0xdc00 && code < 0xe000;

export function createLongLineStore(): LongLineStore {
  return { font: '', widths: new Float32Array(0x10000), measured: new Map(), cutAt: null };
}

/** Fills the body of a row with what the viewport needs of a line; `draw` puts a run of the text into its element. */
export function drawRuns(
  view: TextSurface,
  body: HTMLElement,
  text: string,
  row: number,
  draw: (parent: HTMLElement, run: LineRun) => void,
): void {
  if (isLongWrapped(view, text)) {
    drawParts(view, body, text, row, draw);
    return;
  }
  const run = runOf(view, text);
  draw(body, run);
  if (!isWhole(run)) placeRun(view, body, run);
}

/** A line that is drawn in parts was measured with the marks of a Chinese one: only a whole one may have narrow ones. */
export const isWhole = ({ text, from, to }: LineRun): boolean => to - from === text.length;

/** What to draw of a line now. */
function runOf(view: TextSurface, text: string): LineRun {
  if (text.length <= LONG_LINE_CHARS || view.list.flow) return { text, from: 0, to: text.length };
  const { scrollLeft, clientWidth } = view.host;
  const stops = stopsOf(view, text);
  const from = stepAt(stops, scrollLeft - clientWidth) * STEP;
  const to = (stepAt(stops, scrollLeft + 2 * clientWidth) + 1) * STEP;
  view.longLines.cutAt = scrollLeft;
  return { text, from: wholeCharacter(text, from), to: wholeCharacter(text, Math.min(to, text.length)) };
}

/** Puts a part of a line to its place, and gives the row the width of the whole line. */
function placeRun(view: TextSurface, body: HTMLElement, { text, from }: LineRun): void {
  const stops = stopsOf(view, text);
  body.dataset.from = String(from);
  // An indent, unlike a margin, leaves the tab stops where they are in the whole line.
  body.style.textIndent = `${stops[Math.floor(from / STEP)]}px`;
  body.style.width = `${stops.at(-1)}px`;
}

/** About how far a character stands from the beginning of its line. */
export function widthBefore(view: TextSurface, text: string, offset: number): number {
  const step = Math.floor(offset / STEP);
  const before = stopsOf(view, text)[step]!;
  const { widths, font } = view.longLines;
  return before + measure(text.slice(step * STEP, offset), widths, font).at(-1)!;
}

/** Whether a place in an unwrapped line can be scrolled to. */
export const isInReach = ({ host }: TextSurface, x: number): boolean => x < LONGEST_ROW - host.clientWidth;

/** Whether the viewport is about to leave the parts that are drawn. */
export function hasLeftRuns({ host, longLines }: TextSurface): boolean {
  const { cutAt } = longLines;
  return cutAt !== null && Math.abs(host.scrollLeft - cutAt) > host.clientWidth / 2;
}

/** To be called before every paint, which notes anew whether it has drawn a line only in part. */
export function forgetCut({ longLines }: TextSurface): void {
  longLines.cutAt = null;
}

/** Pixels before each STEP characters, and before the end. */
function stopsOf(view: TextSurface, text: string): Float64Array {
  const store = view.longLines;
  const { fontSize, fontFamily } = view.host.style;
  const font = `${fontSize} ${fontFamily}`;
  if (store.font !== font) {
    store.font = font;
    store.widths.fill(Number.NaN);
    store.measured.clear();
  }
  const known = store.measured.get(text);
  if (known) return known;
  const stops = measure(text, store.widths, font);
  if (store.measured.size >= MAX_MEASURED) store.measured.delete(store.measured.keys().next().value!);
  store.measured.set(text, stops);
  return stops;
}

function measure(text: string, widths: Float32Array, font: string): Float64Array {
  const context = document.createElement('canvas').getContext('2d')!;
  context.font = font;
  const widthOf = (characters: string) => context.measureText(characters).width;
  const tab = TAB_COLUMNS * widthOf(' ');
  const stops = new Float64Array(Math.ceil(text.length / STEP) + 1);
  let x = 0;
  let crowd = 0;
  for (let at = 0; at < text.length; at++) {
    if (at % STEP === 0) stops[at / STEP] = x;
    const code = text.charCodeAt(at);
    if (code === 9) {
      x = (Math.floor(x / tab) + 1) * tab;
      continue;
    }
    if (Number.isNaN(widths[code]!)) {
      const character = isHighSurrogate(code) ? text.slice(at, at + 2) : text[at]!;
      widths[code] = isLowSurrogate(code) ? 0 : widthOf(character);
    }
    crowd = widths[code] === 0 && !isLowSurrogate(code) ? crowd + 1 : 0;
    x += crowd > CROWD_CHARS ? CROWD_WIDTH : widths[code]!;
  }
  stops[stops.length - 1] = x;
  return stops;
}

/** The last step that begins at or before a position. */
function stepAt(stops: Float64Array, x: number): number {
  let [low, high] = [0, stops.length - 2];
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (stops[middle]! <= x) low = middle;
    else high = middle - 1;
  }
  return low;
}
