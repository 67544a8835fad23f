/**
 * What moves in a drawing by itself (SMIL) is put where it is once it has ended. What waits for a press, the pointer or another
 * event never begins in a picture. Only the time of each movement becomes another one: what it does, the browser knows.
 */

const MOVES = 'set, animate, animateTransform, animateMotion';
/** Seconds for which the drawing seems to have been shown. */
const PASSED = 1_000_000;
/** Seconds that each movement still has then: what ended before a drawing begins doesn't count in it. */
const LEFT = 1;

const UNITS: Readonly<Record<string, number>> = { h: 3600, min: 60, s: 1, ms: 0.001, '': 1 };

/** In seconds from the drawing's start. */
interface Span {
  readonly from: number;
  readonly to: number;
}

export function endMoves(root: Element): void {
  const spans = new Map<Element, Span | null>();
  const moves = [...root.querySelectorAll(MOVES)];
  for (const move of moves) spanOf(move, spans);
  for (const move of moves) {
    const span = spans.get(move);
    const isEndless = span?.to === Number.POSITIVE_INFINITY;
    if (!span || !(isEndless || move.getAttribute('fill') === 'freeze')) move.remove();
    else if (!isEndless) slowDown(move, span);
    // Any other that never ends stands as it begins.
    else move.setAttribute('begin', move.localName === 'set' ? `${span.from - PASSED}s` : '0s');
  }
}

/** It began as long ago as it should, and is just about to end. */
function slowDown(move: Element, { from, to }: Span): void {
  const times = (PASSED - from + LEFT) / (to - from);
  for (const name of ['dur', 'repeatDur']) {
    const time = timeIn(move, name);
    if (time < Number.POSITIVE_INFINITY) move.setAttribute(name, `${(time * times).toFixed(6)}s`);
  }
  move.setAttribute('begin', `${from - PASSED}s`);
  move.setAttribute('end', `${LEFT}s`);
}

/** Null for one that never begins by itself. `spans` holds those that are known, and null for those being looked at. */
function spanOf(move: Element, spans: Map<Element, Span | null>): Span | null {
  const known = spans.get(move);
  if (known !== undefined) return known;
  spans.set(move, null);

  const timesIn = (name: string) =>
    (move.getAttribute(name) ?? '').split(';').flatMap((time) => momentOf(time, move, spans) ?? []);
  const begins = move.hasAttribute('begin') ? timesIn('begin') : [0];
  // It begins anew each time.
  const from = begins.reduce((last, time) => Math.max(last, time), Number.NEGATIVE_INFINITY);
  if (Math.abs(from) >= PASSED) return null;
  const ends = timesIn('end').filter((time) => time > from);
  const span = { from, to: ends.reduce((first, time) => Math.min(first, time), from + lengthOf(move)) };
  spans.set(move, span);
  return span;
}

/** Null for what no clock brings about. */
function momentOf(text: string, move: Element, spans: Map<Element, Span | null>): number | null {
  const [, id, side, sign, offset] =
    /^\s*(?:([^+-]+)\.(begin|end))?\s*([+-]?)\s*([\d.:]*[a-z]*)\s*$/.exec(text) ?? [];
  if (offset === undefined || (!id && !offset)) return null;
  const time = offset ? secondsOf(offset) : 0;
  const other = id ? move.ownerDocument.getElementById(id) : null;
  const span = other?.matches(MOVES) ? spanOf(other, spans) : null;
  const base = id ? (span?.[side === 'begin' ? 'from' : 'to'] ?? Number.NaN) : 0;
  const moment = sign === '-' ? base - time : base + time;
  return Number.isFinite(moment) ? moment : null;
}

function lengthOf(move: Element): number {
  const once = timeIn(move, 'dur');
  const count = move.getAttribute('repeatCount');
  const isRepeated = count !== null || move.hasAttribute('repeatDur');
  if (!isRepeated) return once;
  return Math.min(
    once * (Number(count ?? Number.NaN) || Number.POSITIVE_INFINITY),
    timeIn(move, 'repeatDur'),
  );
}

const timeIn = (move: Element, name: string) =>
  secondsOf(move.getAttribute(name)?.trim() ?? '') || Number.POSITIVE_INFINITY;

/** As in "1.5s", "200ms" or "01:30"; `NaN` for what is no time. */
function secondsOf(text: string): number {
  const [, clock, unit] = /^([\d.:]+)(h|min|s|ms|)$/.exec(text) ?? [];
  if (!clock) return Number.NaN;
  return clock.split(':').reduce((sum, part) => 60 * sum + Number(part), 0) * UNITS[unit!]!;
}
