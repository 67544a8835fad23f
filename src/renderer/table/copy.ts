/** Copies cells as a block: tabs between cells, line feeds between rows, the values as they stand in the file. */

import { selectCell, selectionRect } from '../../table/selection.ts';
import { placeOfCell } from './cell-place.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import { selectedRows } from './selected-rows.ts';
import type { Selecting } from './selecting.ts';

export function wireTableCopy(page: TablePage, current: CurrentTable, selecting: Selecting): void {
  document.addEventListener('copy', (event) => {
    const table = current.shown;
    const inField = event.target instanceof Element && event.target.matches('input, textarea, select');
    if (!table || event.defaultPrevented || inField) return;
    const selection = selecting.selection ?? selectedText();
    if (!selection) return;
    const rows = selectedRows(page.text.textView, table, selection);
    event.preventDefault();
    const missing = rows.filter(({ cells }) => !cells).length;
    if (missing > 0) page.showStatus(`还有 ${missing} 行未读完，请稍候再复制`);
    else event.clipboardData?.setData('text/plain', rows.map(({ cells }) => cells!.join('\t')).join('\n'));
  });
}

/** The cells over which text is selected; null where that lies inside one cell or outside all of them. */
function selectedText() {
  const text = document.getSelection();
  const [from, to] = [text?.anchorNode, text?.focusNode].map((node) =>
    placeOfCell((node instanceof Element ? node : node?.parentElement) ?? null),
  );
  if (!from || !to) return null;
  const selection = { anchor: from, focus: to };
  const { r0, r1, c0, c1 } = selectionRect(selection);
  if (r0 !== r1 || c0 !== c1) return selection;
  // The page's own copy of a folded cell would take its summary.
  const cell = text!.anchorNode!.parentElement!.closest<HTMLElement>('.cell');
  return cell?.dataset.raw === undefined ? null : selectCell(r0, c0);
}
