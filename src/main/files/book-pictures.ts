/**
 * The pictures of the EPUB books opened last, unpacked one at a time. An entry name is only looked for inside the
 * archives kept here, so no picture comes from outside the books that a person has opened. What is kept of a book goes
 * with the last window that has opened it.
 */

import type { AssetReply, BookOpen } from '../../bridge/families/files.ts';
import type { PageId } from '../../bridge/transport.ts';
import { mayFail, messageOf } from '../../core/app/faults.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import { pictureTypeOf } from '../../core/text/file-types.ts';
import { readOrdinary } from '../ordinary-file.ts';
import type { RunFileWork } from './file-work.ts';

const EPUB_ARCHIVE_LIMIT = 2;
const EPUB_ARCHIVE_MAX_BYTES = 256 * 1024 * 1024;
const ASSET_CACHE_LIMIT = 64;
const ASSET_CACHE_MAX_BYTES = 64 * 1024 * 1024;

export interface BookPictures {
  /**
   * Keeps a book as it is now for a window that opens it, the newest of the few that are kept. Nothing of its old state is served any
   * more. One that is too large isn't kept, and takes nothing away.
   */
  retain(page: PageId, book: Pick<BookOpen, 'path' | 'bytes'>): void;
  /** The window shows no book any more, but for these. */
  release(page: PageId, kept?: readonly string[]): void;
  asset(path: unknown, entry: unknown): Promise<AssetReply>;
}

export function createBookPictures(work: RunFileWork): BookPictures {
  /** The oldest first. */
  const epubArchives = new Map<string, Promise<Uint8Array>>();
  /** By path, the windows that have opened the book. */
  const readers = new Map<string, Set<PageId>>();
  /** The least recently used first. */
  const assetCache = new Map<string, Uint8Array>();

  function remember(key: string, bytes: Uint8Array): void {
    putLast(assetCache, key, bytes);
    let total = 0;
    for (const { length } of assetCache.values()) total += length;
    for (const [oldest, { length }] of assetCache) {
      if (total <= ASSET_CACHE_MAX_BYTES && assetCache.size <= ASSET_CACHE_LIMIT) return;
      assetCache.delete(oldest);
      total -= length;
    }
  }

  function forget(path: string): void {
    epubArchives.delete(path);
    for (const key of assetCache.keys()) if (key.startsWith(keyOf(path, ''))) assetCache.delete(key);
  }

  return {
    retain(page, { path, bytes }) {
      if (bytes > EPUB_ARCHIVE_MAX_BYTES) return;
      forget(path);
      readers.set(path, (readers.get(path) ?? new Set()).add(page));
      const isWanted = () => readers.has(path);
      const archive = readOrdinary(path, EPUB_ARCHIVE_MAX_BYTES, { shared: true, isWanted });
      archive.catch(mayFail);
      putLast(epubArchives, path, archive);
      const [oldest] = epubArchives.keys();
      if (epubArchives.size > EPUB_ARCHIVE_LIMIT) forget(oldest!);
    },
    release(page, kept = []) {
      for (const [path, pages] of readers) {
        if (!kept.some((each) => isSameFilePath(each, path))) pages.delete(page);
        if (pages.size > 0) continue;
        readers.delete(path);
        forget(path);
      }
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
        putLast(assetCache, key, cached);
        return { bytes: cached, type };
      }
      try {
        const bytes = await work('picture', await archive, entry);
        if (!bytes?.length) return { error: '压缩包里没有这张图' };
        // The book may have been opened again or closed meanwhile.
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
