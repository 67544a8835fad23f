/**
 * What moves in a drawing by itself (SMIL) is put where it is once it has ended, or at one moment of what never ends. What waits
 * for a press, the pointer or another event never begins in a picture. Only the time of each movement becomes another one: what
 * it does, the browser knows.
 */

const MOVES = 'set, animate, animateTransform, animateMotion';
/**
 * Seconds for which the drawing seems to have been shown. What comes again every one to six seconds is then somewhere between
 * its beginning and its end: at both, much is out of sight.
 */
export const PASSED = 1_000_018.75;
/** The part of a movement after which one stands that begins anew whenever others have ended. */
const SHOWN = 0.75;
/** Seconds that each movement still has then: what ended before a drawing begins doesn't count in it. */
const LEFT = 1;

const UNITS: Readonly<Record<string, number>> = { h: 3600, min: 60, s: 1, ms: 0.001, '': 1 };

/** In seconds from the drawing's start. */
interface Span {
  readonly from: number;
  readonly to: number;
}

/** Of a movement that is being looked at, and of one that has turned out to wait for itself. */
const ASKED: Span = { from: Number.NaN, to: Number.NaN };
const LOOPED: Span = { ...ASKED };

export function endMoves(root: Element): void {
  const spans = new Map<Element, Span | null>();
  const moves = [...root.querySelectorAll(MOVES)];
  for (const move of moves) spanOf(move, spans);
  for (const move of moves) {
    const span = spans.get(move);
    const isEndless = span?.to === Number.POSITIVE_INFINITY;
    if (!span || !(isEndless || move.getAttribute('fill') === 'freeze')) move.remove();
    else if (isEndless) move.setAttribute('begin', `${span.from - PASSED}s`);
    else slowDown(move, span);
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

/** Null for one that never begins by itself. */
function spanOf(move: Element, spans: Map<Element, Span | null>): Span | null {
  const known = spans.get(move);
  if (known === ASKED) spans.set(move, LOOPED);
  if (known !== undefined) return known;
  spans.set(move, ASKED);
  const span = findSpan(move, spans);
  spans.set(move, span);
  return span;
}

function findSpan(move: Element, spans: Map<Element, Span | null>): Span | null {
  const timesIn = (name: string) =>
    (move.getAttribute(name) ?? '').split(';').flatMap((time) => momentOf(time, move, spans) ?? []);
  const begins = move.hasAttribute('begin') ? timesIn('begin') : [0];
  // It begins anew each time.
  const from = begins.reduce((last, time) => Math.max(last, time), Number.NEGATIVE_INFINITY);
  if (Math.abs(from) >= PASSED) return null;
  const length = lengthOf(move);
  if (spans.get(move) === LOOPED && length < PASSED)
    return { from: PASSED - SHOWN * length, to: Number.POSITIVE_INFINITY };
  const ends = timesIn('end').filter((time) => time > from);
  return { from, to: ends.reduce((first, time) => Math.min(first, time), from + length) };
}

/** A name may have a minus where a plus follows, and nowhere else. */
const MOMENT = /^\s*(?:([^.+-]+|[^.+]+(?=\.\w+\s*\+))\.(begin|end))?\s*([+-]?)\s*([\d.:]*[a-z]*)\s*$/;

/** Null for what no clock brings about. */
function momentOf(text: string, move: Element, spans: Map<Element, Span | null>): number | null {
  const [, id, side, sign, offset] = MOMENT.exec(text) ?? [];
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
