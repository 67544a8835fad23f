/** The keys of the file tree, in its list and in the field above it. Other keys are the window's. */

export interface TreeActions {
  readonly select: (rel: string) => void;
  readonly toggleDir: (rel: string) => void;
  readonly activate: (row: HTMLElement) => void;
  /** Gives the keyboard back to what is read. */
  readonly leave: () => void;
}

export function bindTreeKeys(
  list: HTMLElement,
  filter: HTMLElement,
  { select, toggleDir, activate, leave }: TreeActions,
): void {
  // Read anew for each key, since every drawing of the tree replaces the rows.
  const rowsOf = () => [...list.querySelectorAll<HTMLElement>('.ft-row')];
  const isSelected = (row: HTMLElement) => row.classList.contains('sel');

  answer(list, (): KeyActions => {
    const rows = rowsOf();
    const now = rows.findIndex(isSelected);
    // With nothing selected `now` is -1 and the first row stands in, while ArrowDown still goes to
    // row 0.
    const row = rows[Math.max(now, 0)];
    if (!row) return { Escape: leave };
    const isFolder = row.dataset.type === 'dir';
    const isExpanded = row.classList.contains('expanded');
    // Stops at both ends: with five rows, ArrowDown on row 4 asks for 5 and stays at 4.
    const goTo = (at: number) => select(rows[Math.min(Math.max(at, 0), rows.length - 1)]!.dataset.rel!);
    return {
      Escape: leave,
      ArrowDown: () => goTo(now + 1),
      ArrowUp: () => goTo(now - 1),
      Enter() {
        // The first row that merely stands in isn't opened.
        if (now >= 0) activate(row);
      },
      ArrowRight() {
        if (!isFolder || isExpanded) return goTo(now + 1);
        // Selects first, as the row may be the one standing in. Drawing replaces it, but its
        // `dataset` can still be read.
        select(row.dataset.rel!);
        toggleDir(row.dataset.rel!);
      },
      ArrowLeft() {
        if (isExpanded) toggleDir(row.dataset.rel!);
      },
    };
  });

  answer(filter, () => ({
    ArrowDown() {
      const rows = rowsOf();
      list.focus();
      if (rows[0] && !rows.some(isSelected)) select(rows[0].dataset.rel!);
    },
    Enter() {
      // Takes the first file in the order shown, passing over folders, whatever is selected.
      const first = rowsOf().find(({ dataset }) => dataset.type === 'file');
      if (first) activate(first);
    },
  }));
}

type KeyActions = Readonly<Record<string, () => void>>;

function answer(element: HTMLElement, keys: () => KeyActions): void {
  element.addEventListener('keydown', (event) => {
    // While an input method composes, Enter and the arrows belong to it.
    if (event.isComposing) return;
    const actions = keys();
    // Keys not listed keep their default, so ArrowLeft still moves the caret in the filter.
    if (!Object.hasOwn(actions, event.key)) return;
    event.preventDefault();
    actions[event.key]!();
  });
}
