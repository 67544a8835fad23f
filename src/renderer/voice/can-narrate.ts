/** Which files have text to read aloud: a page of a PDF file has places, but no order of reading. */

import type { Book, OpenFile, TextFile } from '../shell/open-file.ts';

export function canNarrate(file: OpenFile | null): file is TextFile | Book {
  return file?.kind === 'text' || file?.kind === 'book';
}
