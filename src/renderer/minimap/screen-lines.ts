/** How many lines of the file a screen holds: where long lines wrap, fewer than the screen has rows of text. */

import type { VirtualList } from '../virtual-list/virtual-list.ts';

export function linesOnScreen(list: Pick<VirtualList, 'linesPerPage' | 'measureWrap'>): number {
  const { sampledLines, renderedRows } = list.measureWrap();
  return renderedRows > 0 ? (list.linesPerPage * sampledLines) / renderedRows : list.linesPerPage;
}
