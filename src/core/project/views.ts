/**
 * The display entries of a folder's files (`views.json`), each kept exactly as it was given. One revision covers
 * the whole file, so that a writer notices every change it has not seen.
 */

import { payloadDigest } from './digest.ts';
import { isRecord, parseJson, type StoredMap, storedMap } from './stored-json.ts';

export interface ParsedViews {
  readonly map: StoredMap;
  readonly state: 'none' | 'ok' | 'corrupted';
  /** Depends on the content alone, not on member order; null when the file can't be read. */
  readonly rev: string | null;
}

export type ViewWriteReply =
  | { readonly ok: true; readonly rev: string }
  | {
      readonly ok: false;
      readonly conflict: true;
      readonly currentRev: string;
      readonly error: 'stale-base';
    };

export const CORRUPTED_VIEWS: ParsedViews = { map: storedMap(), state: 'corrupted', rev: null };

export function parseViews(text: string): ParsedViews {
  const parsed = parseJson(text);
  if (!parsed.ok || !isRecord(parsed.value)) return CORRUPTED_VIEWS;
  const map = storedMap(parsed.value);
  return { map, state: 'ok', rev: payloadDigest(map) };
}

/** Null removes the entry. */
export function changedViews(before: Readonly<StoredMap>, key: string, entry: unknown): ParsedViews {
  const map = storedMap(before);
  if (entry === null) delete map[key];
  else map[key] = entry;
  return { map, state: 'ok', rev: payloadDigest(map) };
}

export function noViews(): ParsedViews {
  return { map: storedMap(), state: 'none', rev: payloadDigest({}) };
}
