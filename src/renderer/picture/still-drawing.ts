/**
 * A drawing (SVG) as a page shows it. It is tried once before, and that says nothing about what it becomes later or in another
 * size. So whatever may change stands in a frame: a drawing within a drawing has one size, and time doesn't pass there.
 */

import { bytesToText } from '../bridge/byte-text.ts';
import { endMoves } from './ended-moves.ts';
import { endRules } from './ended-rules.ts';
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
export const SVG = 'http://www.w3.org/2000/svg';
const XLINK = 'http://www.w3.org/1999/xlink';

/** The first two bytes, and what they say. */
const UTF_16 = new Map([
  [0xfffe, 'utf-16le'],
  [0xfeff, 'utf-16be'],
]);

/** As the browser reads a drawing, whatever encoding that names. */
export const textOf = (drawing: Uint8Array): string =>
  new TextDecoder(UTF_16.get(256 * drawing[0]! + drawing[1]!)).decode(drawing);

export const addressIn = (element: Element): string | null =>
  element.getAttribute('href') ?? element.getAttributeNS(XLINK, 'href');

/** With both sides left open or in parts of the room. */
export const isSizeless = (...sides: readonly (string | null)[]): boolean =>
  sides.every((side) => /^(?:auto)?$|%$/.test(side?.trim() ?? ''));

/** `size`: its own. `scheme`: in place of that of the page around it. */
export function standStill(
  bytes: Uint8Array<ArrayBuffer>,
  { width, height }: Size,
  scheme = '',
): StillDrawing {
  const { documentElement: root } = new DOMParser().parseFromString(textOf(bytes), DRAWING_TYPE);
  const takesRoom = isSizeless(root.getAttribute('width'), root.getAttribute('height'));
  const isRead = root.namespaceURI === SVG;
  if (isRead && isStill(root)) return { bytes, root, isSizeless: takesRoom, hasDarkLook: false };

  const hasDarkLook = !isRead || mayLookDark(root);
  const content = addressWith(isRead ? settle(root) : bytes);
  const size = `width="${width}" height="${height}"`;
  const frame =
    `<svg xmlns="${SVG}" viewBox="0 0 ${width} ${height}" ${takesRoom ? '' : size}>` +
    `<image ${size} href="${content}" style="color-scheme: ${scheme}"/></svg>`;
  return { bytes: new TextEncoder().encode(frame), root, isSizeless: takesRoom, hasDarkLook };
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
  endRules(root);
  return new TextEncoder().encode(new XMLSerializer().serializeToString(root));
}
