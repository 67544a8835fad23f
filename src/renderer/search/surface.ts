/**
 * Where the search tab meets what is searched. The tab has the field, the list and the memory gate; a surface finds, and
 * knows its hits. A text's lines are searched by the main process; a kind of file that searches itself brings a surface of
 * its own with `Shown.search`, and the tab then has neither expressions nor tools for whole files.
 */

import type { QuerySpec } from '../../core/text/query.ts';
import type { Memory } from './free-memory.ts';
import type { Gate } from './memory-gate.ts';

export interface SearchSurface {
  /** What the empty field says. */
  readonly placeholder: string;
  /** What the keys do, for the empty list. */
  readonly keyHint: string;
  /** What may find more, for the list of a query that finds nothing. */
  readonly missHint: string;
  /** Whether case counts before a person says otherwise. */
  readonly caseCounts: boolean;

  readonly total: number;
  /** The current hit; −1 for none. */
  readonly cursor: number;
  /** What the empty list says that it has not found. */
  readonly query: string;
  /** Why the list is empty, where it is not that nothing was found. */
  readonly notice?: readonly [what: string, why: string] | null;
  /** The cells of a row: where the hit is, and its text. */
  drawHit(index: number): readonly HTMLElement[];
  /** Rows came into view, or have been made anew. */
  rowsShown?(rows: readonly HTMLElement[]): void;

  /** While a person types it searches after a pause, and at once when a chip was pressed. */
  queryChanged(atOnce: boolean): void;
  /** Steps to another hit; where the field says something else by now, it searches for that first. */
  enter(step: 1 | -1): void;
  goTo(index: number): void;
  /** Ends a scan under way. What was found stays. */
  stop(): void;
}

/** What the tab does for a surface. */
export interface SearchTab {
  /** The query as the field and its chips say it. */
  query(): QuerySpec;
  /** The count, wherever it stands. */
  setHits(text: string): void;
  /** `fromTop`: these hits have nothing to do with the last ones. */
  repaintList(fromTop?: boolean): void;
  /** More hits follow the old ones. */
  growList(): void;
  /** Marks the current hit's row and brings it into view. */
  markCurrent(): void;
  /** Says the text of the hit that was gone to, unless its row is heard. */
  tellHit(text: string): void;
  readonly gate: Gate;
  readonly memory: Memory;
}
