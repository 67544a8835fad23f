/**
 * Controls that belong together are one stop for the Tab key: the arrow keys, Home and End move among them. So a panel of
 * forty buttons takes a person as many presses as it has rows.
 */

const STEPS: Readonly<Record<string, number>> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

const stopsIn = (group: HTMLElement) => [
  ...group.querySelectorAll<HTMLButtonElement>('button:enabled:not([hidden])'),
];

/** Once for each group, also when its controls change later. */
export function joinTabStops(group: HTMLElement): void {
  group.addEventListener('keydown', (press) => {
    if (press.ctrlKey || press.altKey || press.metaKey || press.shiftKey) return;
    const stops = stopsIn(group);
    const now = stops.indexOf(press.target as HTMLButtonElement);
    const step = STEPS[press.key];
    const next =
      step !== undefined
        ? stops[Math.min(Math.max(now + step, 0), stops.length - 1)]
        : press.key === 'Home'
          ? stops[0]
          : press.key === 'End' && stops.at(-1);
    if (now < 0 || !next) return;
    press.preventDefault();
    next.focus();
  });
  group.addEventListener('focusin', ({ target }) => setTabStop(group, target as HTMLElement));
}

/** Where Tab enters the group: at the control that stands for it now, else at the first. */
export function setTabStop(group: HTMLElement, stop: Element | null | undefined): void {
  const stops = stopsIn(group);
  const entry = stops.find((each) => each === stop) ?? stops[0];
  for (const each of stops) each.tabIndex = each === entry ? 0 : -1;
}
