/**
 * The fog progress of a folder's files (`fog.json`). A file's progress is opaque here and kept as its JSON text:
 * the whole file can weigh many megabytes and is rewritten at every save, so that only what changed is ever
 * turned into text again.
 */

import { isRecord, parseJson, type StoredMap, storedMap, versionOf } from './json.ts';

export const FOG_FILE_VERSION = 1;
/** Characters that are written at once. */
const PIECE_LENGTH = 1 << 20;

export interface ParsedFog {
  readonly map: StoredMap;
  readonly state: 'none' | 'empty' | 'ok' | 'corrupted';
  readonly version: number;
}

/**
 * Besides the written form, a bare map from key to progress is read, as a file restored by hand may look; a
 * number under `version` is then the version, anything else there belongs to a file of that name.
 */
export function parseFogFile(text: string): ParsedFog {
  const parsed = parseJson(text);
  const root = parsed.ok ? parsed.value : null;
  if (!isRecord(root)) return { map: storedMap(), state: 'corrupted', version: FOG_FILE_VERSION };
  const version = versionOf(root);
  if (isRecord(root.fogs)) {
    const map = storedMap(root.fogs);
    return { map, state: Object.keys(map).length > 0 ? 'ok' : 'empty', version };
  }
  const map = storedMap(root);
  if (typeof map.version === 'number') delete map.version;
  return { map, state: Object.keys(map).length > 0 ? 'ok' : 'none', version };
}

/** A file's progress as it stands in the stored file. Equal texts mean equal progress. */
export function fogText(blob: unknown): string {
  return JSON.stringify(blob, null, 2).replaceAll('\n', '\n    ');
}

/** The stored file's text in pieces, from a map of `fogText`s. */
export function* serializeFogFile(texts: StoredMap<string>): Generator<string> {
  let piece = `{\n  "version": ${FOG_FILE_VERSION},\n  "fogs": {`;
  let separator = '\n    ';
  for (const [key, text] of Object.entries(texts)) {
    piece += `${separator}${JSON.stringify(key)}: ${text}`;
    separator = ',\n    ';
    if (piece.length < PIECE_LENGTH) continue;
    yield piece;
    piece = '';
  }
  yield `${piece}${separator.startsWith(',') ? '\n  ' : ''}}\n}\n`;
}
