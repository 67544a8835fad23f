/**
 * Keeps the sentence that is heard marked and in view. The views build their text anew while it scrolls, so the mark is
 * laid over it again after every such change; it changes no text itself.
 */

import type { SpeechUnit } from '../../core/voice/source.ts';
import { BEFORE_WORDS } from '../../core/voice/speakable.ts';
import type { Box, Narrated } from './narrated.ts';

export interface SentenceMark {
  /** From now on sentences are shown there. */
  follow(narrated: Narrated): void;
  show(unit: SpeechUnit | null): void;
  /** How much of the sentence stands on the page that shows its beginning, from 0 to 1. */
  shareOnPage(): number;
  /** The voice has come to the end of the page, and the sentence goes on overleaf. */
  turnPage(): void;
  /** The person has asked for the next sentence, wherever they look. */
  expect(): void;
}

const NAME = 'narrating';
const REVEAL_TRIES = 20;
/** Who has turned to another place than the sentence heard is left there, until nothing was pressed or scrolled for so long. */
const LOOKING_MS = 8000;

export function createSentenceMark(): SentenceMark {
  let narrated: Narrated | null = null;
  let shown: SpeechUnit | null = null;
  /** Lines that are still being read can't be shown yet. */
  let triesLeft = 0;
  let frame = 0;
  let lastTurn = Number.NEGATIVE_INFINITY;
  for (const type of ['wheel', 'keydown', 'pointerdown']) {
    const turn = () => {
      lastTurn = performance.now();
    };
    addEventListener(type, turn, { capture: true, passive: true });
  }
  const changes = new MutationObserver(() => {
    frame ||= requestAnimationFrame(draw);
  });

  function draw(): void {
    cancelAnimationFrame(frame);
    frame = 0;
    if (!narrated) return;
    if (shown && triesLeft > 0) triesLeft = narrated.reveal(shown) ? 0 : triesLeft - 1;
    CSS.highlights.set(NAME, new Highlight(...narrated.mark(shown).map(fromFirstWord)));
  }

  function isLookingElsewhere(): boolean {
    if (!narrated || !shown || performance.now() - lastTurn > LOOKING_MS) return false;
    const area = narrated.area();
    const boxes = narrated.mark(shown).flatMap((sentence) => [...fromFirstWord(sentence).getClientRects()]);
    return !boxes.some((box) => meets(area, box));
  }

  return {
    shareOnPage: () => (shown && narrated?.shareOnPage?.(shown)) ?? 1,
    turnPage() {
      if (shown && !isLookingElsewhere()) narrated?.revealEnd?.(shown);
    },
    expect() {
      lastTurn = Number.NEGATIVE_INFINITY;
    },
    follow(next) {
      narrated = next;
      draw();
    },
    show(unit) {
      triesLeft = isLookingElsewhere() ? 0 : REVEAL_TRIES;
      shown = unit;
      changes.disconnect();
      draw();
      // Rows that come and go, not the marks on them.
      if (unit && narrated) changes.observe(narrated.host, { childList: true, subtree: true });
    },
  };
}

/** A sentence without the blanks before it, and what closes the sentence before. */
export function fromFirstWord(sentence: Range): Range {
  const { startContainer: text, startOffset } = sentence;
  if (text instanceof Text) {
    const [before] = BEFORE_WORDS.exec(text.data.slice(startOffset))!;
    sentence.setStart(text, startOffset + before.length);
  }
  return sentence;
}

const meets = (a: Box, b: DOMRect): boolean =>
  b.width > 0 && b.left < a.right && b.right > a.left && b.top < a.bottom && b.bottom > a.top;
