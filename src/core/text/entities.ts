/** The character references of HTML and XML. */

import { decodeHTMLStrict } from 'entities';

const REFERENCE = /&(?:#x([0-9A-Fa-f]+)|#([0-9]+)|[A-Za-z][A-Za-z0-9]*);/g;

/** Each reference once, from left to right; what isn't understood stays as written. */
export function decodeEntities(text: string): string {
  if (!text.includes('&')) return text;
  return text.replace(REFERENCE, (reference, hex?: string, decimal?: string) => {
    if (hex === undefined && decimal === undefined) return decodeHTMLStrict(reference);
    const code = hex === undefined ? Number(decimal) : Number.parseInt(hex, 16);
    const surrogate = code >= 0xd800 && code <= 0xdfff;
    return code === 0 || code > 0x10ffff || surrogate ? reference : String.fromCodePoint(code);
  });
}
