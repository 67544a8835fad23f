/** Where reading resumes in each file of a workspace. Saving a position that is stored already writes nothing. */

import { isPlausibleRelKey } from '../../core/project/file-keys.ts';
import {
  isNormalPosition,
  normalizePosition,
  POSITIONS_VERSION,
  parsePositions,
  type ReadingPosition,
} from '../../core/project/positions.ts';
import { POSITIONS_FILENAME, STORED_MAX_BYTES } from '../../core/project/stored-files.ts';
import type { StoreFrame } from './frame.ts';
import { type MapKind, mapFile } from './map-file.ts';

const POSITIONS: MapKind = {
  file: POSITIONS_FILENAME,
  maxBytes: STORED_MAX_BYTES.positions,
  name: 'positions',
  version: POSITIONS_VERSION,
  isSorted: true,
  isValid: (key, value) => isPlausibleRelKey(key) && isNormalPosition(value),
  parse(text) {
    const { positions: map, ...rest } = parsePositions(text);
    return { map, ...rest };
  },
};

export type PositionReply =
  | { readonly ok: true; readonly unchanged?: true }
  | { readonly ok: false; readonly error: 'out-of-project' | 'invalid-position' };

export interface PositionOperations {
  readPosition(path: string): Promise<ReadingPosition | null>;
  /** Null removes the position; false when the file is damaged or the write failed. */
  writePosition(path: string, position: unknown): Promise<PositionReply | false>;
}

export function positionOperations(frame: StoreFrame): PositionOperations {
  const file = mapFile(frame, POSITIONS);
  return {
    async readPosition(path) {
      const key = frame.viewKeyFor(path);
      return key === null ? null : normalizePosition(await file.get(key));
    },
    async writePosition(path, position) {
      const key = frame.viewKeyFor(path);
      if (key === null || !isPlausibleRelKey(key)) return { ok: false, error: 'out-of-project' };
      const next = normalizePosition(position);
      if (position !== null && !next) return { ok: false, error: 'invalid-position' };
      const done = await file.change(key, () => next ?? undefined);
      return done && (done === 'written' ? { ok: true } : { ok: true, unchanged: true });
    },
  };
}
