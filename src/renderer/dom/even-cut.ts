/**
 * Closes the gap behind "…" where a text gives way to what follows it: the browser cuts whole characters, and what is left
 * of the next one stays empty. Shared out among the characters that show, nobody sees it.
 */

/** What rounding may take: with too little room, one character more would go. */
const SLACK_PX = 0.5;

interface Setting {
  readonly letterSpacing: string;
  /** The width without the spacing, so that the room stays what it was. */
  readonly width: string;
}

const PLAIN: Setting = { letterSpacing: '', width: '' };

let watching: ResizeObserver | undefined;

/** The first child of the element is what gives way, and holds only text. */
export function closeCutGap(element: HTMLElement): void {
  watching ??= new ResizeObserver((entries) => {
    // All are read before any is set: each change costs a layout.
    const texts = entries.map(({ target }) => target.firstElementChild as HTMLElement);
    for (const { style } of texts) Object.assign(style, PLAIN);
    const settings = texts.map(settingOf);
    for (const [at, { style }] of texts.entries()) Object.assign(style, settings[at]);
  });
  watching.observe(element);
}

function settingOf(text: HTMLElement): Setting {
  const content = text.firstChild;
  if (!(content instanceof Text) || text.scrollWidth <= text.clientWidth) return PLAIN;
  const range = document.createRange();
  const widthOf = (length: number) => {
    range.setStart(content, 0);
    range.setEnd(content, length);
    return range.getBoundingClientRect().width;
  };
  const room = text.getBoundingClientRect().width - ellipsisWidth(text);
  let [shown, beyond] = [0, content.length];
  while (beyond - shown > 1) {
    const middle = (shown + beyond) >> 1;
    if (widthOf(middle) <= room) shown = middle;
    else beyond = middle;
  }
  const gap = Math.max(0, room - widthOf(shown) - SLACK_PX);
  // "…" is set as the characters are.
  return { letterSpacing: `${gap / (shown + 1)}px`, width: `${widthOf(content.length)}px` };
}

const ellipses = new Map<string, number>();

function ellipsisWidth(text: HTMLElement): number {
  const { fontWeight, fontSize, fontFamily } = getComputedStyle(text);
  const font = `${fontWeight} ${fontSize} ${fontFamily}`;
  let width = ellipses.get(font);
  if (width === undefined) {
    const context = new OffscreenCanvas(0, 0).getContext('2d')!;
    context.font = font;
    width = context.measureText('…').width;
    ellipses.set(font, width);
  }
  return width;
}
