/**
 * Tables of the two-byte codes of a legacy encoding, both ways, derived from its decoder: what is written always
 * reads back. Every such encoding has its lead bytes in 0x81 to 0xFE and its trail bytes in 0x40 to 0xFE.
 */

import type { Decoder } from './encodings.ts';

const LINE_FEED = 0x0a;

/** By code (lead × 256 + trail), the UTF-16 unit it stands for; 0 where it stands for none or for several. */
export function charactersByCode(decode: Decoder): Uint16Array {
  const codes: number[] = [];
  for (let lead = 0x81; lead <= 0xfe; lead++) {
    for (let trail = 0x40; trail <= 0xfe; trail++) codes.push((lead << 8) | trail);
  }
  // A line feed is never part of a character, so it keeps the codes apart in a single conversion.
  const bytes = new Uint8Array(codes.length * 3);
  codes.forEach((code, i) => {
    bytes.set([code >> 8, code & 0xff, LINE_FEED], i * 3);
  });
  const characters = decode(bytes).split('\n');

  const table = new Uint16Array(0x10000);
  codes.forEach((code, i) => {
    const character = characters[i]!;
    if (character.length === 1 && character !== '\ufffd') table[code] = character.charCodeAt(0);
  });
  return table;
}

/** By UTF-16 unit, its code, 0 where it has none. Of several codes for one character the smallest wins. */
export function codesByCharacter(decode: Decoder): Uint16Array {
  const table = new Uint16Array(0x10000);
  charactersByCode(decode).forEach((unit, code) => {
    if (unit !== 0 && table[unit] === 0) table[unit] = code;
  });
  return table;
}
