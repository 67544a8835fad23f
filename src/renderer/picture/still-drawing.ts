/**
 * A drawing (SVG) as a page shows it. It is tried once before, and that says nothing about what it becomes later or in another
 * size. So whatever may change stands in a frame: a drawing within a drawing has one size, and time doesn't pass there.
 */

import { bytesToText } from '../bridge/byte-text.ts';
import { endMoves } from './ended-moves.ts';
import { isStill, mayLookDark } from './stillness.ts';

export interface StillDrawing {
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly root: Element;
  /** It says only how it is shaped, and takes what room there is. */
  readonly isSizeless: boolean;
  /** It may look otherwise on a dark paper. */
  readonly hasDarkLook: boolean;
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

const DRAWING_TYPE = 'image/svg+xml';
const SVG = 'http://www.w3.org/2000/svg';
const XLINK = 'http://www.w3.org/1999/xlink';

const OTHER_ENCODING = /^<\?xml[^>]*\sencoding\s*=\s*["'](?!utf-8["'])/i;

export const addressIn = (element: Element): string | null =>
  element.getAttribute('href') ?? element.getAttributeNS(XLINK, 'href');

/** `size`: its own. `scheme`: in place of that of the page around it. */
export function standStill(
  bytes: Uint8Array<ArrayBuffer>,
  { width, height }: Size,
  scheme = '',
): StillDrawing {
  const source = new TextDecoder().decode(bytes);
  const { documentElement: root } = new DOMParser().parseFromString(source, DRAWING_TYPE);
  const isSizeless = ['width', 'height'].every((name) => /^$|%$/.test(root.getAttribute(name)?.trim() ?? ''));
  const isRead = root.namespaceURI === SVG && !OTHER_ENCODING.test(source);
  if (isRead && isStill(root)) return { bytes, root, isSizeless, hasDarkLook: false };

  const hasDarkLook = !isRead || mayLookDark(root);
  const content = addressWith(isRead ? settle(root) : bytes);
  const size = `width="${width}" height="${height}"`;
  const frame =
    `<svg xmlns="${SVG}" viewBox="0 0 ${width} ${height}" ${isSizeless ? '' : size}>` +
    `<image ${size} href="${content}" style="color-scheme: ${scheme}"/></svg>`;
  return { bytes: new TextEncoder().encode(frame), root, isSizeless, hasDarkLook };
}

/** By an address that holds the drawing itself: of any other, a canvas lets nobody read what some drawings have left there. */
export async function load(drawing: Uint8Array): Promise<HTMLImageElement> {
  const image = new Image();
  image.src = addressWith(drawing);
  await image.decode();
  return image;
}

/** Loads in a fifth of the time that the address of a `Blob` takes. */
export const addressWith = (drawing: Uint8Array) => `data:${DRAWING_TYPE};base64,${bytesToText(drawing)}`;

/** It shows what its movements lead to: what fades in is there. */
function settle(root: Element): Uint8Array {
  endMoves(root);
  const sheet = root.ownerDocument.createElementNS(SVG, 'style');
  sheet.textContent = '*, ::before, ::after { animation-delay: -1000s !important }';
  root.append(sheet);
  return new TextEncoder().encode(new XMLSerializer().serializeToString(root));
}
