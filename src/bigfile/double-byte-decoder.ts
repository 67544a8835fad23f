/**
 * Decodes the encodings of one and two bytes a character at the speed that whole-file scans need. Plain characters
 * come from a table; from its first other one on (a four-byte code, a sequence, a malformed byte) a line goes to
 * the exact decoder that the table is made from, so the two never differ.
 */

import { isAscii } from 'node:buffer';
import { charactersByCode } from '../core/text/double-byte.ts';
import type { Decoder } from '../core/text/encodings.ts';
import { SCAN_CHUNK_BYTES } from '../core/text/large-file-limits.ts';

const LINE_FEED = 0x0a;
/** Building the tables takes 10 ms: the first screen of a file doesn't wait for them. */
const BYTES_BEFORE_TABLES = 1024 * 1024;

export function doubleByteDecoder(exact: Decoder): Decoder {
  let bytesSeen = 0;
  let fast: Decoder | undefined;

  return (bytes) => {
    if (isAscii(bytes)) return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('latin1');
    bytesSeen += bytes.length;
    if (bytesSeen < BYTES_BEFORE_TABLES) return exact(bytes);
    fast ??= tableDecoder(exact);
    return fast(bytes);
  };
}

function tableDecoder(exact: Decoder): Decoder {
  const singles = singleByteCharacters(exact);
  const pairs = charactersByCode(exact);
  const shared = Buffer.alloc(2 * SCAN_CHUNK_BYTES);

  return (bytes) => {
    // No character has more UTF-16 units than bytes.
    const output = bytes.length * 2 <= shared.length ? shared : Buffer.alloc(bytes.length * 2);
    const units = new Uint16Array(output.buffer, output.byteOffset, output.length / 2);
    let length = 0;
    let i = 0;
    while (i < bytes.length) {
      const byte = bytes[i]!;
      const pair = byte < 0x80 ? 0 : pairs[(byte << 8) | bytes[i + 1]!]!;
      if (pair !== 0) {
        units[length++] = pair;
        i += 2;
      } else if (byte < 0x80 || singles[byte] !== 0) {
        units[length++] = singles[byte]!;
        i++;
      } else {
        // The line feed goes along: what an unfinished character becomes depends on the byte after it.
        const end = bytes.indexOf(LINE_FEED, i) + 1 || bytes.length;
        length += output.write(exact(bytes.subarray(i, end)), length * 2, 'utf16le') / 2;
        i = end;
      }
    }
    return output.toString('utf16le', 0, length * 2);
  };
}

/** By byte, the character it is on its own; 0 for the bytes that only begin one. */
function singleByteCharacters(exact: Decoder): Uint16Array {
  return Uint16Array.from({ length: 0x100 }, (_, byte) => {
    const character = exact(Uint8Array.of(byte));
    return character === '\ufffd' ? 0 : character.charCodeAt(0);
  });
}
