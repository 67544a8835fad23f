/**
 * Tells the style sheet how the open text parts its paragraphs by itself. Where it does, by indents or by lines that were
 * broken by hand, the page adds no indent and no space of its own.
 */

import { ownParagraphsOf } from '../../../core/paper/own-paragraphs.ts';
import type { TextPage } from './text-page.ts';

const MIDDLE_LINES = 200;

export interface OwnParagraphsShown {
  /** To be called before the lines are on the page: they break by it. */
  show(firstLines: readonly string[]): void;
  /** A long book may begin with a list of its chapters, which looks like broken lines: those in its middle tell. */
  linesAreCounted(count: number): void;
}

export function wireOwnParagraphs({ state, textView, onChange }: TextPage): OwnParagraphsShown {
  const { host, list } = textView;
  let isBroken = false;
  /** Only the first lines have told so far. */
  let isGuess = true;

  function show(lines: readonly string[]): void {
    const { filled, isIndented } = ownParagraphsOf(lines);
    isBroken = filled !== null;
    host.dataset.breaks = isBroken ? 'own' : 'none';
    host.dataset.indents = isIndented ? 'own' : 'none';
    host.style.setProperty('--filled', String(filled));
  }

  /** Judges anew by other lines, while the text shows as it stands. */
  async function judge(start: number, count: number): Promise<void> {
    if (textView.viewMode !== 'plain' || textView.filterActive) return;
    const { file, encoding } = state;
    const lines = await textView.fetchLinesFor(start, count);
    if (!lines || file !== state.file || encoding !== state.encoding) return;
    const wasBroken = isBroken;
    show(lines);
    if (isBroken !== wasBroken) list.setLineHeight(textView.lineHeight);
  }

  // Read in another encoding, the same lines have other lengths.
  onChange(['encoding'], () => {
    const { file, encoding } = state;
    if (file?.kind === 'text' && encoding !== file.meta.encoding) void judge(0, file.meta.firstLines.length);
  });
  return {
    show(firstLines) {
      isGuess = true;
      show(firstLines);
    },
    linesAreCounted(count) {
      const isDoubtful = isBroken && isGuess;
      isGuess = false;
      if (isDoubtful) void judge(Math.floor(Math.max(0, count - MIDDLE_LINES) / 2), MIDDLE_LINES);
    },
  };
}
