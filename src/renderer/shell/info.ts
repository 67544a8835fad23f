/**
 * The word beside the window's tools: how the open file is shown, and for a moment what was just set. What lies over the
 * file has the place for itself.
 */

import { elementById } from '../dom/element.ts';
import type { PageState } from './state.ts';

export interface Info {
  show(text: string): void;
  flash(text: string): void;
}

const FLASH_MS = 2400;

export function createInfo(state: Pick<PageState, 'over'>): Info {
  const element = elementById('info');
  let lasting = '';
  let flashing: ReturnType<typeof setTimeout> | undefined;

  function put(text: string, isJustSaid: boolean): void {
    clearTimeout(flashing);
    if (state.over) return;
    element.textContent = text;
    element.classList.toggle('just-said', isJustSaid);
  }

  return {
    show(text) {
      lasting = text;
      put(text, false);
    },
    flash(text) {
      put(text, true);
      flashing = setTimeout(() => put(lasting, false), FLASH_MS);
    },
  };
}
