/**
 * Going to a line of the file, or to its end, where the rows may not reach yet: the lines of a large file are counted
 * while it is read. The goal is kept until the reader moves on, so that the count leads him there, and so that a line of
 * the last screen, which can't stand at the top, is still the one he is at.
 */

import { viewLineOf } from './lines.ts';
import type { TextSurface } from './seams.ts';
import type { FileLine } from './state.ts';

export function goToFileLine(view: TextSurface, line: FileLine): void {
  view.list.gotoLine(viewLineOf(view, line));
  view.state.sought = { line, moves: view.list.moves };
}

export function goToEnd(view: TextSurface): void {
  view.list.gotoEnd();
  view.state.sought = { line: 'end', moves: view.list.moves };
}

/** Null once the reader has moved, and for one who went to the end. */
export function soughtLine({ state, list }: TextSurface): FileLine | null {
  const { sought } = state;
  return sought?.moves === list.moves && sought.line !== 'end' ? sought.line : null;
}

/** The lines are counted: what was out of reach no longer is. */
export function reachSought(view: TextSurface): void {
  const { sought } = view.state;
  if (sought?.moves !== view.list.moves) return;
  if (sought.line === 'end') view.list.gotoEnd();
  else goToFileLine(view, sought.line);
}
