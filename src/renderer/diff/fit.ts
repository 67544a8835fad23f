/** How much text fits the window. Widths are characters, as the style sheet has them. */

/** Characters of each side where old and new stand beside each other. */
const INLINE_ARROW_SIDE_MAX_CHARS = 240;

const SIGN = 2.4;
const FOLD_COLUMN = 1.6;
const GUTTER_PADDING = 1.2;
const TEXT_PADDING = 0.5;

/** The width of a character of the rows, in px. */
export function characterWidth(host: HTMLElement): number {
  // Without a layout there is nothing to fit.
  return Number.parseFloat(getComputedStyle(host).getPropertyValue('--diff-ch')) || Number.POSITIVE_INFINITY;
}

/** How many characters have room in a pane of the split layout. `digits`: those of the line numbers. */
export function paneCharacters(host: HTMLElement, digits: number, hasFoldColumn: boolean): number {
  const beside = SIGN + (hasFoldColumn ? FOLD_COLUMN : 0);
  const pane = (host.clientWidth / characterWidth(host) - beside) / 2;
  return Math.max(0, Math.floor(pane - digits - GUTTER_PADDING - TEXT_PADDING));
}

/** What numbers, sign and arrow take, in px. */
const BESIDE_TEXTS_PX = 120;
const LEAST_SIDE = 40;

/** How many characters of each side have room where old and new text stand in one row. */
export function sideCharacters(host: HTMLElement, fontSize: number): number {
  const fitting = Math.floor((host.clientWidth - BESIDE_TEXTS_PX) / 2 / (fontSize * 0.6));
  return Math.min(INLINE_ARROW_SIDE_MAX_CHARS, Math.max(LEAST_SIDE, fitting));
}
