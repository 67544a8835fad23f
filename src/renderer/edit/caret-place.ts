/** Where a person is in the page, as places of the file: there the caret goes. */

import { type TextPoint, textPointOf } from '../text-view/text-points.ts';
import type { TextView } from '../text-view/text-view.ts';
import type { Caret } from './field.ts';

export interface PagePlace {
  readonly start: Caret;
  readonly end: Caret;
}

/**
 * What is selected in the text, or where it was clicked; null when that is elsewhere. Only what the file has as the page shows it
 * is selected there, too: else the caret alone is taken along.
 */
export function selectionInPage(textView: TextView): PagePlace | null {
  const range = document.getSelection()?.rangeCount ? document.getSelection()!.getRangeAt(0) : null;
  const { list, host, viewMode } = textView;
  if (!range || !host.contains(range.startContainer) || !host.contains(range.endContainer)) return null;
  const placeOf = (node: Node, offset: number): (TextPoint & Caret) | null => {
    if (!(node instanceof Element ? node : node.parentElement)?.closest('.line')) return null;
    const point = textPointOf(list.win, { node, offset }, list.totalLines - 1);
    const line = textView.originalLineOf(point.row);
    return line === null ? null : { ...point, line, column: point.offset };
  };
  const start = placeOf(range.startContainer, range.startOffset);
  const end = placeOf(range.endContainer, range.endOffset);
  if (!start || !end) return null;
  if (viewMode === 'json') {
    const lineStart = { line: start.line, column: 0 };
    return { start: lineStart, end: lineStart };
  }
  // Between two rows of a filtered text may lie lines that it hides.
  const hidesNone = end.line - start.line === end.row - start.row;
  return { start, end: hidesNone ? end : start };
}

/** How far below the upper edge of the page a line of the file stands, in px; undefined when it isn't in sight. */
export function topOf(textView: TextView, line: number): number | undefined {
  const { host, list } = textView;
  const row = list.win.querySelector(`:scope > [data-line-no="${textView.viewLineOf(line)}"]`);
  if (!row) return undefined;
  const top = row.getBoundingClientRect().top - host.getBoundingClientRect().top;
  return top > -row.clientHeight && top < host.clientHeight ? top : undefined;
}

/** Moves the page until a line of the file stands as far below its upper edge as it did in the field. */
export function bringTo(textView: TextView, line: number, top: number): void {
  const now = topOf(textView, line);
  // A page that is turned begins with a whole line.
  if (now !== undefined && textView.options.paging === 'off') textView.list.scrollBy(now - top);
}
