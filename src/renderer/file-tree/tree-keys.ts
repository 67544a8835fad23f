/** The keys of the file tree, in its list and in the field above it. Other keys are the window's. */

import type { DirEntry } from '../../core/project/shown-entries.ts';
import type { RowList } from './row-list.ts';

export interface TreeActions {
  readonly select: (rel: string) => void;
  readonly toggleDir: (rel: string) => void;
  readonly activate: (entry: DirEntry) => void;
  /** Gives the keyboard back to what is read. */
  readonly leave: () => void;
}

export function bindTreeKeys(
  list: HTMLElement,
  filter: HTMLElement,
  rows: RowList,
  { select, toggleDir, activate, leave }: TreeActions,
): void {
  // The actions are built anew for each key press, so they see the rows and the selection as they
  // are then.
  answer(list, (): KeyActions => {
    const { selected } = rows;
    const current = selected ?? rows.find(() => true);
    if (!current) return { Escape: leave };
    const { entry, isExpanded } = current;
    // Without a selection, either arrow selects the first entry rather than the one beside it. At
    // either end `beside` gives null and the current entry is selected again.
    const step = (by: -1 | 1) => select(((selected && rows.beside(by)) ?? current).entry.rel);
    return {
      Escape: leave,
      ArrowDown: () => step(1),
      ArrowUp: () => step(-1),
      Enter() {
        if (selected) activate(entry);
      },
      ArrowRight() {
        // On an open folder this goes to the row below, its first entry if it has any.
        if (entry.type === 'file' || isExpanded) return step(1);
        select(entry.rel);
        toggleDir(entry.rel);
      },
      ArrowLeft() {
        if (isExpanded) toggleDir(entry.rel);
      },
    };
  });

  answer(filter, () => ({
    ArrowDown() {
      list.focus();
      const first = rows.find(() => true);
      if (first && !rows.selected) select(first.entry.rel);
    },
    Enter() {
      // Folders are passed over, even those listed above the file because they lead to it.
      const first = rows.find(({ type }) => type === 'file');
      if (first) activate(first.entry);
    },
  }));
}

type KeyActions = Readonly<Record<string, () => void>>;

function answer(element: HTMLElement, keys: () => KeyActions): void {
  element.addEventListener('keydown', (event) => {
    // While an input method composes text, Enter and the arrows belong to it and must not open a
    // file or move the selection.
    if (event.isComposing) return;
    const actions = keys();
    // A key without an action keeps its default.
    if (!Object.hasOwn(actions, event.key)) return;
    event.preventDefault();
    actions[event.key]!();
  });
}
