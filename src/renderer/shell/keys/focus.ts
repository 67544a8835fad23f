/** The keyboard belongs to what is read, unless a person puts it elsewhere. */

const HOSTS = ':is([tabindex="0"], textarea:not([tabindex])):not(.ui *, [role="button"])';

/**
 * Focuses what shows on the stage: the text, the field in which it is edited, or the document before it. While nothing
 * can have the focus, as in a book that is being laid out, nothing has it: the window's keys act all the same.
 */
export function focusReading(stage: HTMLElement): void {
  const hosts = [...stage.querySelectorAll<HTMLElement>(HOSTS)];
  const host = hosts.find(isSeen);
  if (host) host.focus({ preventScroll: true });
  else if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}

/**
 * The same when nobody has the keyboard: after a start, and when what had it is gone or out of sight. A moment later, since
 * others may still put it somewhere, and the browser would lay out the page for it in the middle of a change.
 */
export function focusReadingIfFree(stage: HTMLElement): void {
  setTimeout(() => {
    const { activeElement } = document;
    if (!activeElement || activeElement === document.body || !isSeen(activeElement)) focusReading(stage);
  });
}

/** Leaves a field: for the sheet in which it stands, or for what is read. */
export function leaveField(field: Element, stage: HTMLElement): void {
  const sheet = field.closest<HTMLElement>('[role="dialog"]');
  if (sheet) sheet.focus();
  else focusReading(stage);
}

const isSeen = (element: Element) => element.checkVisibility({ visibilityProperty: true });
