/** What a drawing among a book's pictures says of itself, before it is shown as a picture. */

import { addressIn } from '../picture/drawing-cost.ts';

export interface Drawing {
  /** It says only how it is shaped. */
  readonly isSizeless: boolean;
  /** The name of the picture that it shows and nothing else. As a picture itself it can't fetch that. */
  readonly framed: string | null;
}

/** `name` is its own in the archive. */
export function readDrawing(root: Element, name: string): Drawing {
  const width = root.getAttribute('width');
  const pictures = root.querySelectorAll('image');
  const [picture] = pictures;
  const isFrame = pictures.length === 1 && root.querySelector('text, path, use') === null;
  const href = picture && addressIn(picture);
  return {
    isSizeless: width === null || width.endsWith('%'),
    framed: isFrame && href && !/^\w+:/.test(href) ? nameBeside(name, href) : null,
  };
}

function nameBeside(name: string, href: string): string {
  const place = new URL(name.split('/').map(encodeURIComponent).join('/'), 'file:///');
  return decodeURIComponent(new URL(href, place).pathname.slice(1));
}
