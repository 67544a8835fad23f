/** Decoding and encoding in the page, over the browser's own decoders. */

import { createTextCodec, type TextPlatform } from '../../core/text/text-codec.ts';

/** How many characters one call of `String.fromCharCode` takes without overflowing the stack. */
const CHARS_PER_CALL = 0x2000;

function decoderFor(label: string) {
  const decoder = new TextDecoder(label, { ignoreBOM: true });
  return (bytes: Uint8Array) => decoder.decode(bytes);
}

const browserPlatform: TextPlatform = {
  createDecoder: decoderFor,
  decodeUtf8: decoderFor('utf-8'),
  decodeLatin1(bytes) {
    let text = '';
    for (let i = 0; i < bytes.length; i += CHARS_PER_CALL) {
      text += String.fromCharCode(...bytes.subarray(i, i + CHARS_PER_CALL));
    }
    return text;
  },
  encodeUtf8: (text) => new TextEncoder().encode(text),
};

export const { decode, encode } = createTextCodec(browserPlatform);
