/**
 * The bar that offers something for the open file: the reading preset to one that reads like a book, more to a table. It
 * offers, and changes nothing by itself.
 */

import type { FileOpenMeta } from '../../../bridge/families/files.ts';
import { domainOf, specOf } from '../../../core/text/domains.ts';
import { suggestPreset } from '../../../core/view/suggestion.ts';
import { elementById } from '../../dom/element.ts';
import { optKey } from '../options/stored-options.ts';
import { readRecord, writeEntry } from '../page-storage.ts';
import type { TextPage } from './text-page.ts';

const SUGGEST_DISMISS_KEY = 'kovi-reader:suggest-dismissed';

export interface Offer {
  readonly text: string;
  readonly reason: string;
  /** What the button says. */
  readonly label: string;
  accept(): void;
  /** The person doesn't want it: it never comes again. */
  dismiss(): void;
}

export interface Suggestion {
  refreshSuggestion(meta: FileOpenMeta): void;
  /** Shows this offer in place of any other. */
  suggest(offer: Offer): void;
  hideSuggestion(): void;
  dismissSuggestion(): void;
}

/** A note of some lines is no long text, however much it reads like one. */
const SHORTEST_BYTES = 500;

export function wireSuggestion(page: TextPage): Suggestion {
  const { state, storage, elements } = page;
  const bar = elements['suggest-bar'];
  let offered: Offer | null = null;

  function hideSuggestion(): void {
    offered = null;
    bar.classList.remove('on');
    elements['opt-btn'].classList.remove('hint');
  }

  function suggest(offer: Offer): void {
    offered = offer;
    elements['suggest-text'].textContent = offer.text;
    elements['suggest-accept'].textContent = offer.label;
    bar.title = offer.reason;
    bar.classList.add('on');
  }

  function dismissSuggestion(): void {
    offered?.dismiss();
    hideSuggestion();
  }

  page.onChange(['preset'], hideSuggestion);
  // Who presses the preset that holds already has chosen, too.
  for (const presets of [elements['view-mode-seg'], elementById('opt-presets')]) {
    presets.addEventListener('click', hideSuggestion);
  }
  elements['suggest-accept'].addEventListener('click', () => offered?.accept());
  elements['suggest-dismiss'].addEventListener('click', dismissSuggestion);

  return {
    suggest,
    hideSuggestion,
    dismissSuggestion,
    refreshSuggestion(meta) {
      hideSuggestion();
      if (meta.bytes < SHORTEST_BYTES || !specOf(domainOf(meta.name)).suggests) return;
      const suggestion = suggestPreset({
        sampleLines: meta.firstLines,
        currentPreset: state.preset,
        dismissed: readRecord(storage, SUGGEST_DISMISS_KEY)[optKey(meta)] === true,
      });
      if (!suggestion) return;
      suggest({
        ...suggestion,
        label: '切到阅读排版',
        accept: () => void page.options.switchPreset('read'),
        dismiss: () => writeEntry(storage, SUGGEST_DISMISS_KEY, optKey(meta), true),
      });
      elements['opt-btn'].classList.add('hint');
    },
  };
}
