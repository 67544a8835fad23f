/**
 * The panel that lists the window's workspace, one folder at a time. It follows the workspace that the main process keeps:
 * a file opened elsewhere moves it, and the open file is the one selected.
 */

import { isSameFilePath } from '../../core/project/identity.ts';
import type { DirListing } from '../../core/project/listing.ts';
import { relativeInProject } from '../../core/project/paths.ts';
import { lastPartOf } from './file-name.ts';
import type { FilePage } from './file-page.ts';
import { drawItem } from './file-tree/draw.ts';
import { bindTreeKeys } from './file-tree/keys.ts';
import { scanForFilter } from './file-tree/scan.ts';
import { createTree, queryOf, type Tree, treeItems } from './file-tree/tree.ts';
import { focusReading } from './keys/focus.ts';

export interface FileTree {
  /** Null for no root. Also makes it the window's project. */
  ftSetRoot(root: string | null, name?: string | null, options?: { readonly expand?: boolean }): void;
  setFileTree(open: boolean): void;
  /** By a key: whoever opens it chooses a file next. */
  toggleByKey(): void;
  syncWorkspaceRoot(): Promise<void>;
}

/** Below this inner width, in px, the panel floats over the text instead of taking room from it. */
export const FT_NARROW_PX = 800;

const NAME_WITHOUT_ROOT = '文件';

export function wireFileTree(page: FilePage): FileTree {
  const { state, elements, koviReader } = page;
  const panel = elements['file-tree'];
  const list = elements['file-tree-list'];
  const filter = elements['ft-filter'];
  const toggle = elements['btn-tree'];
  let tree = createTree(null);
  let workspaceSyncVersion = 0;
  let filterScanJob = 0;

  const narrow = matchMedia(`(width < ${FT_NARROW_PX}px)`);
  const isNarrow = () => narrow.matches;

  // Listings

  const listDir = (of: Tree, rel: string) =>
    koviReader.project.listDir(of.root, rel).catch((): DirListing => ({ status: 'error', entries: [] }));

  /** One that is there is asked for again only by `refresh`, whatever it says. */
  async function fetchDir(of: Tree, rel: string): Promise<DirListing> {
    const known = of.loaded.get(rel);
    if (known) return known;
    const listing = await listDir(of, rel);
    of.loaded.set(rel, listing);
    return listing;
  }

  /**
   * Other programs may have changed the folders. Those that show are read again, all others when they are opened. Rows
   * are drawn anew only for a change: a click that has begun on one still ends there.
   */
  async function refresh(): Promise<void> {
    const of = tree;
    if (!state.treeOpen || !of.loaded.has('')) return;
    const old = [...of.loaded.keys()];
    const folders = ['', ...of.expanded].filter((rel) => of.loaded.has(rel));
    const before = JSON.stringify(folders.map((rel) => of.loaded.get(rel)));
    const listings = await Promise.all(folders.map((rel) => listDir(of, rel)));
    const isChanged = JSON.stringify(listings) !== before;
    // What a filter has found stands in folders that nobody has opened.
    if (of !== tree || (!isChanged && queryOf(of) !== '')) return;
    for (const rel of old) of.loaded.delete(rel);
    folders.forEach((rel, i) => void of.loaded.set(rel, listings[i]!));
    if (isChanged) applyFilter();
  }

  async function loadDir(rel: string): Promise<void> {
    const of = tree;
    render();
    await fetchDir(of, rel);
    if (of === tree) render();
  }

  // Rows

  /** A closed tree waits until it opens: a folder of thousands would be drawn anew with every file. */
  function render(): void {
    if (!state.treeOpen) return;
    list.replaceChildren(...treeItems(tree).map(drawItem));
  }

  function select(rel: string): void {
    tree.selected = rel;
    render();
    showSelected();
  }

  const showSelected = () => list.querySelector('.sel')?.scrollIntoView({ block: 'nearest' });

  function toggleDir(rel: string): void {
    if (tree.expanded.delete(rel)) render();
    else {
      tree.expanded.add(rel);
      void loadDir(rel);
    }
  }

  /** The path under which the main process knows a file of the workspace. */
  function pathOf(rel: string): string {
    const { project } = state;
    return project ? `${project.root.replace(/[\\/]+$/, '')}/${rel}` : rel;
  }

  function activate(row: HTMLElement): void {
    const { rel, type } = row.dataset;
    tree.selected = rel!;
    if (type === 'dir') {
      toggleDir(rel!);
      return;
    }
    render();
    void openFile(rel!);
    if (isNarrow()) setFileTree(false);
  }

  async function openFile(rel: string): Promise<void> {
    if (await page.opening.openByPath(pathOf(rel))) {
      readOn();
      return;
    }
    // It may be gone. The file that still shows is the one selected, unless another was chosen meanwhile.
    await refresh();
    const path = state.file?.path;
    if (path && tree.selected === rel) await reveal(path);
  }

  /** Who has chosen a file reads it next: the keys go there with it. */
  function readOn(): void {
    if (panel.contains(document.activeElement)) focusReading(elements.stage);
  }

  async function reveal(path: string): Promise<void> {
    const of = tree;
    const rel = of.root === null ? null : relativeInProject(of.root, path);
    if (!rel) return;
    const folders = rel.split('/').slice(0, -1);
    for (let depth = 1; depth <= folders.length; depth++) {
      const folder = folders.slice(0, depth).join('/');
      of.expanded.add(folder);
      await fetchDir(of, folder);
    }
    if (of === tree) select(rel);
  }

  // The panel

  function setFileTree(open: boolean): void {
    if (!open) readOn();
    panel.hidden = !open;
    page.change({ treeOpen: open });
    showAffordances();
    render();
    showSelected();
    void refresh();
  }

  function toggleByKey(): void {
    setFileTree(!state.treeOpen);
    if (state.treeOpen) list.focus();
  }

  function showAffordances(): void {
    const floats = isNarrow() && state.treeOpen && tree.root !== null;
    elements.main.classList.toggle('ft-overlay-host', floats);
    panel.classList.toggle('ft-overlay', floats);
    toggle.hidden = tree.root === null;
    toggle.ariaPressed = String(state.treeOpen);
  }

  function ftSetRoot(
    root: string | null,
    name: string | null = null,
    options: { readonly expand?: boolean } = {},
  ): void {
    tree = createTree(root);
    filter.value = '';
    elements['ft-name'].textContent = name ?? NAME_WITHOUT_ROOT;
    page.change({ project: root === null ? null : { root, name: name ?? lastPartOf(root) } });
    page.options.invalidateViewCache();
    setFileTree(options.expand === true && !isNarrow());
    if (root !== null) void loadDir('');
  }

  async function syncWorkspaceRoot(): Promise<void> {
    const version = ++workspaceSyncVersion;
    const info = await koviReader.project.info().catch(() => null);
    if (version !== workspaceSyncVersion || !info?.root) return;
    if (!isSameFilePath(info.root, state.project?.root)) ftSetRoot(info.root, info.name);
  }

  list.addEventListener('click', ({ target }) => {
    const row = target instanceof Element && target.closest<HTMLElement>('.ft-row');
    if (row) activate(row);
  });
  bindTreeKeys(list, filter, {
    select,
    toggleDir,
    activate,
    leave: () => (isNarrow() ? setFileTree(false) : focusReading(elements.stage)),
  });

  function applyFilter(): void {
    const of = tree;
    const job = ++filterScanJob;
    of.filter = filter.value;
    void scanForFilter(of, {
      fetchDir: (rel) => fetchDir(of, rel),
      isWanted: () => of === tree && job === filterScanJob,
      onProgress: render,
    });
  }
  // Half a word of an input method finds nothing.
  filter.addEventListener('input', (event) => {
    if (!(event as InputEvent).isComposing) applyFilter();
  });
  filter.addEventListener('compositionend', applyFilter);
  elements['ft-close'].addEventListener('click', () => setFileTree(false));
  toggle.addEventListener('click', () => setFileTree(!state.treeOpen));

  // Whoever comes back from another program may have moved files there.
  addEventListener('focus', () => void refresh());

  let wasNarrow = isNarrow();
  addEventListener('resize', () => {
    if (isNarrow() && !wasNarrow) setFileTree(false);
    wasNarrow = isNarrow();
    showAffordances();
  });

  let shownPath: string | null = null;
  /** An open may have moved the workspace. A file that is only read again leaves the tree to who is in it. */
  page.onChange(['file'], async () => {
    const path = state.file?.path ?? null;
    const isSame = isSameFilePath(path, shownPath);
    shownPath = path;
    if (path === null || isSame) return;
    readOn();
    await syncWorkspaceRoot();
    await reveal(path);
  });
  page.commands.add({
    'read.toggle-tree'() {
      if (state.project) setFileTree(!state.treeOpen);
    },
  });

  return { ftSetRoot, setFileTree, toggleByKey, syncWorkspaceRoot };
}
