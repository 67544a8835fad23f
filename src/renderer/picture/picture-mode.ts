/** Pictures in the window. Their view comes with the first of them. */

import type { BinaryOpen } from '../../bridge/families/files.ts';
import type { FilePage } from '../shell/file-page.ts';
import type { PictureDesk } from './picture-desk.ts';

export function wirePictureMode(page: FilePage): void {
  let desk: PictureDesk | null = null;
  page.opening.add({
    takes: ({ channel }) => channel === 'image',
    async prepare(answer) {
      const { createPictureDesk } = await import('./picture-desk.ts');
      desk ??= createPictureDesk(page);
      return desk.prepare(answer as BinaryOpen);
    },
  });
}
