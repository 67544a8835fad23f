/** Tells that a file takes its time to come: in the title, or in the middle of an empty paper. Who listens hears it. */

import type { PageBase } from './base.ts';

export const sentenceOfAwaited = (name: string): string => `正在打开「${name}」…`;

export function wireAwaitedFile({ state, onChange, elements, tellListener }: PageBase): void {
  onChange(['awaited'], () => {
    const sentence = state.awaited === null ? '' : sentenceOfAwaited(state.awaited);
    elements['opening-hint'].textContent = sentence;
    if (sentence !== '') tellListener(sentence);
  });
}
