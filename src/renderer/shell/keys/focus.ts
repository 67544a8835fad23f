/** The keyboard belongs to what is read, unless a person puts it elsewhere. */

const HOSTS = ':is([tabindex="0"], textarea:not([tabindex])):not(.ui *)';

/**
 * Focuses what shows on the stage: the text, the field in which it is edited, or the document before it. While nothing
 * can have the focus, as in a book that is being laid out, nothing has it: the window's keys act all the same.
 */
export function focusReading(stage: HTMLElement): void {
  const hosts = [...stage.querySelectorAll<HTMLElement>(HOSTS)];
  const host = hosts.find((each) => each.checkVisibility({ visibilityProperty: true }));
  if (host) host.focus({ preventScroll: true });
  else if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}
