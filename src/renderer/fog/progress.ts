/**
 * The fog progress of the open file, and its way to the project store and back. Path and progress are one record, made
 * when the file is opened: whatever is written goes under its own path, and nothing is written before it is known what
 * the store holds for it. Only what was done here since the last save is written: other windows may show the same file.
 */

import type { KoviReader } from '../../bridge/api.ts';
import { mayFail } from '../../core/app/faults.ts';
import { deserializeFog } from '../../core/fog/blob.ts';
import {
  applyFogChange,
  type FogLayers,
  fogChangeSince,
  fogLayersOf,
  NO_FOG_LAYERS,
} from '../../core/fog/change.ts';
import { createFogState, type FogState } from '../../core/fog/progress.ts';
import { SavePace } from '../save-pace.ts';

export type FogStore = Pick<KoviReader['project'], 'loadFog' | 'changeFog'>;

/** A revision that no progress has. */
const NEVER = -1;

interface Told {
  readonly layers: FogLayers;
  readonly revision: number;
}

interface FogRecord {
  /** Null when there is no file, or when the progress no longer fits it. */
  path: string | null;
  state: FogState;
  /** What the store has been told of; null until it has said what it holds. */
  told: Told | null;
  /** The store is to forget what it holds before it takes the next change. */
  isNew: boolean;
}

export interface FogProgress {
  readonly state: FogState;
  /** Another file, or the same one anew; the progress of the one before is saved. */
  open(path: string | null): void;
  /** Takes over what is stored for the open file; false when there is nothing to take over any more. */
  restore(): Promise<boolean>;
  replace(blob: unknown): void;
  /** Forgets everything, in the store as well. */
  clear(): void;
  /** To be told of every change; saves a moment later. */
  changed(): void;
  /** Saves at once what is not saved. */
  flush(): void;
  /** The file's lines have changed under the progress: it stays on the screen, but is never written again. */
  abandon(): void;
}

export function createFogProgress(store: FogStore): FogProgress {
  let record: FogRecord = { path: null, state: createFogState(), told: null, isNew: false };
  let lastSave: Promise<unknown> = Promise.resolve();

  const pace = new SavePace(() => {
    const saving = record;
    const { path, state, told, isNew } = saving;
    if (path === null || told === null || told.revision === state.revision) return null;
    saving.told = toldOf(state);
    saving.isNew = false;
    /** What failed is told again with the next save, at the latest when the file closes. */
    const failed = () => {
      if (told.revision < saving.told!.revision) saving.told = told;
      saving.isNew ||= isNew;
    };
    const change = fogChangeSince(isNew ? NO_FOG_LAYERS : told.layers, state, isNew);
    lastSave = store.changeFog(path, change).then((isSaved) => isSaved || failed(), failed);
    return lastSave;
  });
  const changed = () => pace.changed();
  const flush = () => pace.flush();

  async function restore(): Promise<boolean> {
    const asked = record;
    const { path } = asked;
    if (path === null) return false;
    // The same file may have been closed a moment ago, and its last progress is still being saved.
    await lastSave;
    const blob: unknown = await store.loadFog(path).catch(mayFail);
    if (asked !== record || asked.path === null || asked.told !== null) return false;
    const state = deserializeFog(blob);
    asked.told = toldOf(state);
    // What was done before the stored progress came is the later stroke.
    applyFogChange(state, fogChangeSince(NO_FOG_LAYERS, asked.state));
    asked.state = state;
    if (state.revision !== asked.told.revision) changed();
    return true;
  }

  return {
    get state() {
      return record.state;
    },
    open(path) {
      flush();
      record = { path, state: createFogState(), told: null, isNew: false };
    },
    restore,
    replace(blob) {
      const state = deserializeFog(blob);
      record = { path: record.path, state, told: toldOf(state), isNew: true };
    },
    clear() {
      const told = { layers: NO_FOG_LAYERS, revision: NEVER };
      record = { path: record.path, state: createFogState(), told, isNew: true };
      flush();
    },
    changed,
    flush,
    abandon() {
      record.path = null;
    },
  };
}

const toldOf = (state: FogState): Told => ({ layers: fogLayersOf(state), revision: state.revision });
