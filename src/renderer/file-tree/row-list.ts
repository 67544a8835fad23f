/**
 * The rows of the file tree. Those near the viewport are in the page, and so is the selected one wherever it stands: the
 * tree names it to a screen reader.
 */

import type { DirEntry } from '../../core/project/shown-entries.ts';
import { element } from '../dom/element.ts';
import { VirtualList } from '../virtual-list/virtual-list.ts';
import { type EntryItem, queryOf, type Tree, type TreeItem, treeItems, wordsBelow } from './tree.ts';
import { drawItem, markSelected } from './tree-elements.ts';

const ROW_PX = 26;

export class RowList {
  readonly #list: VirtualList<TreeItem>;
  readonly #words = element('div', { className: 'ft-note' });
  #tree: Tree | null = null;
  #query = '';
  #items: readonly TreeItem[] = [];
  #selected: { readonly at: number; readonly row: HTMLElement } | null = null;
  /** The selected row is to be seen as soon as there is one. */
  #isSought = false;

  constructor(host: HTMLElement) {
    this.#list = new VirtualList<TreeItem>(host, {
      lineHeight: ROW_PX,
      fetchLines: (start, count) => this.#items.slice(start, start + count),
      renderLine: (item, at) => (at === this.#selected?.at ? this.#selected.row : drawItem(item)),
      keepsRows: () => true,
    });
    this.#list.onChange(() => this.#keepSelected());
    host.append(this.#words);
  }

  get selected(): EntryItem | null {
    return this.#selected && (this.#items[this.#selected.at] as EntryItem);
  }

  /** The first entry that fits. */
  find(fits: (entry: DirEntry) => boolean): EntryItem | null {
    const isWanted = (item: TreeItem): item is EntryItem => item.kind === 'entry' && fits(item.entry);
    return this.#items.find(isWanted) ?? null;
  }

  /** The entry above the selected one, or below it. */
  beside(step: -1 | 1): EntryItem | null {
    let at = (this.#selected?.at ?? 0) + step;
    while (this.#items[at]?.kind === 'note') at += step;
    return (this.#items[at] as EntryItem | undefined) ?? null;
  }

  /** Draws anew what is in sight. Another tree and what a filter finds begin with their first rows. */
  show(tree: Tree): void {
    const query = queryOf(tree);
    if (tree !== this.#tree || query !== this.#query) {
      this.#list.reset();
      this.#isSought = query === '';
    }
    this.#tree = tree;
    this.#query = query;
    this.#items = treeItems(tree);
    this.#words.textContent = wordsBelow(tree, this.#items.length);
    this.#unmark();
    this.#list.setTotalLines(this.#items.length);
    this.#mark();
    if (this.#isSought) this.#bringIntoSight();
  }

  /** The tree has selected another row, which comes into sight. No other row changes. */
  select(): void {
    this.#unmark();
    this.#mark();
    this.#bringIntoSight();
  }

  /** Moves by whole rows, and no further than it takes. */
  #bringIntoSight(): void {
    this.#isSought = this.#selected === null;
    if (!this.#selected) return;
    const { at } = this.#selected;
    const { currentLine, linesPerPage } = this.#list;
    const isCut = this.#list.pixelsAbove(currentLine) > 0;
    if (at < currentLine || (at === currentLine && isCut)) void this.#list.gotoLine(at);
    else if (at >= currentLine + linesPerPage) void this.#list.gotoLine(at - linesPerPage + 1);
  }

  #mark(): void {
    const rel = this.#tree?.selected;
    const at = this.#items.findIndex((item) => item.kind === 'entry' && item.entry.rel === rel);
    if (at < 0) return;
    const drawn = [...this.#list.win.children] as HTMLElement[];
    const row = drawn.find(({ dataset }) => dataset.rel === rel) ?? drawItem(this.#items[at]!);
    markSelected(row, true);
    row.style.top = `${at * ROW_PX}px`;
    this.#selected = { at, row };
    this.#keepSelected();
  }

  #unmark(): void {
    if (!this.#selected) return;
    const { row } = this.#selected;
    this.#selected = null;
    markSelected(row, false);
    if (row.parentElement !== this.#list.win) row.remove();
  }

  /** Beside the window of drawn rows, it stands where it would in a list that is drawn whole. */
  #keepSelected(): void {
    if (this.#selected && !this.#selected.row.isConnected) this.#list.win.after(this.#selected.row);
  }
}
