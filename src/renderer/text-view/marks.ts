/**
 * Search marks. Matches are counted as the hit list counts them, so the current one is found by its place among its
 * line's, wherever in the line a piece of text begins.
 */

import type { LineMatch } from '../../core/text/query.ts';

/**
 * Appends a run of a line that begins at `from`, with the marks of the line's matches. A match that the run holds only in
 * part has a mark that is `cut`. The text of the run stays as it is, character for character.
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
    const first = Math.max(start - from, at);
    const last = Math.min(end - from, run.length);
    if (first > last || (first === last && start < end)) return;
    appendText(first);
    const mark = document.createElement('mark');
    mark.className = ordinal === current ? 'hit cur' : 'hit';
    if (last - first < end - start) mark.classList.add('cut');
    mark.textContent = run.slice(first, last);
    parent.appendChild(mark);
    at = last;
  });
  appendText(run.length);
}
