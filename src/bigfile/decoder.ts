/**
 * Decoding and encoding in the main process and its workers. The legacy encodings go through `iconv-lite`, since
 * Node's own decoders differ from the Encoding Standard in thousands of codes. Their tables are built at first use.
 */

import { getDecoder } from 'iconv-lite';
import type { Decoder } from '../core/text/encodings.ts';
import { createTextCodec, type TextPlatform } from '../core/text/text-codec.ts';
import { doubleByteDecoder } from './double-byte-decoder.ts';

function bufferOver(bytes: Uint8Array): Buffer {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

const nodePlatform: TextPlatform = {
  createDecoder(label) {
    const decoder = getDecoder(label, { stripBOM: false });
    // `end` flushes a cut character and resets the decoder for the next input.
    const exact: Decoder = (bytes) => decoder.write(bytes) + (decoder.end() ?? '');
    return label.startsWith('utf-16') ? exact : doubleByteDecoder(exact);
  },
  decodeUtf8: (bytes) => bufferOver(bytes).toString('utf8'),
  decodeLatin1: (bytes) => bufferOver(bytes).toString('latin1'),
  encodeUtf8: (text) => Buffer.from(text, 'utf8'),
};

export const { decode, encode } = createTextCodec(nodePlatform);
