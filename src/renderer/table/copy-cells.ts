/**
 * Copies cells as a block: tabs between cells, line feeds between rows, the values as they stand in the file. Never a part of
 * them: what is not at hand is read first. Text that a person has marked beside the cells, as in a sheet, goes before them.
 */

import { messageOf } from '../../core/app/faults.ts';
import { selectCell, selectionRect } from '../../table/selection.ts';
import { copyLater } from '../dom/clipboard.ts';
import { placeOfCell } from './cell-place.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import { areRead, type ReadRow, readSelectedRows, selectedRows } from './selected-rows.ts';
import type { Selecting } from './selecting.ts';

export function wireTableCopy(page: TablePage, current: CurrentTable, selecting: Selecting): void {
  const { textView } = page.text;
  document.addEventListener('copy', (event) => {
    const table = current.shown;
    const inField = event.target instanceof Element && event.target.matches('input, textarea, select');
    if (!table || event.defaultPrevented || inField || isTextMarkedBeside(textView.host)) return;
    const selection = selecting.selection ?? selectedText();
    if (!selection) return;
    event.preventDefault();
    const rows = selectedRows(textView, table, selection);
    if (areRead(rows)) {
      event.clipboardData?.setData('text/plain', blockOf(rows));
      return;
    }
    const read = textView.keepCacheDuring(() => readSelectedRows(textView, table, selection));
    copyLater(read.then(blockOf)).catch((error) => page.showStatus(`复制失败：${messageOf(error)}`));
  });
}

const blockOf = (rows: readonly ReadRow[]) => rows.map(({ cells }) => cells.join('\t')).join('\n');

function isTextMarkedBeside(host: HTMLElement): boolean {
  const text = document.getSelection();
  return text !== null && !text.isCollapsed && !text.containsNode(host, true);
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
