/**
 * Decoding and encoding in the main process and its workers. The legacy encodings go through `iconv-lite`, since
 * Node's own decoders differ from the Encoding Standard in thousands of codes. Their tables are built at first use.
 */

import { getDecoder } from 'iconv-lite';
import { type Decoder, type EncodingId, encodingSpec } from '../core/text/encodings.ts';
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

/** For one text whose bytes come in parts, which may end anywhere. */
export interface PartDecoder {
  write(bytes: Buffer): string;
  /** What the last part has left unfinished. */
  end(): string;
}

export function partDecoder(id: EncodingId): PartDecoder {
  const { decoder: label } = encodingSpec(id);
  if (label) {
    const decoder = getDecoder(label, { stripBOM: false });
    return { write: (bytes) => decoder.write(bytes), end: () => decoder.end() ?? '' };
  }
  if (id === 'latin1') return { write: (bytes) => bytes.toString('latin1'), end: () => '' };
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  return { write: (bytes) => decoder.decode(bytes, { stream: true }), end: () => decoder.decode() };
}
