/** Windows, preferences, recent workspaces, data locations, memory, updates. */

import type { DescribedPath } from '../../core/app/data-locations.ts';
import type { AppPrefs } from '../../core/app/prefs.ts';
import type { ReadingPosition } from '../../core/project/positions.ts';
import type { QuerySpec } from '../../core/text/query.ts';
import { method, nothing, one, payload, reply } from '../contract.ts';
import type { ExtractRow } from './lines.ts';
import type { Done, Failure } from './replies.ts';

/** What a new window shows first. Kept by the main process, taken by the page after every load. */
export type WindowIntent =
  | { readonly kind: 'empty' }
  | { readonly kind: 'file'; readonly path: string }
  /** The last start did not get to show this file: nobody opens it without asking. */
  | { readonly kind: 'offer'; readonly path: string }
  | { readonly kind: 'diff'; readonly pathA: string; readonly pathB: string }
  | {
      readonly kind: 'extract';
      readonly rows: readonly ExtractRow[];
      readonly query: QuerySpec;
      readonly source: string;
      readonly total: number;
      readonly truncated: boolean;
    }
  | {
      readonly kind: 'restore';
      readonly root: string;
      readonly filePath: string | null;
      readonly position: ReadingPosition | null;
      /** The file over which the window's page has crashed twice: it isn't opened, and the person is told. */
      readonly unshown?: string;
    };

export interface RecentWorkspace {
  readonly root: string;
  readonly filePath: string | null;
  /** Milliseconds since the epoch. */
  readonly lastActive: number;
}

export interface AppPathRow extends DescribedPath {
  readonly sizeBytes: number | null;
  readonly sizeTruncated: boolean;
}

export interface AppPathsReply {
  readonly rows: readonly AppPathRow[];
  readonly notes: readonly string[];
}

export type OpenPathReply =
  { readonly ok: true } | { readonly ok: false; readonly error: string; readonly reason?: string | null };

export type MemoryReport =
  | {
      readonly privateKB: number;
      readonly residentSetKB: number;
      readonly sharedKB: number;
      readonly systemTotalKB: number;
      readonly source: 'app-metrics';
      readonly error?: undefined;
    }
  | Failure;

export type WindowOpenReply =
  { readonly ok: true; readonly id: number; readonly error?: undefined } | Failure;

export interface UpdateCheckReply {
  readonly status: 'latest' | 'available' | 'installing' | 'dev-skip' | 'error';
  readonly version?: string;
  /** The person chose to update later. */
  readonly deferred?: boolean;
  readonly error?: string;
}

export type UpdateProgressEvent =
  | {
      readonly phase: 'download';
      readonly version: string;
      readonly received: number;
      readonly total: number;
    }
  | { readonly phase: 'ready'; readonly version: string }
  | { readonly phase: 'error'; readonly version: string; readonly error: string };

export const appMethods = {
  memoryInfo: method('app:memory-info', nothing, reply<MemoryReport>),
  /** Asks every window to close, and ends the application unless one refuses. */
  quit: method('app:quit', nothing, reply<void>),
  toggleFullscreen: method('toggle-fullscreen', nothing, reply<boolean>),
} as const;

export const update = {
  check: method('update:check', nothing, reply<UpdateCheckReply>),
} as const;

export const prefs = {
  load: method('prefs:load', nothing, reply<AppPrefs>),
  set: method('prefs:set', (patch: AppPrefs) => one(patch), reply<AppPrefs | Failure>),
} as const;

export const appPaths = {
  list: method('app:paths', nothing, reply<AppPathsReply>),
  open: method('app:open-path', (id: string) => one({ id }), reply<OpenPathReply>),
} as const;

export const window = {
  minimize: method('window:minimize', nothing, reply<void>),
  toggleMaximize: method('window:toggle-maximize', nothing, reply<boolean>),
  close: method('window:close', nothing, reply<void>),
  isMaximized: method('window:is-maximized', nothing, reply<boolean>),
  /** How many times larger than usual the browser shows every page. */
  zoom: method('window:zoom', nothing, reply<number>),
  open: method('window:open', (intent?: WindowIntent) => one(intent), reply<WindowOpenReply>),
  takeIntent: method('window:take-intent', nothing, reply<WindowIntent | null>),
  /** Rows of the extract that the page opens next. */
  addRows: method('window:add-rows', (rows: readonly ExtractRow[]) => one(rows), reply<Done>),
  /** Rows of the window's own extract; none behind the last one. */
  takeRows: method('window:take-rows', (from: number) => one(from), reply<readonly ExtractRow[]>),
  reportPosition: method(
    'session:report-position',
    (position: ReadingPosition | null) => one({ position }),
    reply<boolean>,
  ),
  /** What the window was made to show can be read, or its page answers to the last. */
  reportReadable: method('session:report-readable', nothing, reply<void>),
  getRecent: method('session:recent', nothing, reply<readonly RecentWorkspace[]>),
} as const;

export const appPushes = {
  'window:maximize': payload<{ readonly maximized: boolean }>,
  'prefs:changed': payload<{ readonly prefs: AppPrefs; readonly self: boolean }>,
} as const;
