/**
 * The panel that lists the window's workspace, one folder at a time. It follows the workspace, and the open file is the one
 * selected.
 */

import { isSameFilePath } from '../../core/project/identity.ts';
import type { DirEntry } from '../../core/project/shown-entries.ts';
import type { FilePage } from '../shell/file-page.ts';
import { focusReading } from '../shell/keys/focus.ts';
import type { Workspace } from '../shell/workspace.ts';
import { TreeFolders } from './read-folders.ts';
import { RowList } from './row-list.ts';
import type { Tree } from './tree.ts';
import { bindTreeKeys } from './tree-keys.ts';

/** Below this inner width, in px, the panel floats over the text instead of taking room from it. */
export const FT_NARROW_PX = 800;

const NAME_WITHOUT_ROOT = '文件';

type TreePage = FilePage & { readonly workspace: Workspace };

export class FileTree {
  readonly #page: TreePage;
  readonly #panel: HTMLElement;
  readonly #list: HTMLElement;
  readonly #rows: RowList;
  readonly #narrow = matchMedia(`(width < ${FT_NARROW_PX}px)`);
  #folders: TreeFolders;
  #shownPath: string | null = null;

  constructor(page: TreePage) {
    const { elements, onChange, commands, state } = page;
    this.#page = page;
    this.#panel = elements['file-tree'];
    this.#list = elements['file-tree-list'];
    this.#rows = new RowList(this.#list);
    this.#folders = this.#foldersOf(null);

    const filter = elements['ft-filter'];
    this.#list.addEventListener('click', ({ target }) => {
      const row = target instanceof Element && target.closest<HTMLElement>('.ft-row');
      const item = row && this.#rows.find(({ rel }) => rel === row.dataset.rel);
      if (item) this.#activate(item.entry);
    });
    bindTreeKeys(this.#list, filter, this.#rows, {
      select: (rel) => this.#select(rel),
      toggleDir: (rel) => this.#folders.toggle(rel),
      activate: (entry) => this.#activate(entry),
      leave: () => (this.#narrow.matches ? this.setFileTree(false) : focusReading(elements.stage)),
    });
    const applyFilter = () => this.#folders.filter(filter.value);
    // Half a word of an input method finds nothing.
    filter.addEventListener('input', (event) => {
      if (!(event as InputEvent).isComposing) applyFilter();
    });
    filter.addEventListener('compositionend', applyFilter);
    elements['ft-close'].addEventListener('click', () => this.setFileTree(false));
    elements['btn-tree'].addEventListener('click', () => this.setFileTree(!state.treeOpen));
    commands.add({
      'read.toggle-tree': () => {
        if (state.project) this.setFileTree(!state.treeOpen);
      },
    });

    // Whoever comes back from another program may have moved files there.
    addEventListener('focus', () => this.#refresh());
    this.#narrow.addEventListener('change', ({ matches }) => {
      if (matches) this.setFileTree(false);
      this.#showAffordances();
    });
    onChange(['project'], () => this.#followWorkspace());
    onChange(['file'], () => void this.#followFile());
  }

  get tree(): Tree {
    return this.#folders.tree;
  }

  setFileTree(open: boolean): void {
    if (!open) this.#readOn();
    this.#panel.hidden = !open;
    this.#page.change({ treeOpen: open });
    this.#showAffordances();
    this.#render();
    this.#showSelection();
    this.#refresh();
  }

  /** Opens or closes the tree by a key: whoever opens it so chooses a file next. */
  toggleByKey(): void {
    this.setFileTree(!this.#page.state.treeOpen);
    if (this.#page.state.treeOpen) this.#list.focus();
  }

  // What it follows

  #foldersOf(root: string | null): TreeFolders {
    const { koviReader } = this.#page;
    return new TreeFolders(root, {
      listDir: (root, rel) => koviReader.project.listDir(root, rel),
      changed: (folders) => {
        if (folders === this.#folders) this.#render();
      },
    });
  }

  #followWorkspace(): void {
    const { elements, state } = this.#page;
    const { project } = state;
    this.#folders = this.#foldersOf(project?.root ?? null);
    elements['ft-filter'].value = '';
    elements['ft-name'].textContent = project?.name ?? NAME_WITHOUT_ROOT;
    this.setFileTree(project?.isChosen === true && !this.#narrow.matches);
  }

  /** A file that is only read again leaves the tree to who is in it. */
  async #followFile(): Promise<void> {
    const path = this.#page.state.file?.path ?? null;
    const isSame = isSameFilePath(path, this.#shownPath);
    this.#shownPath = path;
    if (path === null || isSame) return;
    this.#readOn();
    await this.#page.workspace.followed();
    await this.#reveal(path);
  }

  async #reveal(path: string): Promise<void> {
    if (await this.#folders.reveal(path)) this.#showSelection();
  }

  #refresh(): void {
    if (this.#page.state.treeOpen) void this.#folders.refresh();
  }

  // Rows

  /** A closed tree waits until it opens. */
  #render(): void {
    if (this.#page.state.treeOpen) this.#rows.show(this.tree);
  }

  #select(rel: string): void {
    this.tree.selected = rel;
    this.#showSelection();
  }

  #showSelection(): void {
    if (this.#page.state.treeOpen) this.#rows.select();
  }

  #activate({ rel, type }: DirEntry): void {
    this.#select(rel);
    if (type === 'dir') {
      this.#folders.toggle(rel);
      return;
    }
    void this.#openFile(rel);
    if (this.#narrow.matches) this.setFileTree(false);
  }

  async #openFile(rel: string): Promise<void> {
    const { opening, state } = this.#page;
    const folders = this.#folders;
    // The path under which the main process knows a file of the workspace.
    if (await opening.openByPath(`${folders.tree.root!.replace(/[\\/]+$/, '')}/${rel}`)) {
      this.#readOn();
      return;
    }
    // It may be gone. The file that still shows is the one selected, unless another was chosen meanwhile.
    await folders.refresh();
    const path = state.file?.path;
    if (path && folders.tree.selected === rel) await this.#reveal(path);
  }

  /** Who has chosen a file reads it next: the keys go there with it. */
  #readOn(): void {
    if (this.#panel.contains(document.activeElement)) focusReading(this.#page.elements.stage);
  }

  #showAffordances(): void {
    const { elements, state } = this.#page;
    const toggle = elements['btn-tree'];
    const floats = this.#narrow.matches && state.treeOpen && state.project !== null;
    elements.main.classList.toggle('ft-overlay-host', floats);
    this.#panel.classList.toggle('ft-overlay', floats);
    toggle.hidden = state.project === null;
    toggle.ariaPressed = String(state.treeOpen);
  }
}
