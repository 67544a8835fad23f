/** The match that a reader is at: which one it is, and how it comes into the viewport. */

import { fmtNum } from '../../core/text/format-numbers.ts';
import type { LineMatch } from '../../core/text/query.ts';
import type { CurrentHit } from './highlight.ts';
import { isInReach, widthBefore } from './long-lines.ts';
import type { FileLine } from './numberings.ts';
import { bringIn } from './reading-point.ts';
import type { TextSurface } from './seams.ts';
import { boxOf, textArea } from './text-points.ts';

const SLOW_MS = 500;

/** What the reader has an eye on: the line last clicked, else the current hit. Null when neither is in sight. */
export function regardedHit(view: TextSurface): CurrentHit | null {
  const { host, list, highlight, rows } = view;
  const box = host.getBoundingClientRect();
  const lineOf = (node: Node | null | undefined) => {
    const row = (node instanceof Element ? node : node?.parentElement)?.closest<HTMLElement>('.line');
    if (!row || !list.win.contains(row)) return null;
    const { top, bottom } = row.getBoundingClientRect();
    return bottom > box.top && top < box.bottom ? rows.lineOf(Number(row.dataset.lineNo)) : null;
  };
  const line = lineOf(document.getSelection()?.focusNode) ?? lineOf(currentMark(view));
  if (line === null) return null;
  return line === highlight.current?.line ? highlight.current : { line, ordinal: 0 };
}

/** Matches of a line that follow each other, and the number of the first of them. */
export interface KnownMatches {
  readonly matches: readonly LineMatch[];
  readonly first: number;
}

/** One of a line's matches. Formatted JSON has them on many rows: there it is counted within the one that shows it. */
export function hitOf(
  { rows }: TextSurface,
  line: FileLine,
  ordinal: number,
  known: KnownMatches | undefined,
): CurrentHit {
  const rowOf = (index: number) => {
    const match = known?.matches[index - known.first];
    return match && rows.formatted?.rowOfCharacter?.(line, match.start);
  };
  const row = rowOf(ordinal);
  if (row === undefined) return { line, ordinal };
  let before = 0;
  while (before < ordinal && rowOf(ordinal - before - 1) === row) before++;
  return { line, ordinal: before, row };
}

/** Marks the current hit and brings it into view. A line of many megabytes takes seconds to come, which is told. */
export async function showCurrentHit(view: TextSurface): Promise<void> {
  const slow = setTimeout(() => view.notify('这一行很长，正在读入，读完就转到这处匹配'), SLOW_MS);
  try {
    await view.list.render(true);
    await revealCurrentHit(view);
  } finally {
    clearTimeout(slow);
  }
}

/** Clears the current hit of fog and scrolls to it: the row it stands in may be taller than a screen, or far wider. */
async function revealCurrentHit(view: TextSurface): Promise<void> {
  const { host, list } = view;
  if (!currentMark(view)?.matches(':not(.cut)')) await bringPartIn(view);
  const hit = currentBox(view);
  if (!hit) return;
  const area = textArea(host);
  const down = wayIntoSight(hit.top, hit.bottom, area.top, area.bottom);
  if (down !== 0) list.scrollBy(down);
  host.scrollLeft += wayIntoSight(hit.left, hit.right, area.left, area.right);
}

/** How far to scroll until a stretch is in the middle of the room; one that is too long for it begins there. */
function wayIntoSight(start: number, end: number, from: number, to: number): number {
  const shownEnd = end - start > to - from ? start + (to - from) / 2 : end;
  return start >= from && shownEnd <= to ? 0 : (start + shownEnd - from - to) / 2;
}

const currentMarks = ({ list }: TextSurface) => list.win.querySelectorAll('mark.hit.cur');
const currentMark = (view: TextSurface) => currentMarks(view)[0];

/** It has several marks where the parts of a long line meet. */
function currentBox(view: TextSurface): DOMRect | null {
  const marks = currentMarks(view);
  if (marks.length === 0) return null;
  const hit = document.createRange();
  hit.setStartBefore(marks[0]!);
  hit.setEndAfter(marks[marks.length - 1]!);
  return hit.getBoundingClientRect();
}

/** The row is in the page, but under fog, or without the part of its line that holds the hit. */
async function bringPartIn(view: TextSurface): Promise<void> {
  const { highlight, list, host, look, parts, rows } = view;
  const { current, matcher } = highlight;
  if (!current || !matcher) return;
  const row = current.row ?? rows.rowOf(current.line);
  if (!rows.formatted && rows.textOf(row) === null) await rows.lines.completeFirstLine();
  const text = rows.formatted ? (await rows.fetch(row, 1))?.[0] : rows.textOf(row);
  const [match] = text ? await matcher.find(text, 1, current.ordinal) : [];
  // The reader may have gone on.
  if (!text || !match || current !== highlight.current) return;
  highlight.stepTo({ ...current, match });
  if (look.options.fog === 'on' && !rows.formatted) parts.fog?.revealAt(current.line, match.start, match.end);
  await list.render(true);
  if (currentMark(view) && boxOf(list.win, { row, offset: match.start })) return;
  if (!list.flow) {
    const x = widthBefore(view, text, match.start);
    if (!isInReach(view, x)) {
      const place = `第 ${fmtNum(current.line + 1)} 行第 ${fmtNum(match.start + 1)} 个字符`;
      view.notify(`这处匹配在${place}，横向滚动到不了那么远；把「长行」设为回绕就能看到`);
      return;
    }
    host.scrollLeft = x - host.clientWidth / 2;
    return list.render(true);
  }
  bringIn(view, { row, offset: match.start });
}
