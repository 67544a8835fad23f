/**
 * The fog progress of the open file, and its way to the project store and back. Path and progress are one record, made
 * when the file is opened: whatever is written goes under its own path, and nothing is written before it is known what
 * the store holds for it.
 */

import type { KoviReader } from '../../bridge/api.ts';
import { deserializeFog, type FogBlob, serializeFog } from '../../core/fog/blob.ts';
import { createFogState, type FogState, resetFog } from '../../core/fog/progress.ts';

export type FogStore = Pick<KoviReader['project'], 'loadFog' | 'saveFog'>;

const SAVE_DELAY_MS = 800;

/** A revision that no progress has. */
const NEVER = -1;

interface FogRecord {
  /** Null when there is no file, or when the progress no longer fits it. */
  path: string | null;
  state: FogState;
  /** The revision that the store has; null until the store has said what it holds. */
  saved: number | null;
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
  let record: FogRecord = { path: null, state: createFogState(), saved: null };
  let timer: ReturnType<typeof setTimeout> | undefined;
  let lastSave: Promise<unknown> = Promise.resolve();

  function flush(): void {
    clearTimeout(timer);
    timer = undefined;
    const { path, state, saved } = record;
    if (path === null || saved === null || saved === state.revision) return;
    const { revision } = state;
    const saving = record;
    saving.saved = revision;
    lastSave = store.saveFog(path, serializeFog(state)).then(
      (isSaved) => isSaved || forget(saving, revision),
      () => forget(saving, revision),
    );
  }

  /** A save that failed is made again with the next one, at the latest when the file closes. */
  function forget(failed: FogRecord, revision: number): void {
    if (failed.saved === revision) failed.saved = NEVER;
  }

  function changed(): void {
    timer ??= setTimeout(flush, SAVE_DELAY_MS);
  }

  async function restore(): Promise<boolean> {
    const asked = record;
    const { path } = asked;
    if (path === null) return false;
    // The same file may have been closed a moment ago, and its last progress is still being saved.
    await lastSave;
    const blob: unknown = await store.loadFog(path).catch(() => null);
    if (asked !== record || asked.path === null || asked.saved !== null) return false;
    // Text that was cleared before the stored progress came stays clear.
    const early = serializeFog(asked.state);
    const stored: FogBlob = Array.isArray(blob) ? blob : [];
    asked.state = deserializeFog([...stored, ...early]);
    asked.saved = early.length > 0 ? NEVER : asked.state.revision;
    if (early.length > 0) changed();
    return true;
  }

  return {
    get state() {
      return record.state;
    },
    open(path) {
      flush();
      record = { path, state: createFogState(), saved: null };
    },
    restore,
    replace(blob) {
      record.state = deserializeFog(blob);
      record.saved = record.state.revision;
    },
    clear() {
      resetFog(record.state);
      record.saved ??= NEVER;
      flush();
    },
    changed,
    flush,
    abandon() {
      record.path = null;
    },
  };
}
