/** What keys do while a book shows. */

import { type KeyRow, key } from '../shell/keys/press.ts';
import type { ReaderView } from './reader-view.ts';

export function createBookKeys(reader: ReaderView): readonly KeyRow[] {
  return [
    { meant: key(' ', 'PageDown', 'ArrowRight', 'ArrowDown'), act: () => void reader.nextPage() },
    { meant: key('PageUp', 'ArrowLeft', 'ArrowUp'), act: () => void reader.prevPage() },
    { meant: key('Home'), act: () => reader.gotoPage(1) },
    { meant: key('End'), act: () => reader.gotoPage(reader.pages) },
  ];
}
