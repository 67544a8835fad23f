/**
 * Tells the style sheet how the open text parts its paragraphs by itself. Where it does, by indents or by lines that were
 * broken by hand, the page adds no indent and no space of its own.
 */

import { ownParagraphsOf } from '../../../core/paper/own-paragraphs.ts';
import type { TextPage } from './text-page.ts';

export interface OwnParagraphsShown {
  /** To be called before the lines are on the page: they break by it. */
  show(firstLines: readonly string[]): void;
}

export function wireOwnParagraphs({ state, textView, onChange }: TextPage): OwnParagraphsShown {
  const { host, list } = textView;

  function show(firstLines: readonly string[]): void {
    const { filled, isIndented } = ownParagraphsOf(firstLines);
    host.dataset.breaks = filled === null ? 'none' : 'own';
    host.dataset.indents = isIndented ? 'own' : 'none';
    host.style.setProperty('--filled', String(filled));
  }

  // Read in another encoding, the same lines have other lengths.
  onChange(['encoding'], async () => {
    const { file, encoding } = state;
    const isOpened = file?.kind !== 'text' || encoding === file.meta.encoding;
    if (isOpened || textView.viewMode !== 'plain' || textView.filterActive) return;
    const lines = await textView.fetchLinesFor(0, file.meta.firstLines.length);
    if (!lines || encoding !== state.encoding) return;
    show(lines);
    list.setLineHeight(textView.lineHeight);
  });
  return { show };
}
