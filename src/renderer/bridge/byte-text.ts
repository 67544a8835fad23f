/** Bytes as text and back, for the value codec. */

/** As many arguments as one call takes in every browser. */
const BYTES_A_CALL = 0x8000;

export function bytesToText(bytes: Uint8Array): string {
  const parts: string[] = [];
  for (let from = 0; from < bytes.length; from += BYTES_A_CALL) {
    parts.push(String.fromCharCode(...bytes.subarray(from, from + BYTES_A_CALL)));
  }
  return btoa(parts.join(''));
}

export function textToBytes(text: string): Uint8Array<ArrayBuffer> {
  const binary = atob(text);
  const bytes = new Uint8Array(binary.length);
  for (let i = 0; i < binary.length; i++) bytes[i] = binary.charCodeAt(i);
  return bytes;
}
