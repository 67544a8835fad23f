/** Where reading aloud resumes in each file of a workspace. A record that only grew older is not written again. */

import {
  clearPosition,
  emptyNarration,
  NARRATION_VERSION,
  type NarrationRecord,
  type ParsedNarration,
  parseNarrationFile,
  recordPosition,
  sameNarrationEntry,
  serializeNarrationFile,
  trimNarration,
} from '../../core/project/narration.ts';
import { NARRATION_FILENAME, STORED_MAX_BYTES } from '../../core/project/stored-files.ts';
import { entryOf } from '../../core/project/stored-json.ts';
import { KnownContent } from '../stored/known-content.ts';
import type { StoreFrame } from './frame.ts';

export interface NarrationOperations {
  /** The record as the file holds it: its members are unchecked. */
  readNarration(path: string): Promise<NarrationRecord | null>;
  /** Null clears the record. False when the position is invalid, the file is damaged or the write failed. */
  writeNarration(path: string, position: unknown): Promise<boolean>;
}

export function narrationOperations(frame: StoreFrame): NarrationOperations {
  const file = frame.state.file(NARRATION_FILENAME, STORED_MAX_BYTES.narration);

  const known = new KnownContent(file, (read): ParsedNarration => {
    if (read.found) return parseNarrationFile(read.content.toString());
    return { ...emptyNarration(), state: read.failure === null ? 'none' : 'corrupted' };
  });

  return {
    async readNarration(path) {
      const key = path ? frame.viewKeyFor(path) : null;
      return key === null ? null : (entryOf((await known.read()).positions, key) as NarrationRecord | null);
    },
    async writeNarration(path, position) {
      const key = path ? frame.viewKeyFor(path) : null;
      if (key === null) return false;
      return frame.changeState(NARRATION_FILENAME, file, async () => {
        const table = await known.read();
        if (table.state === 'corrupted') throw new Error('narration.json 已损坏，拒绝覆写以保留原始数据');
        const next =
          position === null ? clearPosition(table, key) : recordPosition(table, key, position, frame.now());
        if (next === table) return { reply: position === null };
        if (position !== null && sameNarrationEntry(table.positions[key], next.positions[key])) {
          return { reply: true };
        }
        const content = serializeNarrationFile(trimNarration(next));
        return { reply: true, content, keepOld: table.version > NARRATION_VERSION };
      });
    },
  };
}
