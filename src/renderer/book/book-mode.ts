/**
 * The book reader's place in the window. Its code comes with the first book, so a text never pays for it; the reader keeps
 * its book when the window shows something else, until the file is closed.
 */

import type { FilePage } from '../shell/file-page.ts';
import type { BookDesk } from './book-desk.ts';
import { type BookFile, parseBook } from './parse.ts';

export function wireBookMode(page: FilePage): void {
  let desk: BookDesk | null = null;

  page.opening.add({
    takes: ({ channel }) => channel === undefined || channel === 'whole',
    async prepare(answer, given) {
      const [doc, { createBookDesk }] = await Promise.all([
        parseBook(page, answer as BookFile, given),
        import('./book-desk.ts'),
      ]);
      desk ??= createBookDesk(page);
      return desk.enter(doc, answer);
    },
  });
  page.onChange(['file'], () => {
    if (!page.state.file) desk?.clear();
  });
}
