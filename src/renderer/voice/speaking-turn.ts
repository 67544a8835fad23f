/** One window is heard at a time: the one in which a person has asked for it last, however long its voice took to load. */

import { NARRATE_STATE, type NarrateState } from './narration-controller.ts';

export interface SpeakingTurn {
  /** A person began to read here, in ms since 1970. Its code and its voice may still have to load. */
  ask(moment: number): void;
  /** To be told of every state. */
  follow(state: NarrateState): void;
}

const { LOADING, PLAYING } = NARRATE_STATE;

export function createSpeakingTurn(giveWay: () => void): SpeakingTurn {
  const others = new BroadcastChannel('narration');
  let last: NarrateState = NARRATE_STATE.IDLE;
  /** When it was asked for here, and in the other window that spoke last. */
  let asked = 0;
  let askedElsewhere = 0;

  others.onmessage = ({ data }: MessageEvent<number>) => {
    askedElsewhere = Math.max(askedElsewhere, data);
    if (last !== PLAYING) return;
    if (askedElsewhere > asked) giveWay();
    // It didn't listen yet when this window began.
    else others.postMessage(asked);
  };

  function ask(moment: number): void {
    // No two windows have the same one.
    asked = moment + Math.random();
  }

  return {
    ask,
    follow(state) {
      if (state === PLAYING && last !== LOADING) ask(Date.now());
      last = state;
      if (state !== PLAYING) return;
      if (askedElsewhere > asked) giveWay();
      else others.postMessage(asked);
    },
  };
}
