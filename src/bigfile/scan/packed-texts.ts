/**
 * Many texts in one buffer. It changes hands between threads at no cost, where as many strings would each be copied
 * and then looked after by the garbage collector of the main process.
 */

/** The texts in UTF-16, one after the other, and by text the byte offset of its end. */
export interface PackedTexts {
  readonly units: Uint8Array<ArrayBuffer>;
  readonly ends: Uint32Array<ArrayBuffer>;
}

export function packTexts(texts: readonly string[]): PackedTexts {
  const bytes = Buffer.allocUnsafeSlow(texts.reduce((sum, text) => sum + text.length, 0) * 2);
  const ends = new Uint32Array(texts.length);
  let end = 0;
  for (const [i, text] of texts.entries()) {
    end += bytes.write(text, end, 'utf16le');
    ends[i] = end;
  }
  return { units: bytes, ends };
}

export function unpackTexts({ units, ends }: PackedTexts): (index: number) => string {
  const bytes = Buffer.from(units.buffer, units.byteOffset, units.length);
  return (index) => bytes.toString('utf16le', index === 0 ? 0 : ends[index - 1], ends[index]);
}
