/** The bar at the foot of a table that tells how it is filtered and sorted, and has the button that ends it. */

import { element } from '../dom/element.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import { filterText, sortText } from './rows-in-force.ts';

/** Answers the button. */
export function wireOrderBar(page: TablePage, current: CurrentTable): HTMLButtonElement {
  const text = element('span', { id: 'tvb-text' });
  const clear = element('button', {
    type: 'button',
    id: 'tvb-clear',
    textContent: '全部清除',
    title: '清空全部筛选与排序',
  });
  const bar = element('div', { id: 'table-view-bar', className: 'ui', role: 'status' }, text, clear);
  page.elements.stage.append(bar);

  function refresh(): void {
    const table = current.shown;
    const { rows } = page.text.textView;
    const filters = table ? filterText(table, rows) : '';
    const sort = table && sortText(table, rows);
    const parts = [
      ...(filters ? [`筛选：${filters}`] : []),
      ...(sort ? [`排序：${sort.name} ${sort.direction}`] : []),
    ];
    text.textContent = parts.join(' · ');
    if (parts.length === 0 && bar.contains(document.activeElement)) page.text.textView.host.focus();
    bar.classList.toggle('on', parts.length > 0);
  }
  page.onChange(['options'], refresh);
  current.onChange(refresh);
  current.layer.onOtherRows(refresh);
  return clear;
}
