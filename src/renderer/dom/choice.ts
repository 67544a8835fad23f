/** A row of buttons of which one is chosen: the one control for every setting with a few values. */

import { element } from './element.ts';
import { joinTabStops, setTabStop } from './tab-stop.ts';

export interface Choice {
  readonly element: HTMLElement;
  /** Marks the value; one without a button marks none. */
  show(chosen: string, isAvailable?: boolean): void;
}

export function createChoice(
  label: string,
  values: readonly (readonly [value: string, label: string])[],
  choose: (value: string) => void,
): Choice {
  const buttons = values.map(([value, text]) => {
    const button = element('button', { type: 'button', value, textContent: text });
    button.addEventListener('click', () => choose(value));
    return button;
  });
  const group = element('div', { className: 'choice', role: 'group', ariaLabel: label }, ...buttons);
  joinTabStops(group);
  return {
    element: group,
    show(chosen, isAvailable = true) {
      for (const button of buttons) {
        const isChosen = button.value === chosen;
        button.classList.toggle('on', isChosen);
        button.ariaPressed = String(isChosen);
        button.disabled = !isAvailable;
      }
      setTabStop(
        group,
        buttons.find(({ value }) => value === chosen),
      );
    },
  };
}
