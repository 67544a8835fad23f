/** The arrow keys and Enter in the list of the file tree. Other keys are the window's. */

export interface TreeActions {
  readonly select: (rel: string) => void;
  readonly toggleDir: (rel: string) => void;
  readonly activate: (row: HTMLElement) => void;
}

export function bindTreeKeys(list: HTMLElement, { select, toggleDir, activate }: TreeActions): void {
  list.addEventListener('keydown', (event) => {
    const rows = [...list.querySelectorAll<HTMLElement>('.ft-row')];
    if (rows.length === 0 || event.isComposing) return;
    const now = rows.findIndex((row) => row.classList.contains('sel'));
    const row = rows[Math.max(now, 0)]!;
    const isFolder = row.dataset.type === 'dir';
    const isExpanded = row.classList.contains('expanded');
    const goTo = (at: number) => select(rows[Math.min(Math.max(at, 0), rows.length - 1)]!.dataset.rel!);

    const keys: Readonly<Record<string, () => void>> = {
      ArrowDown: () => goTo(now + 1),
      ArrowUp: () => goTo(now - 1),
      Enter() {
        if (now >= 0) activate(row);
      },
      ArrowRight() {
        if (!isFolder || isExpanded) return goTo(now + 1);
        select(row.dataset.rel!);
        toggleDir(row.dataset.rel!);
      },
      ArrowLeft() {
        if (isExpanded) toggleDir(row.dataset.rel!);
      },
    };
    if (!Object.hasOwn(keys, event.key)) return;
    event.preventDefault();
    keys[event.key]!();
  });
}
