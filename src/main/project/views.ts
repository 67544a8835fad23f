/** The display entries of a workspace's files: saved only over the state that the writer has seen. */

import { STORED_MAX_BYTES, VIEWS_FILENAME } from '../../core/project/stored-files.ts';
import { entryOf, fileText } from '../../core/project/stored-json.ts';
import {
  CORRUPTED_VIEWS,
  changedViews,
  noViews,
  type ParsedViews,
  parseViews,
  type ViewWriteReply,
} from '../../core/project/views.ts';
import { KnownContent } from '../stored/known-content.ts';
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
  const known = new KnownContent(file, (read): ParsedViews => {
    if (read.found) return parseViews(read.content.toString());
    return read.failure === null ? noViews() : CORRUPTED_VIEWS;
  });

  return {
    readViews: () => known.read(),
    async readView(path) {
      const key = frame.viewKeyFor(path);
      return key === null ? null : entryOf((await known.read()).map, key);
    },
    async writeView(path, entry, base) {
      const key = frame.viewKeyFor(path);
      if (key === null) return false;
      /** A change is decided twice, mostly on the same map. */
      let decided: { readonly from: ParsedViews; readonly to: ParsedViews; readonly text: string } | null =
        null;
      return frame.change<ViewWriteReply>(VIEWS_FILENAME, file, async () => {
        const views = await known.read();
        const { map, rev } = views;
        if (rev === null) throw new Error('views.json 已损坏，拒绝覆写以保留原始数据');
        if (base != null && base !== rev) {
          return { reply: { ok: false, conflict: true, currentRev: rev, error: 'stale-base' } };
        }
        if (entry === null && !(key in map)) return { reply: { ok: true, rev } };
        if (decided?.from !== views) {
          const to = changedViews(map, key, entry);
          decided = { from: views, to, text: fileText(to.map) };
        }
        const { to, text } = decided;
        return {
          reply: { ok: true, rev: to.rev! },
          content: text,
          onWritten: (stamp) => known.written(stamp, to),
        };
      });
    },
  };
}
