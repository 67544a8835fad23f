/** Has a book unpacked and parsed in a worker of its own, and gives up on one that takes too long. */

import type { BookOpen, FileBytes, WholeOpen } from '../../bridge/families/files.ts';
import type { DocumentModel } from '../../core/book/document.ts';
import { UNPACK_LIMITS } from '../../parsers/kind.ts';
import type { DroppedBook } from '../shell/open-file.ts';
import { readBytes } from '../shell/sent-bytes.ts';
import { runInWorker } from '../worker-job.ts';

/** What the worker gets. */
export type BookSource =
  Pick<DroppedBook, 'kind' | 'name' | 'archive'> | Pick<WholeOpen, 'kind' | 'name' | 'content'>;

/** A book as the window has it. */
export type BookFile = BookOpen | BookSource;

type Bridge = Parameters<typeof readBytes>[0];

/** Enough for any sound book of usual length, and once more for every so many characters. */
const LONGEST_PARSE_MS = 4500;
const CHARS_PER_LIMIT = 20_000_000;

/** Fails with a sentence for the person. */
export function parseBook(page: Bridge, book: BookFile, signal: AbortSignal): Promise<DocumentModel> {
  if (!('path' in book && 'bytes' in book)) return parse(book, signal);
  const { kind, name, path } = book;
  return readBytes(page, path, async (bytes) => parse({ kind, name, archive: await asBlob(bytes) }, signal));
}

/** Only what the browser reads itself can be handed on. */
const asBlob = async (bytes: FileBytes): Promise<Blob> =>
  bytes instanceof Blob ? bytes : new Blob([await bytes.arrayBuffer()]);

function parse(source: BookSource, signal: AbortSignal): Promise<DocumentModel> {
  return runInWorker('book.worker.js', source, {
    longestMs: LONGEST_PARSE_MS * (1 + lengthOf(source) / CHARS_PER_LIMIT),
    gaveUp: '内容太复杂，没能在限定的时间内读完',
    signal,
  });
}

function lengthOf(source: BookSource): number {
  if ('content' in source) return source.content.length;
  // Packed, a text takes about a third of its length.
  return Math.min(3 * source.archive.size, UNPACK_LIMITS.bytes);
}
