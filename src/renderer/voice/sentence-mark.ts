/**
 * Keeps the sentence that is heard marked and in view. The views build their text anew while it scrolls, so the mark is
 * laid over it again after every such change; it changes no text itself.
 */

import type { SpeechUnit } from '../../core/speech/source.ts';
import type { Narrated } from './narrated.ts';

export interface SentenceMark {
  /** From now on sentences are shown there. */
  follow(narrated: Narrated): void;
  show(unit: SpeechUnit | null): void;
}

const NAME = 'narrating';
const REVEAL_TRIES = 20;

export function createSentenceMark(): SentenceMark {
  let narrated: Narrated | null = null;
  let shown: SpeechUnit | null = null;
  /** Lines that are still being read can't be shown yet. */
  let triesLeft = 0;
  let frame = 0;
  const changes = new MutationObserver(() => {
    frame ||= requestAnimationFrame(draw);
  });

  function draw(): void {
    cancelAnimationFrame(frame);
    frame = 0;
    if (!narrated) return;
    if (shown && triesLeft > 0) triesLeft = narrated.reveal(shown) ? 0 : triesLeft - 1;
    CSS.highlights.set(NAME, new Highlight(...narrated.mark(shown)));
  }

  return {
    follow(next) {
      narrated = next;
      draw();
    },
    show(unit) {
      shown = unit;
      triesLeft = REVEAL_TRIES;
      changes.disconnect();
      draw();
      // Rows that come and go, not the marks on them.
      if (unit && narrated) changes.observe(narrated.host, { childList: true, subtree: true });
    },
  };
}
