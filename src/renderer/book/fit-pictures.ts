/**
 * A picture that finds no room below the text begins another column, and the rest of the one before stays empty. Where it
 * nearly fits there, it is drawn so much smaller that it does. Its caption stays with it.
 */

import { beginsAsCaption } from '../../parsers/epub/headings.ts';
import type { Paper } from './paper.ts';
import type { PartBox } from './part-box.ts';

/** No picture is drawn smaller than so much of its size: what is written in it must still be read. */
const SMALLEST = 0.75;
/** A column of which a smaller part stays empty is left as it is. */
const EMPTY = 1 / 3;
/** Each takes another layout of the chapter. */
const MOST_CHANGES = 20;

/** The place for which a picture was made smaller: px from the upper edge of its column. */
interface Place {
  readonly paper: Paper;
  readonly top: number;
}

const places = new WeakMap<Element, Place>();

/** For a chapter that is laid out. The pictures are looked at one by one: a smaller one moves all that follow. */
export function fitPictures({ element, flow }: PartBox, paper: Paper): void {
  const figures = [...flow.querySelectorAll<HTMLElement>(':scope > .fig')];
  for (const figure of figures) if (places.get(figure)?.paper !== paper) drawWhole(figure);
  keepCaptions(figures);
  if (!paper.isPaged) return;
  const edge = element.getBoundingClientRect().top;
  let changes = 0;
  for (const figure of figures) {
    const place = places.get(figure);
    if (place && Math.abs(place.top - topOf(figure, edge)) < 1) continue;
    if (changes >= MOST_CHANGES) return;
    // What stands before it has changed.
    if (place) drawWhole(figure);
    const isTried = drawSmaller(figure, edge, paper);
    if (place || isTried) changes += 1;
  }
}

/** Some books have the captions above their pictures. */
function keepCaptions(figures: readonly HTMLElement[]): void {
  let last: Element | null = null;
  for (const figure of figures) {
    const { previousElementSibling: before, nextElementSibling: after } = figure;
    const above: HTMLElement | null = before !== last && isCaption(before) ? before : null;
    // Between two pictures it belongs to the second one where the first has its own above it.
    const isOfNext: boolean = above !== null && after?.nextElementSibling?.matches('.fig') === true;
    last = isCaption(after) && !isOfNext ? after : null;
    if (above) above.style.breakAfter = 'avoid';
    figure.style.breakAfter = last ? 'avoid' : 'auto';
  }
}

const isCaption = (element: Element | null): element is HTMLElement =>
  element?.matches('.fig-cap') === true ||
  (element?.matches('p:not(.fig, .chapter, .sec)') === true && beginsAsCaption(element.textContent));

const staysWithNext = (element: Element) =>
  element.matches('.chapter, .sec') || (element as HTMLElement).style.breakAfter === 'avoid';

const topOf = (figure: HTMLElement, edge: number) => figure.getBoundingClientRect().top - edge;

function drawWhole(figure: HTMLElement): void {
  if (places.delete(figure)) wrapIn(figure)?.style.removeProperty('--most-high');
}

const wrapIn = (figure: HTMLElement) => figure.querySelector<HTMLElement>(':scope > .fig-wrap');

/** Only where it then stands in the column before. False if that was not even tried. */
function drawSmaller(figure: HTMLElement, edge: number, paper: Paper): boolean {
  const wrap = wrapIn(figure);
  const first = firstWith(figure);
  const { top, left } = first.getBoundingClientRect();
  const before = first.previousElementSibling;
  const isAtTop = top - edge < 1;
  if (!before || !isAtTop || !wrap?.style.getPropertyValue('--natural-height')) return false;

  const height = paper.lines * paper.lineHeight;
  const end =
    [...before.getClientRects()].at(-1)!.bottom + Number.parseFloat(getComputedStyle(first).marginTop);
  const room = edge + height - end;
  // Of a caption below it, the first line.
  const bottom = figure.getBoundingClientRect().bottom + (staysWithNext(figure) ? paper.lineHeight : 0);
  // The browser reads back fractions of a px where the display is scaled.
  const missing = Math.ceil((bottom - top - room - 1) / paper.lineHeight);
  // It takes whole lines, and what these have beyond it stands above it.
  const { marginTop, marginBottom } = getComputedStyle(wrap);
  const spare = Number.parseFloat(marginTop) - Number.parseFloat(marginBottom);
  const high = Math.floor(wrap.clientHeight + spare) - missing * paper.lineHeight;
  if (missing <= 0 || room < EMPTY * height || high < SMALLEST * wrap.clientHeight) return false;

  wrap.style.setProperty('--most-high', `${high}px`);
  if (first.getBoundingClientRect().left < left) places.set(figure, { paper, top: topOf(figure, edge) });
  else wrap.style.removeProperty('--most-high');
  return true;
}

/** Headings above a picture go with it, and so does a caption. */
function firstWith(figure: HTMLElement): Element {
  let first: Element = figure;
  while (first.previousElementSibling && staysWithNext(first.previousElementSibling))
    first = first.previousElementSibling;
  return first;
}
