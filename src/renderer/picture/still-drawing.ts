/**
 * A drawing (SVG) as a page shows it. It is tried once before, and that says nothing about what it becomes later or in another
 * size. So whatever may change stands in a frame: a drawing within a drawing has one size, and time doesn't pass there.
 */

import { bytesToText } from '../bridge/byte-text.ts';
import { endMoves } from './ended-moves.ts';

export interface StillDrawing {
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly root: Element;
  /** It says only how it is shaped, and takes what room there is. */
  readonly isSizeless: boolean;
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

const DRAWING_TYPE = 'image/svg+xml';
const SVG = 'http://www.w3.org/2000/svg';
const XLINK = 'http://www.w3.org/1999/xlink';

/** Whatever isn't listed here may bring rules, movement or other documents along. */
const STILL_ELEMENT =
  /^(?:svg|g|defs|symbol|use|switch|a|title|desc|metadata|path|rect|circle|ellipse|line|polyline|polygon|text|tspan|textPath|linearGradient|radialGradient|stop|pattern|clipPath|mask|marker|image|filter|fe[A-Z]\w+)$/;
/** Elements of other languages that the browser draws or obeys. */
const LIVING = /xhtml|MathML/;
/** A length that is computed, perhaps from the size of the whole. Escapes may hide one. */
const COMPUTED = /\\|\b(?:var|env|attr|calc|min|max|clamp|round|mod|rem|abs|sign|if)\(/i;
const BITMAP = /^data:image\/(?:png|jpe?g|gif|webp|bmp|avif)[;,]/i;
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
  const isSizeless = /^$|%$/.test(root.getAttribute('width') ?? '');
  const isRead = root.namespaceURI === SVG && !OTHER_ENCODING.test(source);
  if (isRead && isStill(root)) return { bytes, root, isSizeless };

  const content = addressWith(isRead ? settle(root) : bytes);
  const size = `width="${width}" height="${height}"`;
  const frame =
    `<svg xmlns="${SVG}" viewBox="0 0 ${width} ${height}" ${isSizeless ? '' : size}>` +
    `<image ${size} href="${content}" style="color-scheme: ${scheme}"/></svg>`;
  return { bytes: new TextEncoder().encode(frame), root, isSizeless };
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

function isStill(root: Element): boolean {
  const document = root.ownerDocument;
  const hasSheet = [...document.childNodes].some(
    ({ nodeType }) => nodeType === Node.PROCESSING_INSTRUCTION_NODE,
  );
  return !hasSheet && [root, ...root.querySelectorAll('*')].every(isStillElement);
}

function isStillElement(element: Element): boolean {
  const { namespaceURI, localName } = element;
  if (namespaceURI !== SVG) return !LIVING.test(namespaceURI ?? '');
  return (
    STILL_ELEMENT.test(localName) &&
    Array.from(element.attributes).every(
      ({ name, value }) =>
        name.startsWith('data-') || (!COMPUTED.test(value) && (!/data:/i.test(value) || BITMAP.test(value))),
    )
  );
}

/** It shows what its movements lead to: what fades in is there. */
function settle(root: Element): Uint8Array {
  endMoves(root);
  const sheet = root.ownerDocument.createElementNS(SVG, 'style');
  sheet.textContent = '*, ::before, ::after { animation-delay: -1000s !important }';
  root.append(sheet);
  return new TextEncoder().encode(new XMLSerializer().serializeToString(root));
}
