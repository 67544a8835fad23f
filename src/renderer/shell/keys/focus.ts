/** The keyboard belongs to what is read, unless a person puts it elsewhere. */

/** Focuses what shows on the stage: the text, or the document that stands before it. */
export function focusReading(stage: HTMLElement): void {
  const hosts = [...stage.querySelectorAll<HTMLElement>(':scope > [tabindex="0"]')];
  hosts.find((host) => host.checkVisibility({ visibilityProperty: true }))?.focus({ preventScroll: true });
}
