/** Tells in the page that a file takes its time to come: where one is shown, beside it; on an empty paper, in its middle. */

import type { PageBase } from './base.ts';

export const sentenceOfAwaited = (name: string): string => `正在打开「${name}」…`;

export function wireAwaitedFile({ state, onChange, elements, say }: PageBase): void {
  const owner = {};
  const hint = elements['opening-hint'];
  onChange(['awaited'], () => {
    const { awaited, file, over } = state;
    const sentence = awaited === null ? '' : sentenceOfAwaited(awaited);
    hint.textContent = sentence;
    // What lies over a file has sentences of its own, which nobody would take up again.
    if (sentence === '' || (file && !over)) say(owner, sentence);
  });
}
