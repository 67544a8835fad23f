/** The thin bar under what is read aloud: the sentence heard, and what can be done. It shows as long as it has to say something. */

import { elementById } from '../dom/element.ts';
import { NARRATE_STATE, type NarrateState } from './narration-controller.ts';

export interface NarrationBar {
  show(state: NarrateState): void;
  /** The sentence heard. */
  say(text: string): void;
  /** A word to the person, which may be pressed; outside of reading it goes by itself. */
  hint(text: string, press?: () => void): void;
  describe(meta: string): void;
}

export type BarActions = Readonly<Record<'prev' | 'play' | 'next' | 'stop' | 'choose', () => void>>;

const HINT_MS = 8000;

/** `choose` leads to the choice of speed and voice. */
export function createNarrationBar({ choose, ...actions }: BarActions): NarrationBar {
  const bar = elementById('narration-bar');
  const current = elementById('narration-current');
  const meta = elementById('narration-meta');
  const toggle = elementById('btn-narrate');
  const play = bar.querySelector<HTMLButtonElement>('[data-act="play"]')!;
  let hiding: ReturnType<typeof setTimeout> | undefined;
  let isReading = false;

  meta.addEventListener('click', choose);
  for (const [act, run] of Object.entries(actions)) {
    bar.querySelector(`[data-act="${act}"]`)!.addEventListener('click', run);
  }

  function setText(text: string, isHint: boolean, press: (() => void) | null = null): void {
    current.onclick = press;
    current.classList.toggle('leads-on', press !== null);
    current.textContent = text;
    current.title = text;
    current.classList.toggle('is-hint', isHint);
  }

  return {
    show(state) {
      const isPlaying = state === NARRATE_STATE.PLAYING;
      const isHeard = isPlaying || state === NARRATE_STATE.PAUSED;
      isReading = isHeard || state === NARRATE_STATE.LOADING;
      clearTimeout(hiding);
      bar.hidden = !isReading;
      bar.classList.toggle('reading', isReading);
      bar.classList.toggle('playing', isPlaying);
      play.ariaLabel = isPlaying ? '暂停' : '播放';
      document.body.classList.toggle('narrating', isHeard);
      toggle.classList.toggle('on', isHeard);
      toggle.ariaPressed = String(isHeard);
    },
    say: (text) => setText(text, false),
    hint(text, press) {
      setText(text, true, press);
      bar.hidden = false;
      clearTimeout(hiding);
      if (isReading) return;
      hiding = setTimeout(() => {
        bar.hidden = true;
      }, HINT_MS);
    },
    describe(text) {
      meta.textContent = text;
    },
  };
}
