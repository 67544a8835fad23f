/** One window is heard at a time: the one in which a person has asked for it last, however long its voice took to load. */

import { NARRATE_STATE, type NarrateState } from './narration-controller.ts';

export interface SpeakingTurn {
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
    if (last === PLAYING && askedElsewhere > asked) giveWay();
  };

  return {
    follow(state) {
      // No two windows have the same moment.
      if (state === LOADING || (state === PLAYING && last !== LOADING)) asked = Date.now() + Math.random();
      last = state;
      if (state !== PLAYING) return;
      if (askedElsewhere > asked) giveWay();
      else others.postMessage(asked);
    },
  };
}
