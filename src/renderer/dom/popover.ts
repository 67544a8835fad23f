/**
 * A sheet that opens at a control and floats over the page: it moves nothing. It is the innermost layer, so Escape closes
 * it before anything else hears the key, and the keyboard goes back to where it came from.
 */

export interface Popover {
  /** The control at which it is open. */
  readonly anchor: HTMLElement | null;
  open(anchor: HTMLElement, ...content: readonly (Node | string)[]): void;
  /** May be called at any time. */
  close(): void;
}

/** `sheet` has the attribute `popover` with the value "manual", and its place from the style sheet. */
export function createPopover(sheet: HTMLElement): Popover {
  let anchor: HTMLElement | null = null;
  /** The anchor, or what has the keyboard within it. */
  let cameFrom: HTMLElement | null = null;

  function close(): void {
    if (!anchor) return;
    const from = anchor;
    const hadFocus = sheet.contains(document.activeElement);
    anchor = null;
    from.ariaExpanded = 'false';
    sheet.hidePopover();
    sheet.replaceChildren();
    if (hadFocus) cameFrom?.focus();
  }

  // Before the click does anything: the sheet may open by it.
  document.addEventListener(
    'click',
    (click) => {
      const path = click.composedPath();
      if (anchor && !path.includes(sheet) && !path.includes(anchor)) close();
    },
    { capture: true },
  );
  document.addEventListener(
    'keydown',
    (press) => {
      if (!anchor || press.key !== 'Escape' || press.isComposing) return;
      press.preventDefault();
      press.stopPropagation();
      close();
    },
    { capture: true },
  );

  return {
    get anchor() {
      return anchor;
    },
    open(at, ...content) {
      close();
      anchor = at;
      const { activeElement } = document;
      cameFrom = at.contains(activeElement) ? (activeElement as HTMLElement) : at;
      at.ariaExpanded = 'true';
      sheet.replaceChildren(...content);
      // Tab goes on from there into the sheet.
      sheet.showPopover({ source: cameFrom });
    },
    close,
  };
}
