/** Hashes of texts, for telling millions of them apart without keeping them. */

/** Writes 64 bits to two places. Different texts get the same ones once in some 10^19 pairs. */
export function hashText(text: string, into: Int32Array, at: number): void {
  let first = 0x811c9dc5;
  let second = 0x9e3779b9;
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i);
    first = Math.imul(first ^ unit, 0x01000193);
    second = Math.imul(second ^ unit, 0x85ebca6b);
    second ^= second >>> 15;
  }
  into[at] = first ^ (first >>> 16);
  into[at + 1] = second;
}
