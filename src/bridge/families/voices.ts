/** What the page and the main process tell each other about voices and narration, and the page and the speech engine. */

import type { DocAnchor, NarrationRecord } from '../../core/project/narration.ts';
import type { Voice, VoicePackage } from '../../core/voice/catalog.ts';
import { method, nothing, one, payload, reply } from '../contract.ts';
import type { Done } from './replies.ts';

export type { DocAnchor, NarrationRecord, VoicePackage };

/** An installed voice, as its folder tells it. */
export interface VoiceManifest extends Voice {
  readonly version: number | null;
  /** As an ISO 8601 text. */
  readonly installedAt: string;
}

export interface InstalledSnapshot {
  /** By id. */
  readonly installed: readonly VoiceManifest[];
  /** Folders among the voices that hold none, or not all of one. */
  readonly corrupt: readonly string[];
  readonly defaultId: string | null;
  /** The size of everything in the voices folder. */
  readonly bytes: number;
}

export type InstallPhase = 'downloading' | 'verifying' | 'extracting';

export interface ActiveInstall {
  readonly id: string;
  readonly phase: InstallPhase;
  /** How much of the download has come, from 0 to 1. */
  readonly ratio: number;
  /** Both in bytes. */
  readonly received: number;
  readonly total: number;
  /** Milliseconds since the epoch. */
  readonly startedAt: number;
}

export interface InstallFailure {
  readonly message: string;
  readonly code: string | null;
  /** Milliseconds since the epoch. */
  readonly at: number;
}

/** One voice is installed at a time in the whole application, and every window sees it. */
export interface InstallSnapshot {
  readonly active: ActiveInstall | null;
  /** The last failure of each voice, until it is installed anew. */
  readonly errors: Readonly<Record<string, InstallFailure>>;
  readonly lastInstalledId: string | null;
}

export interface InstallEvent extends InstallSnapshot {
  readonly event: 'begin' | 'progress' | 'phase' | 'installed' | 'failed';
}

export type InstallReply =
  | { readonly ok: true; readonly snapshot: InstalledSnapshot; readonly alreadyInstalled?: true }
  | { readonly ok: false; readonly error: string; readonly code: string | null };

export type VoiceChangeReply =
  | { readonly ok: true; readonly snapshot: InstalledSnapshot }
  | { readonly ok: false; readonly reason: string };

/** What a page sends through its port to the speech engine. One request is answered after the other. */
export type ToEngine =
  | { readonly type: 'load'; readonly manifest: VoiceManifest; readonly numThreads: number }
  | {
      readonly type: 'synth';
      /** Names the request in its answer. */
      readonly ref: string;
      readonly text: string;
      readonly sid: number;
      /** 1 is normal. */
      readonly speed: number;
    };

export type FromEngine =
  | { readonly type: 'loaded'; readonly ok: true; readonly id: string; readonly sampleRate: number }
  | { readonly type: 'loaded'; readonly ok: false; readonly error: string }
  | {
      readonly type: 'pcm';
      readonly ref: string;
      /** One channel; none for a text that has no sound. */
      readonly samples: Float32Array;
      readonly sampleRate: number;
      readonly synthMs: number;
    }
  | { readonly type: 'error'; readonly ref?: string; readonly message: string }
  /** The engine's process has ended, and with it all that was asked. The last message of a port. */
  | { readonly type: 'ended' };

export const voices = {
  catalog: method('voice:catalog', nothing, reply<{ readonly catalog: readonly VoicePackage[] }>),
  installed: method('voice:installed', nothing, reply<InstalledSnapshot>),
  status: method('voice:install-status', nothing, reply<InstallSnapshot>),
  tarAvailable: method('voice:tar-available', nothing, reply<boolean>),
  install: method('voice:install', (id: string) => one(id), reply<InstallReply>),
  remove: method('voice:remove', (id: string) => one(id), reply<VoiceChangeReply>),
  setDefault: method('voice:set-default', (id: string) => one(id), reply<VoiceChangeReply>),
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
  'voice:install-state': payload<InstallEvent>,
  'voice:tts-port': payload<Readonly<Record<string, never>>>,
} as const;
