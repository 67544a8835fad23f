/**
 * The header by keys: one stop for Tab, before the cells. Arrows go from button to button, and the table comes along. The
 * header is drawn anew whenever a column comes into view, so the keyboard is led to the same button again. A press of the
 * mouse leaves the keyboard to the cells.
 */

const BUTTON = '[role="button"]';

const buttonsIn = (head: HTMLElement) => [...head.querySelectorAll<HTMLElement>(BUTTON)];

const isSame = (one: HTMLElement, other: HTMLElement) =>
  one.className === other.className && columnOf(one) === columnOf(other);

const columnOf = (button: HTMLElement) => Number(button.closest<HTMLElement>('.cell')!.dataset.col);

/** Draws the header; who was at one of its buttons is there afterwards. */
export function keepHeaderStop(head: HTMLElement, draw: () => void): void {
  const before = buttonsIn(head).find(({ tabIndex }) => tabIndex === 0);
  const hadFocus = before !== undefined && before === document.activeElement;
  draw();
  const buttons = buttonsIn(head);
  const stop = (before && buttons.find((each) => isSame(each, before))) ?? buttons[0];
  if (stop) stop.tabIndex = 0;
  if (hadFocus) stop?.focus({ preventScroll: true });
}

const STEPS: Readonly<Record<string, number>> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

export function wireHeaderKeys(
  head: HTMLElement,
  { showColumn, leave }: { readonly showColumn: (col: number) => void; readonly leave: () => void },
): void {
  head.addEventListener('keydown', (press) => {
    const button = press.target as HTMLElement;
    const { ctrlKey, altKey, metaKey } = press;
    if (!button.matches(BUTTON) || ctrlKey || altKey || metaKey) return;
    const buttons = buttonsIn(head);
    const next = buttons[buttons.indexOf(button) + (STEPS[press.key] ?? 0)];
    if (press.key === 'Enter' || press.key === ' ') button.click();
    else if (press.key === 'Escape') leave();
    else if (!(press.key in STEPS)) return;
    else if (next) {
      next.focus({ preventScroll: true });
      showColumn(columnOf(next));
    }
    press.preventDefault();
  });
  // Who sorts with the mouse reads on with the space bar.
  head.addEventListener('mousedown', (press) => {
    if (!(press.target as HTMLElement).closest(BUTTON)) return;
    press.preventDefault();
    leave();
  });
  head.addEventListener('focusin', ({ target }) => {
    for (const each of buttonsIn(head)) each.tabIndex = each === target ? 0 : -1;
  });
}
