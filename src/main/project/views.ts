/** The display entries of a workspace's files: saved only over the state that the writer has seen. */

import { payloadDigest } from '../../core/project/digest.ts';
import { STORED_MAX_BYTES, VIEWS_FILENAME } from '../../core/project/files.ts';
import { entryOf, fileText, storedMap } from '../../core/project/json.ts';
import {
  CORRUPTED_VIEWS,
  noViews,
  type ParsedViews,
  parseViews,
  type ViewWriteReply,
} from '../../core/project/views.ts';
import type { StoreFrame } from './frame.ts';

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
  const file = frame.config.file(VIEWS_FILENAME, STORED_MAX_BYTES.views);

  async function readViews(): Promise<ParsedViews> {
    const read = await file.readText();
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
      return frame.change<ViewWriteReply>(VIEWS_FILENAME, file, async () => {
        const { map, rev } = await readViews();
        if (rev === null) throw new Error('views.json 已损坏，拒绝覆写以保留原始数据');
        if (base != null && base !== rev) {
          return { reply: { ok: false, conflict: true, currentRev: rev, error: 'stale-base' } };
        }
        if (entry === null && !(key in map)) return { reply: { ok: true, rev } };
        const changed = storedMap(map);
        if (entry === null) delete changed[key];
        else changed[key] = entry;
        return { reply: { ok: true, rev: payloadDigest(changed) }, content: fileText(changed) };
      });
    },
  };
}
