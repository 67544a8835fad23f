/** With which voice, which of its speakers and how fast is read aloud: the same for every file. */

import type { KoviReader } from '../../bridge/api.ts';
import type { InstalledSnapshot, VoiceManifest } from '../../bridge/families/voices.ts';
import { mayFail } from '../../core/app/faults.ts';
import type { Speaker } from '../../core/voice/catalog.ts';

export const SPEED_OPTIONS: readonly number[] = [0.75, 1, 1.25, 1.5];
const DEFAULT_SPEED = 1;

export interface VoiceChoice {
  /** The voice in use; null while none is installed, and before `refresh`. */
  readonly manifest: VoiceManifest | null;
  readonly speed: number;
  readonly sid: number;
  readonly speakers: readonly Speaker[];
  /** Looks again which voices there are. */
  refresh(): Promise<void>;
  setSpeed(speed: number): void;
  setSpeaker(sid: number): void;
  /** In a few words. */
  describe(): string;
}

export function createVoiceChoice({ prefs, voices }: Pick<KoviReader, 'prefs' | 'voices'>): VoiceChoice {
  let manifest: VoiceManifest | null = null;
  let speed = DEFAULT_SPEED;
  /** Until a person chooses, each voice has a speaker of its own. */
  let chosenSid: number | undefined;

  const loaded = prefs.load().then(({ narrationSpeed = DEFAULT_SPEED, narrationSid }) => {
    if (SPEED_OPTIONS.includes(narrationSpeed)) speed = narrationSpeed;
    chosenSid = narrationSid;
  }, mayFail);
  const save = () =>
    void prefs
      .set({ narrationSpeed: speed, ...(chosenSid !== undefined && { narrationSid: chosenSid }) })
      .catch(mayFail);

  return {
    get manifest() {
      return manifest;
    },
    get speed() {
      return speed;
    },
    get sid() {
      return chosenSid ?? manifest?.defaultSid ?? 0;
    },
    get speakers() {
      if (!manifest) return [];
      const { speakers = [], defaultSid } = manifest;
      return speakers.length > 0 ? speakers : [{ sid: defaultSid, name: '默认音色' }];
    },
    async refresh() {
      await loaded;
      manifest = inUse(await voices.installed().catch(mayFail));
    },
    setSpeed(value) {
      speed = value;
      save();
    },
    setSpeaker(sid) {
      chosenSid = sid;
      save();
    },
    describe() {
      const name = this.speakers.find(({ sid }) => sid === this.sid)?.name.replace(/（.*?）/g, '');
      return [name, `${speed}×`].filter(Boolean).join(' · ');
    },
  };
}

function inUse(snapshot: InstalledSnapshot | null): VoiceManifest | null {
  if (!snapshot) return null;
  const { installed, defaultId } = snapshot;
  return installed.find(({ id }) => id === defaultId) ?? installed[0] ?? null;
}
