/**
 * Decoding and encoding in the main process and its workers. The legacy encodings go through `iconv-lite`, since
 * Node's own decoders differ from the Encoding Standard in thousands of codes. It is large, and loaded at first use: a
 * start never waits for it.
 */

import { createRequire } from 'node:module';
import { type Decoder, type EncodingId, encodingSpec } from '../core/text/encodings.ts';
import { createTextCodec, type TextPlatform } from '../core/text/text-codec.ts';
import { doubleByteDecoder } from './double-byte-decoder.ts';

const load = createRequire(import.meta.url);
let legacy: typeof import('iconv-lite') | undefined;

function legacyDecoder(label: string) {
  legacy ??= load('iconv-lite') as typeof import('iconv-lite');
  return legacy.getDecoder(label, { stripBOM: false });
}

function bufferOver(bytes: Uint8Array): Buffer {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

const nodePlatform: TextPlatform = {
  createDecoder(label) {
    const decoder = legacyDecoder(label);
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
    const decoder = legacyDecoder(label);
    return { write: (bytes) => decoder.write(bytes), end: () => decoder.end() ?? '' };
  }
  if (id === 'latin1') return { write: (bytes) => bytes.toString('latin1'), end: () => '' };
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  return { write: (bytes) => decoder.decode(bytes, { stream: true }), end: () => decoder.decode() };
}
