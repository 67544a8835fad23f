/**
 * Changes of what the rows are: a filter, a table's order, a structural mode. Each clears the lines first, so that
 * answers still on their way are void, then gives the list its new total, and ends where the reader was, or at the top.
 */

import type { FilterReply } from '../../bridge/families/lines.ts';
import type { Rows } from '../../core/app/reading.ts';
import { normalizeQuery, type QueryLike } from '../../core/text/query.ts';
import { regardedHit } from './current-hit.ts';
import { ask, clearLines, originalLineOf, syncGutterWidth } from './lines.ts';
import type { StructuredLines, TextSurface } from './seams.ts';
import type { ScreenRow, TextState, ViewRow } from './state.ts';

export interface LineSpace {
  readonly viewMode: TextState['viewMode'];
  /** What brings the rows; null for the file's own lines. */
  readonly structure: StructuredLines | null;
  readonly total: number;
  readonly row: ScreenRow;
  /** Texts of the new rows that are known already: they show at once. */
  readonly texts?: ReadonlyMap<ViewRow, string>;
}

/** Shows the rows of another mode, with `row` at the top. The caller has checked that no newer switch came first. */
export function enterLineSpace(view: TextSurface, space: LineSpace): void {
  view.state.viewMode = space.viewMode;
  view.parts.structure = space.structure;
  view.host.dataset.viewMode = space.viewMode;
  view.list.resetHorizontalRange();
  changeRows(view, space.total, space.row, space.texts);
}

/** The mode stays, but a fold, a filter or a sort has changed its rows: they are read anew, with `row` at the top. */
export function changeRows(
  view: TextSurface,
  total: number,
  row: ScreenRow,
  texts: LineSpace['texts'] = new Map(),
): void {
  clearLines(view);
  for (const [known, text] of texts) view.lines.texts.set(known, text);
  view.state.current = null;
  view.state.sought = null;
  syncGutterWidth(view, total);
  view.list.showRows(total, row);
  view.emit();
}

/** A stale answer changes nothing here and is returned as it came: the page knows what it has opened since. */
export async function applyFilter(view: TextSurface, query: QueryLike): Promise<FilterReply> {
  const { state, api, list } = view;
  if (view.parts.structure) return { error: '请先回到原文再过滤 JSON 内容', active: false, matched: 0 };
  const line = originalLineOf(view, list.currentLine) ?? 0;
  const regarded = state.filterActive ? regardedHit(view) : null;
  const generation = ++state.generation;
  const isStale = () => state.generation !== generation;

  const reply = await api.filter(state.path ?? '', normalizeQuery(query));
  if (isStale()) return reply;
  if (reply.error !== undefined) throw new Error(reply.error);
  // From here on rows are the filtered lines. How many, and where the reader is among them, comes a moment later.
  clearLines(view, reply.rows);
  state.filterActive = reply.active;
  state.reordered = false;
  if (reply.active) {
    if (reply.total) state.sourceLines = reply.total;
    const rowFrom = async (line: number) => {
      const place = await ask(view, (path, shown) => api.toFilteredIndex(path, line, shown));
      return place?.filteredIndex ?? 0;
    };
    const headerLines = view.parts.table && (await rowFrom(view.parts.table.headerDepth));
    const row = await rowFrom(line);
    if (isStale()) return reply;
    if (headerLines !== null) view.parts.table?.headerLinesAre(headerLines);
    changeRows(view, reply.matched, row);
  } else {
    const count = await ask(view, api.lineCount);
    if (isStale()) return reply;
    // When counting fails, the number from before the filter stays.
    if (count && count.error === undefined) state.sourceLines = count.count;
    view.parts.table?.headerLinesAre(view.parts.table.headerDepth);
    changeRows(view, state.sourceLines, line as number);
    // Who leaves a filter wants to see what stands around a line.
    if (regarded) {
      state.current = regarded;
      list.gotoLine(regarded.line as number, 'center');
      void list.render(true);
    }
  }
  return reply;
}

/** After a change of how the texts read: the same filter may choose other lines. */
export async function filterAgain(view: TextSurface): Promise<void> {
  const query = view.lines.source.rows?.query ?? null;
  if (query !== null) await applyFilter(view, query);
}

/** After the main process has sorted a table or filtered its columns; the old place means nothing in the new order. */
export async function reloadAfterReorder(
  view: TextSurface,
  matched: number | null,
  sorted: boolean,
  rows?: Rows,
): Promise<void> {
  const { state, api, list } = view;
  const generation = ++state.generation;
  clearLines(view, rows);
  state.filterActive = sorted;
  state.reordered = sorted;
  let total = sorted ? matched : null;
  if (total === null) {
    const reply = await ask(view, api.lineCount);
    if (state.generation !== generation) return;
    total = reply?.error === undefined ? (reply?.count ?? list.totalLines) : list.totalLines;
  }
  view.parts.table?.headerLinesAre(sorted ? 0 : view.parts.table.headerDepth);
  changeRows(view, total, 0);
  await list.render(true);
}
