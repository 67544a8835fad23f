/** The bar that offers the reading preset for a file that reads like a book. It offers, and changes nothing by itself. */

import type { FileOpenMeta } from '../../../bridge/families/files.ts';
import { domainOf, specOf } from '../../../core/text/domains.ts';
import { suggestPreset } from '../../../core/view/suggestion.ts';
import { optKey } from '../options/memory.ts';
import { readRecord, writeEntry } from '../page-storage.ts';
import type { TextPage } from './text-page.ts';

export const SUGGEST_DISMISS_KEY = 'kovi-reader:suggest-dismissed';

export interface Suggestion {
  refreshSuggestion(meta: FileOpenMeta): void;
  hideSuggestion(): void;
  /** The file never gets it again. */
  dismissSuggestion(): void;
}

export function wireSuggestion(page: TextPage): Suggestion {
  const { state, storage, elements } = page;
  const bar = elements['suggest-bar'];

  function hideSuggestion(): void {
    bar.classList.remove('on');
    elements['opt-btn'].classList.remove('hint');
  }

  function dismissSuggestion(): void {
    if (state.file?.kind === 'text') writeEntry(storage, SUGGEST_DISMISS_KEY, optKey(state.file), true);
    hideSuggestion();
  }

  page.onChange(['preset'], hideSuggestion);
  elements['suggest-accept'].addEventListener('click', () => void page.options.switchPreset('read'));
  elements['suggest-dismiss'].addEventListener('click', dismissSuggestion);

  return {
    hideSuggestion,
    dismissSuggestion,
    refreshSuggestion(meta) {
      hideSuggestion();
      if (!specOf(domainOf(meta.name)).suggests) return;
      const { show, text, reason } = suggestPreset({
        sampleLines: meta.firstLines,
        currentPreset: state.preset,
        dismissed: readRecord(storage, SUGGEST_DISMISS_KEY)[optKey(meta)] === true,
      });
      if (!show) return;
      elements['suggest-text'].textContent = text;
      bar.title = reason;
      bar.classList.add('on');
      elements['opt-btn'].classList.add('hint');
    },
  };
}
