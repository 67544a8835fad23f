/**
 * A wrapped line of tens of thousands of characters, drawn in parts: only the display lines around the viewport are laid
 * out, the rest of the row is empty room of the estimated height. A part begins where the layout ends a line of the part
 * before, so the text breaks as it would in one piece. Only a reader who comes from below, or jumps into the middle, gets
 * a part that begins in mid-line; the line before it is then cut short.
 */

import { CROWD } from '../../core/text/zero-width-runs.ts';
import type { LineRun, TextSurface } from './seams.ts';
import type { WrappedPart, WrappedStore } from './stores.ts';

/** Shorter lines are drawn whole. */
const LONG_WRAPPED_CHARS = 12_000;

/** The length of a part, which takes a few milliseconds to lay out. */
const PART_CHARS = 4000;

/** Shorter lines are drawn at once whatever they hold. */
const CROWDED_CHARS = 1000;

/** Characters of a display line, until one is measured. */
const GUESSED_LINE_CHARS = 36;

export function createWrappedStore(): WrappedStore {
  return { layout: '', lineChars: GUESSED_LINE_CHARS, lines: new Map(), drawnAt: new Map() };
}

export const isLongWrapped = ({ list }: TextSurface, text: string): boolean =>
  list.flow && (text.length > LONG_WRAPPED_CHARS || (text.length > CROWDED_CHARS && CROWD.test(text)));

/** Fills the body of a row with the parts around the viewport; `draw` puts a run of the text into its element. */
export function drawParts(
  view: TextSurface,
  body: HTMLElement,
  text: string,
  row: number,
  draw: (parent: HTMLElement, run: LineRun) => void,
): void {
  const { wrapped, list, host, look } = view;
  const parts = partsOf(view, text);
  const above = list.pixelsAbove(row);
  const viewport = host.clientHeight;
  wrapped.drawnAt.set(row, above);

  let index = partAt(parts, text, Math.max(0, above - viewport) / look.lineHeight);
  layOut(view, parts, index, text);
  let line = linesBefore(parts, index);
  const end = (above + 2 * viewport) / look.lineHeight;
  body.append(emptyRoom(line * look.lineHeight));
  for (; index < parts.length && line < end; index++) {
    line += layOut(view, parts, index, text);
    const { from } = parts[index]!;
    const next = parts[index + 1];
    const run = document.createElement('span');
    run.className = next?.joined ? 'line-run joined' : 'line-run';
    run.dataset.from = String(from);
    draw(run, { text, from, to: next?.from ?? text.length });
    body.append(run);
  }
  const total = linesBefore(parts, parts.length);
  body.append(emptyRoom((total - line) * look.lineHeight));
}

/** To be called before every paint, which notes anew what it draws in parts. */
export const forgetParts = ({ wrapped }: TextSurface): void => wrapped.drawnAt.clear();

/** Whether the viewport is about to leave the parts that are drawn. */
export function hasLeftParts({ wrapped, list, host }: TextSurface): boolean {
  for (const [row, above] of wrapped.drawnAt) {
    if (Math.abs(list.pixelsAbove(row) - above) > host.clientHeight / 2) return true;
  }
  return false;
}

/** About how far below the viewport's top a character stands, judged from the part of its line that is drawn there. */
export function pixelsTo(view: TextSurface, row: Element, offset: number): number {
  const { host, look, wrapped } = view;
  const top = host.getBoundingClientRect().top;
  const runs = [...row.querySelectorAll<HTMLElement>('.line-run')];
  const run = runs.find((candidate) => candidate.getBoundingClientRect().bottom > top) ?? runs.at(-1);
  if (!run) return 0;
  const lines = (offset - Number(run.dataset.from)) / wrapped.lineChars;
  return run.getBoundingClientRect().top - top + lines * look.lineHeight;
}

/** All that decides where lines break. */
export function layoutOf({ host, look }: TextSurface): string {
  const { gutter, measure, para } = look.options;
  const { fontSize, fontFamily } = host.style;
  const digits = host.style.getPropertyValue('--gutter-digits');
  return [host.clientWidth, fontSize, fontFamily, gutter, measure, para, digits].join();
}

function partsOf(view: TextSurface, text: string): WrappedPart[] {
  const { wrapped } = view;
  const layout = layoutOf(view);
  if (wrapped.layout !== layout) {
    wrapped.layout = layout;
    wrapped.lineChars = GUESSED_LINE_CHARS;
    wrapped.lines.clear();
  }
  let parts = wrapped.lines.get(text);
  if (!parts) {
    parts = [{ ...unseen(view, 0, text.length), joined: true }];
    wrapped.lines.set(text, parts);
  }
  return parts;
}

const endOf = (parts: readonly WrappedPart[], index: number, text: string): number =>
  parts[index + 1]?.from ?? text.length;

/** A stretch of a line, with the lines that it is likely to take. */
const unseen = ({ wrapped }: TextSurface, from: number, to: number) => ({
  from,
  count: Math.ceil((to - from) / wrapped.lineChars),
  isLaidOut: false,
});

function linesBefore(parts: readonly WrappedPart[], index: number): number {
  let lines = 0;
  for (let at = 0; at < index; at++) lines += parts[at]!.count;
  return lines;
}

/** The part that holds a display line. Far inside a stretch that was never laid out, one is begun there. */
function partAt(parts: WrappedPart[], text: string, line: number): number {
  let index = parts.length - 1;
  while (index > 0 && linesBefore(parts, index) > line) index--;
  const part = parts[index]!;
  const { from, count } = part;
  const end = endOf(parts, index, text);
  const into = Math.floor(((line - linesBefore(parts, index)) / count) * (end - from));
  // Where a known part follows, this one gets its full length: each such part ends with a line cut short.
  const start = wholeCharacter(text, Math.min(from + into, end - PART_CHARS));
  if (part.isLaidOut || start < from + PART_CHARS) return index;
  part.count = Math.max(1, Math.round((count * (start - from)) / (end - from)));
  const rest = Math.max(1, count - part.count);
  parts.splice(index + 1, 0, { from: start, count: rest, isLaidOut: false, joined: false });
  return index + 1;
}

/** Counts the display lines of a part, and ends it before the last one when the text goes on. */
function layOut(view: TextSurface, parts: WrappedPart[], index: number, text: string): number {
  const part = parts[index]!;
  if (part.isLaidOut) return part.count;
  const end = endOf(parts, index, text);
  let to = end - part.from < 1.5 * PART_CHARS ? end : wholeCharacter(text, part.from + PART_CHARS);
  // Each crowd gets a line of its own.
  const crowd = CROWD.exec(text.slice(part.from, to));
  if (crowd) to = part.from + (crowd.index || crowd[0].length);
  const { lines, lastLine } =
    crowd?.index === 0 ? ONE_LINE : measure(view, text.slice(part.from, to), part.from === 0);
  // The few lines of a short part would give a poor average.
  if (to - part.from >= PART_CHARS / 2) view.wrapped.lineChars = (to - part.from) / lines;
  const isWhole = to === end || crowd !== null || lastLine === 0;
  const estimate = part.count;
  part.count = isWhole ? lines : lines - 1;
  part.isLaidOut = true;
  if (to < end) {
    const from = isWhole ? to : part.from + lastLine;
    parts.splice(index + 1, 0, { ...unseen(view, from, end), joined: !isWhole });
  }
  // A reader who comes from below stands in the part behind, which stays where it is.
  const before = parts[index - 1];
  const isFromBelow = to === end && parts[index + 1]?.isLaidOut;
  if (before && !before.isLaidOut && isFromBelow) {
    before.count = Math.max(1, before.count + estimate - part.count);
  }
  return part.count;
}

const ONE_LINE = { lines: 1, lastLine: 0 };

/** Lays a text out as a row of its own, out of sight; `lastLine` is the offset at which its last line begins. */
function measure(view: TextSurface, text: string, isStart: boolean): { lines: number; lastLine: number } {
  const row = document.createElement('div');
  row.className = 'line';
  Object.assign(row.style, { position: 'absolute', insetInline: '0', visibility: 'hidden' });
  const number = document.createElement('span');
  number.className = 'line-no';
  const body = document.createElement('span');
  body.className = 'line-body';
  const run = document.createElement('span');
  run.className = 'line-run';
  run.dataset.from = isStart ? '0' : '1';
  const content = new Text(text);
  run.append(content);
  body.append(run);
  row.append(number, body);
  view.list.win.append(row);

  const range = document.createRange();
  const topOf = (offset: number) => {
    range.setStart(content, offset);
    range.setEnd(content, offset + 1);
    return range.getBoundingClientRect().bottom;
  };
  const lastTop = topOf(text.length - 1) - view.look.lineHeight / 2;
  let [low, high] = [0, text.length - 1];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (topOf(middle) >= lastTop) high = middle;
    else low = middle + 1;
  }
  const lines = Math.max(1, Math.round(run.getBoundingClientRect().height / view.look.lineHeight));
  row.remove();
  return { lines, lastLine: low };
}

function emptyRoom(height: number): HTMLElement {
  const room = document.createElement('span');
  room.className = 'line-room';
  room.style.height = `${Math.max(0, height)}px`;
  return room;
}

/** An offset that doesn't part a surrogate pair. */
export function wholeCharacter(text: string, offset: number): number {
  const code = text.charCodeAt(offset);
  return offset < text.length && code >= 0xdc00 && code < 0xe000 ? offset - 1 : offset;
}
