/** The links of a PDF page, each over its words: to another place in the file, or to an address for the system to open. */

import type { PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { element } from '../dom/element.ts';
import type { Destination } from './link-target.ts';

interface LinkNote {
  readonly subtype: string;
  /** In the page's own points. */
  readonly rect: readonly number[];
  readonly dest?: Destination;
  /** Only a web or mail address. */
  readonly url?: string;
}

/** A page whose links can't be read has none. */
export async function linksOf(
  page: PDFPageProxy,
  go: (destination: Destination) => void,
): Promise<readonly HTMLAnchorElement[]> {
  const notes: readonly LinkNote[] = await page.getAnnotations().catch(() => []);
  const viewport = page.getViewport({ scale: 1 });
  return notes.flatMap(({ subtype, rect, dest, url }) => {
    if (subtype !== 'Link' || !(dest || url)) return [];
    const link = element('a', { className: 'pdf-link', href: url ?? '#', draggable: false });
    if (url) Object.assign(link, { target: '_blank', rel: 'noopener noreferrer', title: url });
    else {
      link.addEventListener('click', (event) => {
        event.preventDefault();
        go(dest);
      });
    }
    const [x1, y1, x2, y2] = viewport.convertToViewportRectangle([...rect]) as [
      number,
      number,
      number,
      number,
    ];
    const share = (px: number, whole: number) => `${(100 * px) / whole}%`;
    link.style.left = share(Math.min(x1, x2), viewport.width);
    link.style.top = share(Math.min(y1, y2), viewport.height);
    link.style.width = share(Math.abs(x2 - x1), viewport.width);
    link.style.height = share(Math.abs(y2 - y1), viewport.height);
    return [link];
  });
}
