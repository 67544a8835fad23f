/** The lines that match a text, in their order, under the numbers that they have in the file. */

import type { FilterReply } from '../../bridge/families/lines.ts';
import { mayFail } from '../../core/app/faults.ts';
import { normalizeQuery, type QueryLike } from '../../core/text/query.ts';
import { chosenRows } from './chosen-rows.ts';
import { regardedHit } from './current-hit.ts';
import { setTotal } from './gutter-width.ts';
import type { FileLine } from './numberings.ts';
import type { TextSurface } from './seams.ts';
import { ServedLines } from './served-lines.ts';
import { showWhole } from './whole-rows.ts';

/** A stale answer changes nothing here and is returned as it came: the page knows what it has opened since. */
export async function applyFilter(view: TextSurface, query: QueryLike): Promise<FilterReply> {
  const { file, list, api } = view;
  if (view.rows.formatted) return { error: '请先回到原文再过滤 JSON 内容', active: false, matched: 0 };
  const { rows } = view;
  const line = rows.lineOf(list.currentLine) ?? 0;
  const regarded = rows.chosen ? regardedHit(view) : null;
  const reply = await api.filter(file.path ?? '', normalizeQuery(query));
  if (view.file !== file) return reply;
  if (reply.error !== undefined) throw new Error(reply.error);
  const { lines: shown, chosen } = view.rows;
  if (reply.active && chosen && !shown.areOld && reply.rows?.id === shown.served?.id) {
    // The same filter once more.
    growFiltered(view, reply);
    return reply;
  }
  const lines = new ServedLines(view, reply.rows ?? null);
  if (reply.active) {
    await showFiltered(view, lines, reply, line);
  } else if ((await showWhole(view, lines, line)) && regarded) {
    // Who leaves a filter wants to see what stands around a line.
    view.highlight.stepTo(regarded);
    list.gotoLine(regarded.line as number, 'center');
    void list.render(true);
  }
  return reply;
}

/** What was appended follows the rows that are there, of which the last one may be longer now, or no longer match. */
function growFiltered(view: TextSurface, { total, matched }: FilterReply): void {
  const { rows, list, count, emit } = view;
  const isForgotten = rows.lines.forget(list.totalLines - 1);
  if (total) count.correct(total);
  if (matched !== list.totalLines) setTotal(view, matched);
  else if (isForgotten) void list.render(true);
  emit();
}

async function showFiltered(
  view: TextSurface,
  lines: ServedLines,
  { total, matched }: FilterReply,
  line: FileLine,
): Promise<void> {
  const { table } = view.parts;
  const rowFrom = async (line: FileLine) => {
    const question = lines.ask((path, shown) => view.api.toFilteredIndex(path, line, shown));
    return (await question.catch(mayFail))?.filteredIndex ?? 0;
  };
  const headerLines = table ? await rowFrom(table.headerDepth) : undefined;
  const row = await rowFrom(line);
  if (!lines.areInForce) return;
  if (total) view.count.correct(total);
  view.show(chosenRows(lines, 'filtered'), { total: matched, row, headerLines });
}
