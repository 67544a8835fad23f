/** Turns the texts of one book into its model, away from the page's thread. */

import { strFromU8, type Unzipped, unzipSync } from 'fflate';
import type { DocumentModel } from '../../core/book/document.ts';
import { parseByKind } from '../../parsers/book.ts';
import { BookRefusal, countUnpacked, DAMAGED_BOOK, EMPTY_BOOK, isBookText } from '../../parsers/kind.ts';
import { serveJob } from '../worker-job.ts';
import type { BookSource } from './parse.ts';

serveJob(async (source: BookSource): Promise<DocumentModel> => {
  const payload = 'archive' in source ? { files: await textsOf(source.archive) } : source;
  return parseByKind(source.kind, payload, source.name);
});

/** Of a book that was dropped on the window without a place on the disk, which the main process can't read. */
async function textsOf(archive: Blob): Promise<Record<string, string>> {
  if (archive.size === 0) throw new BookRefusal(EMPTY_BOOK);
  const texts: Record<string, string> = {};
  for (const [name, text] of Object.entries(unpack(new Uint8Array(await archive.arrayBuffer())))) {
    texts[name] = strFromU8(text);
  }
  return texts;
}

function unpack(archive: Uint8Array): Unzipped {
  const count = countUnpacked();
  let seen = 0;
  try {
    return unzipSync(archive, {
      filter({ name, originalSize }) {
        count.entries(++seen);
        const isWanted = isBookText(name);
        if (isWanted) count.add(originalSize);
        return isWanted;
      },
    });
  } catch (error) {
    throw error instanceof BookRefusal ? error : new BookRefusal(DAMAGED_BOOK);
  }
}
