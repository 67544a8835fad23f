/** The play and pause keys of keyboards and headphones, and the system's own controls. */

import { NARRATE_STATE, type NarrateState } from './narration-controller.ts';

export function bindMediaKeys(keys: Readonly<Partial<Record<MediaSessionAction, () => void>>>): void {
  const { mediaSession } = navigator;
  mediaSession.metadata = new MediaMetadata({ title: '朗读', artist: '澄页阅读器' });
  for (const [action, act] of Object.entries(keys)) {
    mediaSession.setActionHandler(action as MediaSessionAction, act);
  }
}

export function showPlayback(state: NarrateState): void {
  const isHeard = state === NARRATE_STATE.PLAYING || state === NARRATE_STATE.PAUSED;
  navigator.mediaSession.playbackState = isHeard ? state : 'none';
}
