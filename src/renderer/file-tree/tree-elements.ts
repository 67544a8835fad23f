/** The elements of the file tree. */

import { element } from '../dom/element.ts';
import { shortenableName } from '../shell/file-name.ts';
import type { EntryItem, NoteItem, TreeItem } from './tree.ts';

export function drawItem(item: TreeItem): HTMLElement {
  const row = item.kind === 'note' ? drawNote(item) : drawEntry(item);
  // The depth reaches the stylesheet as a custom property, for notes as well as for entries.
  row.style.setProperty('--depth', String(item.depth));
  return row;
}

function drawNote({ text }: NoteItem): HTMLElement {
  return element('div', { className: 'ft-note' }, text);
}

/** The tree names its selected row by the id. */
export function markSelected(row: HTMLElement, isSelected: boolean): void {
  row.classList.toggle('sel', isSelected);
  row.ariaSelected = String(isSelected);
  // Clearing the id matters as much as setting it: `RowList` unmarks the old row before it marks
  // the next, so the id stays with one row.
  row.id = isSelected ? 'ft-selected' : '';
}

function drawEntry({ entry, depth, position, siblings, isExpanded, query }: EntryItem): HTMLElement {
  // Only part of the list is in the page, so place and set size are given outright instead of
  // being left to count. `depth` starts at 0 and the level at 1: an entry of the root has level 1.
  const row = element(
    'div',
    {
      className: `ft-row ${entry.type}`,
      title: entry.name,
      role: 'treeitem',
      ariaLevel: String(depth + 1),
      ariaPosInSet: String(position),
      ariaSetSize: String(siblings),
      ariaSelected: 'false',
    },
    element('span', { className: 'ft-arrow', ariaHidden: 'true' }, '▸'),
    entry.type === 'file' && query ? markedName(entry.name, query) : shortenableName(entry.name),
  );
  row.classList.toggle('expanded', isExpanded);
  // `RowList` finds the drawn row of the selection by this path.
  row.dataset.rel = entry.rel;
  row.dataset.type = entry.type;
  if (entry.type === 'dir') row.ariaExpanded = String(isExpanded);
  return row;
}

/** `query` in lower case. */
function markedName(name: string, query: string): HTMLElement {
  // Always found, since `itemsIn` keeps only files whose lower-case name includes the query. For
  // "README.md" and "read", `at` is 0: the mark holds "READ" in its own case, and "ME.md" follows.
  const at = name.toLowerCase().indexOf(query);
  const hit = element('mark', {}, name.slice(at, at + query.length));
  return element(
    'span',
    { className: 'ft-match', dir: 'auto' },
    name.slice(0, at),
    hit,
    name.slice(at + query.length),
  );
}
