/**
 * The play and pause keys of keyboards and headphones, and the system's own controls. The system forgets a voice that has
 * given the device back, but not a media element that is paused: so a silent one plays along.
 */

import { mayFail } from '../../core/app/faults.ts';
import { NARRATE_STATE, type NarrateState } from './narration-controller.ts';

const SILENCE_HZ = 3000;
/** What is shorter counts as a beep, which has no controls. */
const SILENCE_S = 6;

const silence = new Audio(URL.createObjectURL(silentSound(SILENCE_HZ, SILENCE_S)));
silence.loop = true;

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
  if (state === NARRATE_STATE.PLAYING) silence.play().catch(mayFail);
  else silence.pause();
}

/** Silence as a WAV file: its head in words of four bytes, and a byte for each sample. */
function silentSound(hertz: number, seconds: number): Blob {
  const length = hertz * seconds;
  const [riff, wave, format, data] = [0x46464952, 0x45564157, 0x20746d66, 0x61746164];
  const [plainMono, byteSamples] = [0x00010001, 0x00080001];
  const head = [riff, 36 + length, wave, format, 16, plainMono, hertz, hertz, byteSamples, data, length];
  return new Blob([new Uint32Array(head), new Uint8Array(length).fill(128)], { type: 'audio/wav' });
}
