/** The elements of the file tree. */

import { shortenableName } from '../file-name.ts';
import type { EntryItem, NoteItem, TreeItem } from './tree.ts';

export function drawItem(item: TreeItem): HTMLElement {
  const row = item.kind === 'note' ? drawNote(item) : drawEntry(item);
  row.style.setProperty('--depth', String(item.depth));
  return row;
}

/**
 * Without the class `ft-row`, a note is passed over by the arrow keys and by the list's click
 * handler.
 */
function drawNote({ text }: NoteItem): HTMLElement {
  return Object.assign(document.createElement('div'), { className: 'ft-note', textContent: text });
}

function drawEntry({ entry, depth, isExpanded, isSelected, query }: EntryItem): HTMLElement {
  const row = document.createElement('div');
  row.className = `ft-row ${entry.type}`;
  row.classList.toggle('expanded', isExpanded);
  row.classList.toggle('sel', isSelected);
  // The list names it as its current row.
  if (isSelected) row.id = 'ft-selected';
  // Clicks and keys get back from the element to its entry through `rel` and `type` alone.
  row.dataset.rel = entry.rel;
  row.dataset.type = entry.type;
  row.title = entry.name;
  row.role = 'treeitem';
  // ARIA levels start at one, depths at zero: an entry at depth 0 is level 1.
  row.ariaLevel = String(depth + 1);
  row.ariaSelected = String(isSelected);
  // On a file the attribute would announce something that can be opened out.
  if (entry.type === 'dir') row.ariaExpanded = String(isExpanded);
  const arrow = Object.assign(document.createElement('span'), { className: 'ft-arrow', textContent: '▸' });
  arrow.ariaHidden = 'true';
  // Only files have the match marked; a folder keeps its shortenable name under a filter, too.
  row.append(
    arrow,
    entry.type === 'file' && query ? markedName(entry.name, query) : shortenableName(entry.name),
  );
  return row;
}

/** `query` in lower case. */
function markedName(name: string, query: string): HTMLElement {
  // Searches the lower-case name but cuts the original, which keeps its capitals: "NOTES.txt" with
  // "te" gives `at` 2 and the parts "NO", "TE" and "S.txt".
  const at = name.toLowerCase().indexOf(query);
  const label = Object.assign(document.createElement('span'), { className: 'ft-match' });
  const hit = Object.assign(document.createElement('mark'), {
    textContent: name.slice(at, at + query.length),
  });
  label.append(name.slice(0, at), hit, name.slice(at + query.length));
  return label;
}
