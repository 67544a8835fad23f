/** Turns the archive of one book into its model, away from the page's thread. */

import { inflateSync } from 'fflate';
import type { DocumentModel } from '../../core/book/document.ts';
import { type Inflate, readBookTexts } from '../../parsers/archive.ts';
import { parseByKind } from '../../parsers/book.ts';
import { BookRefusal, EMPTY_BOOK } from '../../parsers/kind.ts';
import { serveJob } from '../worker-job.ts';
import type { BookSource } from './parse.ts';

serveJob(async (source: BookSource): Promise<DocumentModel> => {
  const payload = 'archive' in source ? { files: await textsOf(source.archive) } : source;
  return parseByKind(source.kind, payload, source.name);
});

async function textsOf(archive: Blob): Promise<Readonly<Record<string, string>>> {
  const { size } = archive;
  if (size === 0) throw new BookRefusal(EMPTY_BOOK);
  const read = async (from: number, to: number) =>
    new Uint8Array(await archive.slice(from, to).arrayBuffer());
  return readBookTexts({ size, read }, inflate);
}

/** One byte more than declared shows that there are more. */
const inflate: Inflate = (packed, size) => inflateSync(packed, { out: new Uint8Array(size + 1) });
