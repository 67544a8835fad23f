/** The room that the numbers of the lines take. It follows how many there are. */

import { gutterDigits } from '../../core/text/gutter.ts';
import type { VirtualList } from '../virtual-list/virtual-list.ts';
import type { LineCount } from './line-count.ts';

export interface NumberedView {
  readonly host: HTMLElement;
  readonly list: VirtualList<string>;
  readonly count: LineCount;
  readonly rows: { readonly chosen: unknown };
}

/** Sets the width of the line numbers first, so that the paint that follows is laid out only once. */
export function setTotal(view: NumberedView, total: number, keepPosition = true): void {
  syncGutterWidth(view, total);
  view.list.setTotalLines(total, { keepPosition });
}

export function syncGutterWidth(
  { host, list, count, rows }: NumberedView,
  viewTotal = list.totalLines,
): void {
  const numbers = { totalLines: viewTotal, sourceLines: count.lines, filtered: rows.chosen !== null };
  const digits = String(gutterDigits(numbers));
  if (host.style.getPropertyValue('--gutter-digits') !== digits) {
    host.style.setProperty('--gutter-digits', digits);
  }
}
