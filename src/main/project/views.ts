/** The display entries of a workspace's files: saved only over the state that the writer has seen. */

import { join } from 'node:path';
import { payloadDigest } from '../../core/project/digest.ts';
import { VIEWS_FILENAME } from '../../core/project/files.ts';
import { entryOf, fileText, storedMap } from '../../core/project/json.ts';
import {
  CORRUPTED_VIEWS,
  noViews,
  type ParsedViews,
  parseViews,
  type ViewWriteReply,
} from '../../core/project/views.ts';
import type { StoreFrame } from './frame.ts';
import { readText } from './io.ts';

export interface ViewOperations {
  readViews(): Promise<ParsedViews>;
  readView(path: string): Promise<object | null>;
  /**
   * Null removes the entry. With a base, any change of the file since then is a conflict; false when the document
   * has no key, the file is damaged or the write failed.
   */
  writeView(path: string, entry: unknown, base?: string | null): Promise<ViewWriteReply | false>;
}

export function viewOperations(frame: StoreFrame): ViewOperations {
  const file = join(frame.configDir(), VIEWS_FILENAME);

  async function readViews(): Promise<ParsedViews> {
    const read = await readText(frame.io, file);
    if (read.found) return parseViews(read.content);
    return read.failure === null ? noViews() : CORRUPTED_VIEWS;
  }

  return {
    readViews,
    async readView(path) {
      const key = frame.viewKeyFor(path);
      return key === null ? null : entryOf((await readViews()).map, key);
    },
    async writeView(path, entry, base) {
      const key = frame.viewKeyFor(path);
      if (key === null) return false;
      return frame.serialize(VIEWS_FILENAME, async (): Promise<ViewWriteReply> => {
        const { map, rev } = await readViews();
        if (rev === null) throw new Error('views.json 已损坏，拒绝覆写以保留原始数据');
        if (base != null && base !== rev) {
          return { ok: false, conflict: true, currentRev: rev, error: 'stale-base' };
        }
        if (entry === null && !(key in map)) return { ok: true, rev };
        const changed = storedMap(map);
        if (entry === null) delete changed[key];
        else changed[key] = entry;
        await frame.writeWhole(file, fileText(changed));
        return { ok: true, rev: payloadDigest(changed) };
      });
    },
  };
}
