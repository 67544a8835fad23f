// Which characters of a laid-out text the reveal circle touches, asked of the page's own layout: nothing is cached,
// nothing outlives the call. Offsets count UTF-16 units of the container's whole text, whatever elements split it.
// All coordinates are viewport CSS px.
import { type Box, type FogShape, lineBands, motionChord, type TextBand } from '../../core/fog/circle.ts';
import { type CharRange, mergeCharRanges, type RangeList } from '../../core/fog/ranges.ts';

/** More layers than this over a text are a panel in front of it: the fog isn't cleared through one. */
const MAX_OVERLAYS = 4;
/** On the very edge of a line, a point may belong to what stands beside it. */
const INSIDE_BAND_PX = 0.5;
const INSIDE_VIEW_PX = 1;

/** The part of a scrolling host where a caret can be asked for: its client area within the window. */
export function visibleArea(host: Element = document.documentElement): Box {
  const box = host === document.documentElement ? { left: 0, top: 0 } : host.getBoundingClientRect();
  const left = box.left + host.clientLeft;
  const top = box.top + host.clientTop;
  return {
    left: Math.max(left, 0) + INSIDE_VIEW_PX,
    top: Math.max(top, 0) + INSIDE_VIEW_PX,
    right: Math.min(left + host.clientWidth, window.innerWidth) - INSIDE_VIEW_PX,
    bottom: Math.min(top + host.clientHeight, window.innerHeight) - INSIDE_VIEW_PX,
  };
}

/** One band for each visual line, in each column; none for an empty line or a figure. */
function textBandsOf(container: Element): TextBand[] {
  const range = document.createRange();
  range.selectNodeContents(container);
  return lineBands(range.getClientRects());
}

/** The character offset at a point, through transparent layers; -1 when the point has none in this container. */
export function charOffsetAtPoint(container: Element, x: number, y: number): number {
  const offset = caretOffsetAt(container, x, y);
  return offset >= 0 ? offset : offsetThroughOverlays(container, x, y);
}

/**
 * The ranges of a container's text that the circle or its sweep touches. Long lines reach beyond what is visible,
 * where no caret is found: `area` is the visible part of the host that scrolls them.
 */
export function motionCharRanges(
  container: Element | null,
  shape: FogShape | null,
  area: Box = visibleArea(),
): RangeList {
  if (!container || !shape || !(shape.r > 0)) return [];
  const ranges: CharRange[] = [];
  for (const band of textBandsOf(container)) {
    const chord = motionChord(band, shape);
    // A line cut by the host's edge is asked where it still shows.
    const y = Math.min(Math.max(chord?.centerY ?? 0, area.top), area.bottom);
    if (!chord || y <= band.top || y >= band.bottom) continue;
    const left = Math.max(chord.left, band.left + INSIDE_BAND_PX, area.left);
    const right = Math.min(chord.right, band.right - INSIDE_BAND_PX, area.right);
    if (!(right > left)) continue;
    const from = charOffsetAtPoint(container, left, y);
    const to = charOffsetAtPoint(container, right, y);
    if (from >= 0 && to > from) ranges.push([from, to]);
  }
  return mergeCharRanges(ranges);
}

function caretOffsetAt(container: Element, x: number, y: number): number {
  const caret = caretAt(x, y);
  if (!caret) return -1;
  const offset = textOffsetOf(container, caret.node, caret.offset);
  return caret.node instanceof Text ? offset : (offsetInDrawing(container, x, y) ?? offset);
}

/** What is drawn in place of its characters has none to point at: its first half stands before them, the other behind. */
function offsetInDrawing(container: Element, x: number, y: number): number | null {
  const drawing = document.elementFromPoint(x, y)?.closest('[data-drawn]');
  if (!drawing || !container.contains(drawing)) return null;
  const { left, right } = drawing.getBoundingClientRect();
  const before = textOffsetOf(container, drawing, 0);
  return x < (left + right) / 2 ? before : before + drawing.textContent.length;
}

/** The character offset of a place in the document; -1 when it lies outside the container. */
export function textOffsetOf(container: Element, node: Node, offset: number): number {
  if (!container.contains(node)) return -1;
  const before = document.createRange();
  before.setStart(container, 0);
  try {
    before.setEnd(node, offset);
  } catch {
    return -1;
  }
  return before.toString().length;
}

/** The other way round: where a character offset lies in the document; the end for one beyond it. */
export function textPointAt(container: Element, offset: number): [node: Node, offset: number] {
  const pieces = document.createTreeWalker(container, NodeFilter.SHOW_TEXT);
  let rest = offset;
  for (let piece = pieces.nextNode(); piece; piece = pieces.nextNode()) {
    const { length } = piece as Text;
    if (rest <= length) return [piece, rest];
    rest -= length;
  }
  return [container, container.childNodes.length];
}

function caretAt(x: number, y: number): { readonly node: Node; readonly offset: number } | null {
  if ('caretPositionFromPoint' in document) {
    const caret = document.caretPositionFromPoint(x, y);
    return caret && { node: caret.offsetNode, offset: caret.offset };
  }
  // Browsers before the standard query have this one.
  const caret = (document as Document).caretRangeFromPoint(x, y);
  return caret && { node: caret.startContainer, offset: caret.startOffset };
}

/** Layers over the text (page-turn zones) leave hit testing for the length of this call, whatever happens in it. */
function offsetThroughOverlays(container: Element, x: number, y: number): number {
  const lifted = new Map<HTMLElement | SVGElement, string>();
  try {
    while (lifted.size < MAX_OVERLAYS) {
      const top = document.elementFromPoint(x, y);
      if (!(top instanceof HTMLElement || top instanceof SVGElement) || lifted.has(top)) return -1;
      // Nothing covers the text, or what does would take the text along.
      if (container.contains(top) || top.contains(container)) return -1;
      lifted.set(top, top.style.pointerEvents);
      top.style.pointerEvents = 'none';
      const offset = caretOffsetAt(container, x, y);
      if (offset >= 0) return offset;
    }
    return -1;
  } finally {
    for (const [layer, setting] of lifted) layer.style.pointerEvents = setting;
  }
}
