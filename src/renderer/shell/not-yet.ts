/**
 * What the window already has a place for and can't do yet, with the reason a person reads there. An entry goes when its
 * feature comes.
 */

import { element } from '../dom/element.ts';
import type { PageElements } from './elements.ts';

const CANNOT_NARRATE = '这个版本还不能朗读';

/** By the action of the menu item. */
export const ACTIONS_NOT_YET: Readonly<Record<string, string>> = {
  'read.narrate': CANNOT_NARRATE,
  'help.voices': CANNOT_NARRATE,
};

/** By the id of the button or the select. */
const CONTROLS_NOT_YET = {
  'btn-narrate': CANNOT_NARRATE,
  'narration-set-speed': CANNOT_NARRATE,
  'narration-set-speaker': CANNOT_NARRATE,
  'np-pos-clear': CANNOT_NARRATE,
} as const;

/** Greys the controls out. The settings dialog has room to say why; elsewhere the tooltip does. */
export function greyOutNotYet(elements: PageElements): void {
  for (const [id, reason] of Object.entries(CONTROLS_NOT_YET)) {
    const control = elements[id as keyof typeof CONTROLS_NOT_YET];
    control.disabled = true;
    control.title = reason;
    const row = control.closest('.settings-row, .sj-actions');
    if (row && !row.querySelector('.why-not')) row.append(noteOf(reason));
  }
  elements['narration-voices'].append(noteOf(CANNOT_NARRATE));
}

function noteOf(reason: string): HTMLElement {
  return element('span', { className: 'why-not' }, reason);
}
