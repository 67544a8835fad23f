/**
 * Every push from the main process to pages with its one payload. `PUSH_CHANNELS` may reach page code through
 * `on`; the update progress has a subscription of its own.
 */

import type { AppPrefs, UpdateProgressEvent } from './records/app.ts';
import type {
  DiffDoneEvent,
  DiffErrorEvent,
  DiffProgressEvent,
  DiffSearchBatchEvent,
  DiffSearchDoneEvent,
} from './records/diff.ts';
import type { InPlaceSaveResult, SaveProgressEvent } from './records/edit.ts';
import type { EncodingInfo, HitBatch, ReplaceSampleBatch } from './records/files.ts';

interface OfFile {
  readonly path: string;
}

interface OfScan extends OfFile {
  readonly jobId: string;
  /** The file's size as it was known when the run started. */
  readonly totalBytes: number;
}

export interface Pushes {
  'bigfile:index-progress': OfFile & {
    readonly indexedBytes: number;
    readonly totalBytes: number;
    readonly lines: number;
  };
  'bigfile:index-done': OfFile & {
    readonly lines: number;
    readonly ms: number;
    readonly memoryBytes: number;
  };
  'bigfile:index-error': OfFile & { readonly message: string };
  'book:save-progress': SaveProgressEvent;
  'book:content-replaced': InPlaceSaveResult;
  'bigfile:scan-all-progress': OfScan & HitBatch;
  'bigfile:replace-scan-all-progress': OfScan & ReplaceSampleBatch;
  'window:maximize': { readonly maximized: boolean };
  'prefs:changed': { readonly prefs: AppPrefs; readonly self: boolean };
  'encoding:changed': OfFile & { readonly encoding: EncodingInfo };
  'diff:progress': DiffProgressEvent;
  'diff:done': DiffDoneEvent;
  'diff:error': DiffErrorEvent;
  'diff:search-batch': DiffSearchBatchEvent;
  'diff:search-done': DiffSearchDoneEvent;
  'file:changed': OfFile & { readonly reason: 'changed' | 'gone' };
  'voice:install-state': Readonly<Record<string, unknown>>;
  'voice:tts-port': Readonly<Record<string, never>>;
}

export type PushChannel = keyof Pushes;

/** Sent by the updater to every window, outside the whitelist. */
export const UPDATE_PROGRESS = 'update:progress';

export interface AllPushes extends Pushes {
  [UPDATE_PROGRESS]: UpdateProgressEvent;
}

// A record of every name, so that a push added above and forgotten here does not compile.
const PUSH_NAMES: Readonly<Record<PushChannel, true>> = {
  'bigfile:index-progress': true,
  'bigfile:index-done': true,
  'bigfile:index-error': true,
  'book:save-progress': true,
  'book:content-replaced': true,
  'bigfile:scan-all-progress': true,
  'bigfile:replace-scan-all-progress': true,
  'window:maximize': true,
  'prefs:changed': true,
  'encoding:changed': true,
  'diff:progress': true,
  'diff:done': true,
  'diff:error': true,
  'diff:search-batch': true,
  'diff:search-done': true,
  'file:changed': true,
  'voice:install-state': true,
  'voice:tts-port': true,
};

export const PUSH_CHANNELS: ReadonlySet<string> = new Set(Object.keys(PUSH_NAMES));
