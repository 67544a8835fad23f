/** Where reading resumes in each file of a workspace. Saving a position that is stored already writes nothing. */

import { POSITIONS_FILENAME, STORED_MAX_BYTES } from '../../core/project/files.ts';
import { storedMap } from '../../core/project/json.ts';
import { isPlausibleRelKey } from '../../core/project/keys.ts';
import {
  normalizePosition,
  type ParsedPositions,
  parsePositions,
  type ReadingPosition,
  samePosition,
  serializePositions,
} from '../../core/project/positions.ts';
import type { StoreFrame } from './frame.ts';

export type PositionReply =
  | { readonly ok: true; readonly unchanged?: true }
  | { readonly ok: false; readonly error: 'out-of-project' | 'invalid-position' };

export interface PositionOperations {
  readPositions(): Promise<ParsedPositions>;
  readPosition(path: string): Promise<ReadingPosition | null>;
  /** Null removes the position; false when the file is damaged or the write failed. */
  writePosition(path: string, position: unknown): Promise<PositionReply | false>;
}

export function positionOperations(frame: StoreFrame): PositionOperations {
  const file = frame.state.file(POSITIONS_FILENAME, STORED_MAX_BYTES.positions);

  async function readPositions(): Promise<ParsedPositions> {
    const read = await file.readText();
    if (read.found) return parsePositions(read.content);
    if (read.failure === null) return { positions: storedMap(), state: 'none', errors: [] };
    const errors = [`读取 positions.json 失败：${read.failure}`];
    return { positions: storedMap(), state: 'corrupted', errors };
  }

  return {
    readPositions,
    async readPosition(path) {
      const key = frame.viewKeyFor(path);
      return key === null ? null : ((await readPositions()).positions[key] ?? null);
    },
    async writePosition(path, position) {
      const key = frame.viewKeyFor(path);
      if (key === null || !isPlausibleRelKey(key)) return { ok: false, error: 'out-of-project' };
      const next = normalizePosition(position);
      if (position !== null && !next) return { ok: false, error: 'invalid-position' };
      return frame.changeState<PositionReply>(POSITIONS_FILENAME, file, async () => {
        const { positions, state } = await readPositions();
        if (state === 'corrupted') throw new Error('positions.json 已损坏，拒绝覆写以保留原始数据');
        if (next ? samePosition(positions[key], next) : !(key in positions)) {
          return { reply: { ok: true, unchanged: true } };
        }
        if (next) positions[key] = next;
        else delete positions[key];
        const content = serializePositions(positions);
        return { reply: { ok: true }, content, keepOld: state === 'unsupported' };
      });
    },
  };
}
