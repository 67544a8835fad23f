/** What a click on a cell shows beyond its text: the structure of a folded one, the table that a reference leads to. */

import { parseBy, specName } from '../../table/grammar.ts';
import { element } from '../dom/element.ts';
import { createPopover } from '../dom/popover.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import { renderExpanded } from './folded.ts';
import { columnLabel, type OpenTable, specOf } from './open-table.ts';
import { jumpToReference } from './reference-jump.ts';
import type { Selecting } from './selecting.ts';

export interface CellSheet {
  close(): void;
  isOpen(): boolean;
}

export function createCellSheet(page: TablePage, current: CurrentTable, selecting: Selecting): CellSheet {
  const sheet = element('div', {
    id: 'cell-popover',
    className: 'ui table-sheet',
    popover: 'manual',
    role: 'dialog',
    ariaLabel: '单元格的内容',
  });
  sheet.dataset.wheelOwner = '';
  document.body.append(sheet);
  const popover = createPopover(sheet);
  const { host } = page.text.textView;

  function open(table: OpenTable, cell: HTMLElement): void {
    const col = Number(cell.dataset.col);
    const raw = cell.dataset.raw ?? cell.textContent;
    const spec = specOf(table, col);
    const parsed = spec && parseBy(spec, raw);
    popover.open(
      cell,
      element(
        'h2',
        { className: 'pop-head' },
        columnLabel(table, col),
        element('span', { className: 'pop-spec', textContent: spec ? specName(spec) : '未识别结构' }),
      ),
      element('p', { className: 'pop-raw', textContent: raw }),
      ...(parsed?.ok ? [renderExpanded(spec!, parsed.v)] : []),
    );
  }

  host.addEventListener('click', (click) => {
    const cell = click.target instanceof Element ? click.target.closest<HTMLElement>('.cell') : null;
    const table = current.shown;
    const isOpenHere = popover.anchor === cell;
    popover.close();
    if (!cell || !table) return;
    if ((click.ctrlKey || click.metaKey) && cell.matches('.cell-ref')) {
      click.preventDefault();
      void jumpToReference(page, current, selecting, cell);
    } else if (cell.matches('.cell-expandable') && !isOpenHere) open(table, cell);
  });
  host.addEventListener('scroll', popover.close, { passive: true });
  return { close: popover.close, isOpen: () => popover.anchor !== null };
}
