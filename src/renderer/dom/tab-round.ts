/** Keeps the Tab key within a sheet that lies over the window: behind its last control comes its first, and the reverse. */

const CONTROLS = 'button, input, select, textarea, a[href], [tabindex]';

export function keepTabWithin(sheet: HTMLElement): void {
  sheet.addEventListener('keydown', (press) => {
    if (press.key !== 'Tab' || press.defaultPrevented) return;
    const stops = [...sheet.querySelectorAll<HTMLElement>(CONTROLS)].filter(
      (each) => each.tabIndex >= 0 && !each.matches(':disabled') && each.checkVisibility(),
    );
    const [from, to] = press.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]];
    const isInside = stops.includes(press.target as HTMLElement);
    if (!to || (isInside && press.target !== from)) return;
    press.preventDefault();
    to.focus();
  });
}
