/** Bytes as text and back, for the value codec. */
import type { CodecParts } from '../../bridge/wire/values.ts';

export const byteText: Pick<CodecParts, 'bytesToText' | 'textToBytes'> = {
  bytesToText: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  // A copy with a memory block of its own: small buffers share one.
  textToBytes: (text) => new Uint8Array(Buffer.from(text, 'base64')),
};
