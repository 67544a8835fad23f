/** Has a book parsed in a worker of its own, and gives up on one that takes too long. */

import type { BookOpen, WholeOpen } from '../../bridge/families/files.ts';
import type { DocumentModel } from '../../core/book/document.ts';
import type { DroppedBook } from '../shell/open-file.ts';
import { runInWorker } from '../worker-job.ts';

/** What the worker gets. */
export type BookSource =
  | Pick<BookOpen, 'kind' | 'name' | 'files'>
  | Pick<DroppedBook, 'kind' | 'name' | 'archive'>
  | Pick<WholeOpen, 'kind' | 'name' | 'content'>;

/** Enough for any sound book of usual length, and once more for every so many characters. */
const LONGEST_PARSE_MS = 5000;
const CHARS_PER_LIMIT = 20_000_000;

/** Fails with a sentence for the person. */
export function parseBook(source: BookSource, signal: AbortSignal): Promise<DocumentModel> {
  return runInWorker('book.worker.js', source, {
    longestMs: LONGEST_PARSE_MS * (1 + lengthOf(source) / CHARS_PER_LIMIT),
    gaveUp: '内容太复杂，没能在限定的时间内读完',
    signal,
  });
}

function lengthOf(source: BookSource): number {
  if ('content' in source) return source.content.length;
  // Packed, a text takes about a third of its length.
  if ('archive' in source) return 3 * source.archive.size;
  return Object.values(source.files).reduce((sum, { length }) => sum + length, 0);
}
