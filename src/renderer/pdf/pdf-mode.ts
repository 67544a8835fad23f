/** PDF files in the window. The renderer comes with the first of them, so nothing else pays for it. */

import type { BinaryOpen } from '../../bridge/families/files.ts';
import type { FilePage } from '../shell/file-page.ts';
import type { PdfDesk } from './pdf-desk.ts';

export function wirePdfMode(page: FilePage): void {
  let desk: PdfDesk | null = null;
  page.opening.add({
    takes: ({ channel }) => channel === 'pdf',
    async prepare(answer, given) {
      const { createPdfDesk } = await import('./pdf-desk.ts');
      desk ??= createPdfDesk(page);
      return desk.prepare(answer as BinaryOpen, given);
    },
  });
}
