/** The two choices of the settings for reading aloud: how fast, and whose voice. */

import type { PageElements } from '../shell/elements.ts';
import { SPEED_OPTIONS, type VoiceChoice } from './voice-choice.ts';

export function createVoiceSettings(elements: PageElements, choice: VoiceChoice, onChoice: () => void) {
  const { 'narration-set-speed': speeds, 'narration-set-speaker': speakers } = elements;
  speeds.replaceChildren(...SPEED_OPTIONS.map((speed) => new Option(`${speed}×`, String(speed))));
  speeds.addEventListener('change', () => {
    choice.setSpeed(Number(speeds.value));
    onChoice();
  });
  speakers.addEventListener('change', () => {
    choice.setSpeaker(Number(speakers.value));
    onChoice();
  });

  return {
    draw(): void {
      // Setting a value from code fires no change event, so drawing neither saves a choice nor
      // calls onChoice.
      speeds.value = String(choice.speed);
      // Built anew at each draw, because the speakers depend on the voice in use.
      const options = choice.speakers.map(({ sid, name }) => new Option(name, String(sid)));
      speakers.disabled = options.length === 0;
      speakers.replaceChildren(...(options.length > 0 ? options : [new Option('（请先下载语音包）', '')]));
      // Has to follow the new options: a select takes only a value that one of its options has.
      if (options.length > 0) speakers.value = String(choice.sid);
    },
  };
}
