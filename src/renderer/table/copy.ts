/**
 * Copies cells as a block: tabs between cells, line feeds between rows, the values as they stand in the file. They come from
 * the lines, since the page holds only the cells near the view, and folded ones show something else.
 */

import { selectCell, selectionRect } from '../../table/selection.ts';
import { selectedRows } from './selecting.ts';
import type { TableContext } from './tables.ts';

export function wireTableCopy(ctx: TableContext): void {
  document.addEventListener('copy', (event) => {
    const table = ctx.shown();
    const inField = event.target instanceof Element && event.target.matches('input, textarea, select');
    if (!table || event.defaultPrevented || inField) return;
    const selection = table.selection ?? selectedText();
    if (!selection) return;
    const rows = selectedRows(ctx, { ...table, selection });
    event.preventDefault();
    const missing = rows.filter(({ cells }) => !cells).length;
    if (missing > 0) ctx.showStatus(`还有 ${missing} 行未读完，请稍候再复制`);
    else event.clipboardData?.setData('text/plain', rows.map(({ cells }) => cells!.join('\t')).join('\n'));
  });
}

/** The cells over which text is selected; null where that lies inside one cell or outside all of them. */
function selectedText() {
  const text = document.getSelection();
  const [from, to] = [text?.anchorNode, text?.focusNode].map((node) => {
    const cell = (node instanceof Element ? node : node?.parentElement)?.closest<HTMLElement>(
      '#text-view .cell',
    );
    const row = cell?.closest<HTMLElement>('.line')?.dataset.lineNo;
    return cell && row !== undefined ? { row: Number(row), col: Number(cell.dataset.col) } : null;
  });
  if (!from || !to) return null;
  const selection = { anchor: from, focus: to };
  const { r0, r1, c0, c1 } = selectionRect(selection);
  if (r0 !== r1 || c0 !== c1) return selection;
  // The page's own copy of a folded cell would take its summary.
  const cell = text!.anchorNode!.parentElement!.closest<HTMLElement>('.cell');
  return cell?.dataset.raw === undefined ? null : selectCell(r0, c0);
}
