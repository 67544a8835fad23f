/**
 * The pictures of the EPUB books opened last, unpacked one at a time. An entry name is only looked for inside the
 * archives kept here, so no picture comes from outside the books that a person has opened.
 */

import type { AssetReply } from '../../bridge/families/files.ts';
import { messageOf } from '../../core/project/json.ts';
import { pictureTypeOf } from '../../core/text/file-types.ts';
import { unpackArchive } from './archive.ts';

const EPUB_ARCHIVE_LIMIT = 2;
export const EPUB_ARCHIVE_MAX_BYTES = 256 * 1024 * 1024;
const ASSET_CACHE_LIMIT = 64;

export interface BookPictures {
  /** Keeps the bytes of a book as it was just read, the newest of the few that are kept. */
  retainEpubArchive(path: string, bytes: Buffer): void;
  /** The book is being read again: nothing of its old state is served any more. */
  forget(path: string): void;
  asset(path: unknown, entry: unknown): Promise<AssetReply>;
}

export function createBookPictures(): BookPictures {
  /** The oldest first. */
  const epubArchives = new Map<string, Buffer>();
  /** The least recently used first. */
  const assetCache = new Map<string, Buffer>();

  function remember(key: string, bytes: Buffer): void {
    putLast(assetCache, key, bytes);
    trim(assetCache, ASSET_CACHE_LIMIT);
  }

  return {
    retainEpubArchive(path, bytes) {
      if (bytes.length > EPUB_ARCHIVE_MAX_BYTES) return;
      putLast(epubArchives, path, bytes);
      trim(epubArchives, EPUB_ARCHIVE_LIMIT);
    },
    forget(path) {
      epubArchives.delete(path);
      for (const key of assetCache.keys()) if (key.startsWith(keyOf(path, ''))) assetCache.delete(key);
    },
    async asset(path, entry) {
      if (typeof path !== 'string' || typeof entry !== 'string') return { error: '参数不合法' };
      if (entry === '' || entry.startsWith('/') || entry.includes('..')) return { error: '资源路径不合法' };
      const archive = epubArchives.get(path);
      if (!archive) return { error: '需要重新打开这本书才能显示插图' };

      const key = keyOf(path, entry);
      const type = pictureTypeOf(entry) ?? 'application/octet-stream';
      const cached = assetCache.get(key);
      if (cached) {
        remember(key, cached);
        return { bytes: cached, type };
      }
      try {
        const bytes = (await unpackArchive(archive, (name) => name === entry)).get(entry);
        if (!bytes?.length) return { error: '压缩包里没有这张图' };
        // The book may have been opened again meanwhile.
        if (epubArchives.get(path) === archive) remember(key, bytes);
        return { bytes, type };
      } catch (error) {
        return { error: `读取插图失败：${messageOf(error)}` };
      }
    },
  };
}

function keyOf(path: string, entry: string): string {
  return `${path}\0${entry}`;
}

function putLast<Value>(map: Map<string, Value>, key: string, value: Value): void {
  map.delete(key);
  map.set(key, value);
}

/** Drops the first entries. */
function trim(map: Map<string, unknown>, limit: number): void {
  for (const key of map.keys()) {
    if (map.size <= limit) return;
    map.delete(key);
  }
}
