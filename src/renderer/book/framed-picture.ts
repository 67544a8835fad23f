import { addressIn } from '../picture/still-drawing.ts';

/**
 * The name of the picture that a drawing shows and nothing else, null for any other drawing. As a picture itself it can't fetch
 * that. `name` is its own in the archive.
 */
export function framedPicture(drawing: Element, name: string): string | null {
  const pictures = drawing.querySelectorAll('image');
  const [picture] = pictures;
  const isFrame = pictures.length === 1 && drawing.querySelector('text, path, use') === null;
  const href = picture && addressIn(picture);
  return isFrame && href && !/^\w+:/.test(href) ? nameBeside(name, href) : null;
}

function nameBeside(name: string, href: string): string {
  const place = new URL(name.split('/').map(encodeURIComponent).join('/'), 'file:///');
  return decodeURIComponent(new URL(href, place).pathname.slice(1));
}
