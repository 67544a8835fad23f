/** Bytes as text and back, for the value codec. */
import type { CodecParts } from '../../bridge/wire/values.ts';

export const byteText = {
  bytesToText: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  // A copy with a memory block of its own: small buffers share one.
  textToBytes: (text) => new Uint8Array(Buffer.from(text, 'base64')),
} satisfies Pick<CodecParts, 'bytesToText' | 'textToBytes'>;

/** A multiple of three: each slice is text of its own. It takes about a millisecond. */
const SLICE_BYTES = 3 * 128 * 1024;

/** The same text in slices, each made when the page takes it. */
export function* slicesOfBytes(bytes: Uint8Array): Generator<string> {
  for (let from = 0; from < bytes.length; from += SLICE_BYTES) {
    yield byteText.bytesToText(bytes.subarray(from, from + SLICE_BYTES));
  }
}
