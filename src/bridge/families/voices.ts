/** What the page and the main process tell each other about voices and narration. */

import type { DocAnchor, NarrationRecord } from '../../core/project/narration.ts';
import { method, nothing, one, payload, reply } from '../contract.ts';
import type { Done } from './replies.ts';

export type { DocAnchor, NarrationRecord };

/** Replies whose fields belong to the voice library: completed with it. */
export interface VoiceReply {
  readonly ok?: boolean;
  readonly error?: string;
  readonly [field: string]: unknown;
}

export const voices = {
  catalog: method('voice:catalog', nothing, reply<VoiceReply>),
  installed: method('voice:installed', nothing, reply<VoiceReply>),
  status: method('voice:install-status', nothing, reply<VoiceReply>),
  tarAvailable: method('voice:tar-available', nothing, reply<boolean>),
  install: method('voice:install', (id: string) => one(id), reply<VoiceReply>),
  remove: method('voice:remove', (id: string) => one(id), reply<VoiceReply>),
  setDefault: method('voice:set-default', (id: string) => one(id), reply<VoiceReply>),
  requestTtsPort: method('voice:tts-port', nothing, reply<Done>),
  releaseEngine: method('voice:engine-release', nothing, reply<Done>),
  getPosition: method('narration:get', (filePath: string) => one(filePath), reply<NarrationRecord | null>),
  recordPosition: method(
    'narration:record',
    (filePath: string, position: Omit<NarrationRecord, 'updatedAt'>) => one({ filePath, position }),
    reply<{ readonly ok: boolean }>,
  ),
  clearPosition: method(
    'narration:clear',
    (filePath: string) => one(filePath),
    reply<{ readonly ok: boolean }>,
  ),
} as const;

export const voicePushes = {
  'voice:install-state': payload<Readonly<Record<string, unknown>>>,
  'voice:tts-port': payload<Readonly<Record<string, never>>>,
} as const;
