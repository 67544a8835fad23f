/**
 * Moves both panes of the split layout sideways together, so that the same column of the two files stays on one line of
 * sight. Their own scroll bar stands below the rows, and one style property moves every row that is drawn.
 */

export interface Sideways {
  /** Takes in how wide the drawn rows are. The range only grows: it must not shrink under a person who scrolls down. */
  measure(rows: HTMLElement): void;
  reset(): void;
}

export function createSideways(
  host: HTMLElement,
  bar: HTMLElement,
  isSplit: () => boolean,
  onShift: () => void,
): Sideways {
  const fill = bar.firstElementChild as HTMLElement;
  let shift = 0;
  let range = 0;

  function apply(): void {
    const wanted = Math.round(bar.scrollLeft);
    if (wanted === shift) return;
    shift = wanted;
    host.style.setProperty('--diff-hshift', `${-shift}px`);
    onShift();
  }

  bar.addEventListener('scroll', apply, { passive: true });
  host.addEventListener(
    'wheel',
    (event) => {
      const { deltaX, deltaY, shiftKey } = event;
      const step = Math.abs(deltaX) > Math.abs(deltaY) ? deltaX : shiftKey ? deltaY : 0;
      if (!isSplit() || step === 0) return;
      const before = bar.scrollLeft;
      bar.scrollLeft += step;
      if (bar.scrollLeft !== before) event.preventDefault();
    },
    { passive: false },
  );

  return {
    measure(rows) {
      if (!isSplit()) return;
      for (const body of rows.querySelectorAll('.diff-side > .diff-line-body')) {
        const beyond = body.getBoundingClientRect().right - body.parentElement!.getBoundingClientRect().right;
        if (beyond > 0) range = Math.max(range, shift + Math.ceil(beyond));
      }
      fill.style.width = `${bar.clientWidth + range}px`;
      apply();
    },
    reset() {
      range = 0;
      fill.style.width = '';
      bar.scrollLeft = 0;
      apply();
    },
  };
}
