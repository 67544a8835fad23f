/** Buttons as the bars of a comparison have them. */

import { element } from '../dom/element.ts';

/** `title` may end with the keys that do the same, in brackets. */
export function createButton(id: string, text: string, title: string, act: () => void): HTMLButtonElement {
  const button = element('button', { type: 'button', id, title }, text);
  // A sign has no name of its own.
  if (text.length === 1) button.ariaLabel = title.replace(/（.*/, '');
  button.addEventListener('click', act);
  return button;
}

/** `act` hears what the person wants; whoever carries it out shows it by `ariaPressed`. */
export function createToggle(
  id: string,
  text: string,
  title: string,
  act: (isOn: boolean) => void,
): HTMLButtonElement {
  const button = createButton(id, text, title, () => act(button.ariaPressed !== 'true'));
  button.ariaPressed = 'false';
  return button;
}
