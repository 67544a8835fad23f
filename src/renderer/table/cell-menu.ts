/** The context menu of the selected cells. What isn't possible stays in its place, greyed. */

import { withoutReturns } from '../../core/text/line-ends.ts';
import { splitRow } from '../../table/cells.ts';
import { facetKey } from '../../table/facet.ts';
import { isSelected, isSingleCell, selectCell } from '../../table/selection.ts';
import { element } from '../dom/element.ts';
import { joinTabStops } from '../dom/tab-stop.ts';
import { withKeys } from '../shell/keys/names.ts';
import type { TableContext } from './tables.ts';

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

export function wireCellMenu(ctx: TableContext): void {
  const { textView, shown } = ctx;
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
    const isOne = isSingleCell(shown()!.selection);
    for (const button of menu.querySelectorAll('button')) {
      button.disabled = !isOne && FOR_ONE_CELL.includes(button.dataset.act!);
    }
    // It has a size only while it shows.
    menu.classList.add('on');
    const { offsetWidth: width, offsetHeight: height } = menu;
    menu.style.left = `${x + width > innerWidth ? Math.max(0, x - width) : x}px`;
    menu.style.top = `${y + height > innerHeight ? Math.max(0, y - height) : y}px`;
  }

  function showOnlyThis(row: number, col: number): void {
    const text = textView.lineTextOf(row);
    if (text === null) return;
    const value = splitRow(withoutReturns(text), shown()!.description.delim)[col] ?? '';
    void ctx.order.applyColumnFilter(col, [facetKey(value)]);
  }

  /** The menu key asks for the selected cells, wherever the pointer is. */
  function openByKey(): boolean {
    const focus = shown()?.selection?.focus;
    const cell = focus && ctx.selecting.cellAt(focus.row, focus.col);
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
    const cell = event.target instanceof Element ? event.target.closest<HTMLElement>('.cell') : null;
    const lineNo = cell?.closest<HTMLElement>('.line')?.dataset.lineNo;
    const table = shown();
    if (!cell || lineNo === undefined || !table) return;
    event.preventDefault();
    const [row, col] = [Number(lineNo), Number(cell.dataset.col)];
    if (!isSelected(table.selection, row, col)) ctx.selecting.select(selectCell(row, col));
    openAt(event.clientX, event.clientY);
  });

  menu.addEventListener('click', ({ target }) => {
    const button = target instanceof Element ? target.closest<HTMLButtonElement>('button:enabled') : null;
    const selection = shown()?.selection;
    if (!button) return;
    close();
    if (!selection) return;
    const { row, col } = selection.focus;
    const acts: Readonly<Record<Act, () => void>> = {
      edit: () => ctx.editing.openEditor(row, col),
      copy: () => void document.execCommand('copy'),
      clear: ctx.editing.clearSelectedCells,
      'filter-this': () => showOnlyThis(row, col),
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
