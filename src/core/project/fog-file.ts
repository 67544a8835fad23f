/** Reads the file that keeps the fog progress of a folder's files (`fog.json`). The progress itself is opaque here. */

import { isRecord, parseJson, type StoredMap, storedMap, versionOf } from './stored-json.ts';

export const FOG_FILE_VERSION = 1;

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
