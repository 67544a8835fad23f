/**
 * Going to a line of the file, or to its end, where the rows may not reach yet: the lines of a large file are counted
 * while it is read. The goal is kept until the reader moves on, so that the count leads him there, and so that a line of
 * the last screen, which can't stand at the top, is still the one he is at.
 */

import type { Align, VirtualList } from '../virtual-list/virtual-list.ts';
import type { FileLine } from './numberings.ts';
import type { ShownRows } from './shown-rows.ts';

export interface ScrolledRows {
  readonly list: VirtualList<string>;
  readonly rows: ShownRows;
}

/** It holds as long as these are the rows, and the list's `moves` is the same number. */
interface SoughtPlace {
  readonly line: FileLine | 'end';
  readonly align: Align;
  readonly rows: ShownRows;
  readonly moves: number;
}

export class SoughtLine {
  readonly #view: ScrolledRows;
  #sought: SoughtPlace | null = null;

  constructor(view: ScrolledRows) {
    this.#view = view;
  }

  goTo(line: FileLine | 'end', align: Align = 'top'): void {
    const { list, rows } = this.#view;
    if (line === 'end') list.gotoEnd();
    else list.gotoLine(rows.rowOf(line), align);
    this.#sought = { line, align, rows, moves: list.moves };
  }

  /** The one that was to stand at the top. Null once the reader has moved. */
  get line(): FileLine | null {
    const goal = this.#goal;
    return goal === null || goal.line === 'end' || goal.align !== 'top' ? null : goal.line;
  }

  /** The reader has gone to the end and not moved since: growth may have taken it out of sight. */
  get isEnd(): boolean {
    return this.#goal?.line === 'end';
  }

  /** More is known of the rows: what was out of reach, or only estimated, no longer is. */
  reach(): void {
    const goal = this.#goal;
    if (goal) this.goTo(goal.line, goal.align);
  }

  get #goal(): SoughtPlace | null {
    const { list, rows } = this.#view;
    return this.#sought?.rows === rows && this.#sought.moves === list.moves ? this.#sought : null;
  }
}
