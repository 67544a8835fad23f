/** The context menu of the selected cells. What isn't possible stays in its place, greyed. */

import { withoutReturns } from '../../core/text/line-ends.ts';
import { splitRow } from '../../table/cells.ts';
import { facetKey } from '../../table/facet.ts';
import { type CellPlace, isSelected, isSingleCell, selectCell } from '../../table/selection.ts';
import { element } from '../dom/element.ts';
import { joinTabStops } from '../dom/tab-stop.ts';
import { withKeys } from '../shell/keys/names.ts';
import type { CellEditor } from './cell-editor.ts';
import { cellAt, placeOfCell } from './cell-place.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import type { Editing } from './editing.ts';
import type { TableOrder } from './order.ts';
import type { Selecting } from './selecting.ts';

type Act = 'edit' | 'copy' | 'clear' | 'filter-this';

const ITEMS: readonly (readonly [act: Act, label: string, hint: string] | null)[] = [
  ['edit', '编辑', 'F2'],
  ['copy', '复制', withKeys('Ctrl+C')],
  null,
  ['clear', '清空所选', 'Delete'],
  null,
  ['filter-this', '只看这个值', ''],
];
const FOR_ONE_CELL: readonly string[] = ['edit', 'filter-this'] satisfies readonly Act[];

interface CellActs {
  readonly order: TableOrder;
  readonly selecting: Selecting;
  readonly editing: Editing;
  readonly editor: CellEditor;
}

export function wireCellMenu(
  page: TablePage,
  current: CurrentTable,
  { order, selecting, editing, editor }: CellActs,
): void {
  const { textView } = page.text;
  const menu = element(
    'div',
    { id: 'cell-menu', className: 'ui', role: 'menu' },
    ...ITEMS.map((item) => {
      if (!item) return element('div', { className: 'sep', role: 'separator' });
      const [act, label, hint] = item;
      const shortcut = element('span', { className: 'km', textContent: hint });
      const button = element('button', { type: 'button', role: 'menuitem' }, label, shortcut);
      button.dataset.act = act;
      return button;
    }),
  );
  menu.dataset.wheelOwner = '';
  document.body.append(menu);
  joinTabStops(menu);
  // The cells have the same keys.
  menu.addEventListener('keydown', (press) => press.stopPropagation());

  const isOpen = () => menu.classList.contains('on');
  function close(): void {
    if (menu.contains(document.activeElement)) textView.host.focus({ preventScroll: true });
    menu.classList.remove('on');
  }

  function openAt(x: number, y: number): void {
    const isOne = isSingleCell(selecting.selection);
    for (const button of menu.querySelectorAll('button')) {
      button.disabled = !isOne && FOR_ONE_CELL.includes(button.dataset.act!);
    }
    // It has a size only while it shows.
    menu.classList.add('on');
    const { offsetWidth: width, offsetHeight: height } = menu;
    menu.style.left = `${x + width > innerWidth ? Math.max(0, x - width) : x}px`;
    menu.style.top = `${y + height > innerHeight ? Math.max(0, y - height) : y}px`;
  }

  function showOnlyThis({ row, col }: CellPlace): void {
    const text = textView.lineTextOf(row);
    if (text === null) return;
    const value = splitRow(withoutReturns(text), current.shown!.description.delim)[col] ?? '';
    void order.applyColumnFilter(col, [facetKey(value)]);
  }

  /** The menu key asks for the selected cells, wherever the pointer is. */
  function openByKey(): boolean {
    const { selection } = selecting;
    const cell = selection && cellAt(textView.host, selection.focus);
    if (!cell) return false;
    const { left, bottom } = cell.getBoundingClientRect();
    openAt(left, bottom);
    menu.querySelector<HTMLButtonElement>('button:enabled')!.focus();
    return true;
  }

  textView.host.addEventListener('contextmenu', (event) => {
    if (event.button !== 2 && openByKey()) {
      event.preventDefault();
      return;
    }
    const place = placeOfCell(event.target);
    if (!place || !current.shown) return;
    event.preventDefault();
    const { row, col } = place;
    if (!isSelected(selecting.selection, row, col)) selecting.select(selectCell(row, col));
    openAt(event.clientX, event.clientY);
  });

  menu.addEventListener('click', ({ target }) => {
    const button = target instanceof Element ? target.closest<HTMLButtonElement>('button:enabled') : null;
    const { selection } = selecting;
    if (!button) return;
    close();
    if (!selection) return;
    const acts: Readonly<Record<Act, () => void>> = {
      edit: () => void editor.open(selection.focus),
      copy: () => void document.execCommand('copy'),
      clear: editing.clearSelectedCells,
      'filter-this': () => showOnlyThis(selection.focus),
    };
    acts[button.dataset.act as Act]();
  });
  document.addEventListener(
    'pointerdown',
    ({ target }) => {
      if (!menu.contains(target as Node)) close();
    },
    { capture: true },
  );
  textView.host.addEventListener('scroll', close, { passive: true });
  document.addEventListener(
    'keydown',
    (press) => {
      if (!isOpen() || press.key !== 'Escape') return;
      press.preventDefault();
      press.stopPropagation();
      close();
    },
    { capture: true },
  );
}
