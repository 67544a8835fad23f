/**
 * Search marks. Matches are counted as the hit list counts them, so the current one is found by its place among its
 * line's, wherever in the line a piece of text begins.
 */

import type { LineMatch } from '../../core/text/query.ts';
import type { Matcher } from './matcher.ts';

/** Appends text with its matches marked; returns how many it has. `before` were counted in earlier pieces. */
export function appendHighlighted(
  parent: Node,
  text: string,
  matcher: Matcher | null,
  before = 0,
  current = -1,
): number {
  const matches = matcher?.matchesOf(text) ?? [];
  appendMarked(parent, text, 0, matches, current - before);
  return matches.length;
}

/**
 * Appends a run of a line that begins at `from`, with the marks of those of the line's matches that lie whole in it.
 * The text of the run stays as it is, character for character.
 */
export function appendMarked(
  parent: Node,
  run: string,
  from: number,
  matches: readonly LineMatch[],
  current: number,
): void {
  let at = 0;
  const appendText = (to: number) => {
    if (to > at) parent.appendChild(new Text(run.slice(at, to)));
    at = to;
  };
  matches.forEach(({ start, end }, ordinal) => {
    if (start < from + at || end > from + run.length) return;
    appendText(start - from);
    const mark = document.createElement('mark');
    mark.className = ordinal === current ? 'hit cur' : 'hit';
    mark.textContent = run.slice(start - from, end - from);
    parent.appendChild(mark);
    at = end - from;
  });
  appendText(run.length);
}
