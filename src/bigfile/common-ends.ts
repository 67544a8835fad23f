/**
 * How many lines two files have in common at their beginning and at their end, found by comparing bytes: as fast as they can
 * be read. Most versions of a file differ in a small part of it.
 */

import { FileShortenedError, type Stretch } from './line-hashes.ts';
import { endsWithLineFeed, LINE_FEED, readAt } from './reads.ts';
import { type ByteBlock, borrowBlock, returnBlock } from './simd/byte-block.ts';

export interface CommonEnds {
  /** Lines. */
  readonly prefix: number;
  readonly suffix: number;
  /** What is left between them. */
  readonly a: Stretch;
  readonly b: Stretch;
}

const CHUNK_BYTES = 1024 * 1024;

/** `onProgress` hears of the bytes compared so far. Both files are in the same encoding. */
export function commonEnds(a: Stretch, b: Stretch, onProgress: (bytes: number) => void): CommonEnds {
  const [inA, inB] = [borrowBlock(), borrowBlock()];
  try {
    const start = commonStart(a, b, { inA, inB, onProgress });
    const [restA, restB] = [
      { ...a, from: a.from + start.bytes },
      { ...b, from: b.from + start.bytes },
    ];
    // Whether the last line has a line feed makes no difference.
    const [endA, endB] = [withoutLineFeed(restA), withoutLineFeed(restB)];
    const end = commonEnd(endA, endB, {
      inA,
      inB,
      onProgress: (bytes) => onProgress(start.bytes + bytes),
    });
    return {
      prefix: start.lines,
      suffix: end.lines,
      a: end.lines === 0 ? restA : { ...restA, to: endA.to - end.bytes },
      b: end.lines === 0 ? restB : { ...restB, to: endB.to - end.bytes },
    };
  } finally {
    returnBlock(inA);
    returnBlock(inB);
  }
}

/** Where both files are read to. */
interface Reading {
  readonly inA: ByteBlock;
  readonly inB: ByteBlock;
  onProgress(bytes: number): void;
}

/** Whole lines, and the bytes that they take in both files. */
interface CommonLines {
  readonly lines: number;
  readonly bytes: number;
}

function commonStart(a: Stretch, b: Stretch, { inA, inB, onProgress }: Reading): CommonLines {
  const length = Math.min(a.to - a.from, b.to - b.from);
  let lines = 0;
  /** The end of the last line that is equal. */
  let bytes = 0;
  for (let at = 0; at < length; at += CHUNK_BYTES) {
    const size = Math.min(CHUNK_BYTES, length - at);
    read(a, a.from + at, size, inA);
    read(b, b.from + at, size, inB);
    const equal = equalBytes(inA.bytes, inB.bytes, size);
    lines += inA.countLines(0, equal);
    const lineFeed = equal > 0 ? inA.bytes.lastIndexOf(LINE_FEED, equal - 1) : -1;
    if (lineFeed >= 0) bytes = at + lineFeed + 1;
    if (equal < size) return { lines, bytes };
    onProgress(at + size);
  }
  // A last line without its line feed is only the same where both files end.
  const isWhole = a.to - a.from === b.to - b.from && bytes < length;
  return isWhole ? { lines: lines + 1, bytes: length } : { lines, bytes };
}

function commonEnd(a: Stretch, b: Stretch, { inA, inB, onProgress }: Reading): CommonLines {
  const length = Math.min(a.to - a.from, b.to - b.from);
  let lines = 0;
  /** Equal bytes at the end, from behind the first line feed that is equal. */
  let bytes = 0;
  for (let at = 0; at < length; at += CHUNK_BYTES) {
    const size = Math.min(CHUNK_BYTES, length - at);
    read(a, a.to - at - size, size, inA);
    read(b, b.to - at - size, size, inB);
    const equal = equalBytesAtEnd(inA.bytes, inB.bytes, size);
    lines += inA.countLines(size - equal, size);
    const lineFeed = inA.bytes.subarray(size - equal, size).indexOf(LINE_FEED);
    if (lineFeed >= 0) bytes = at + equal - lineFeed - 1;
    if (equal < size) break;
    onProgress(at + size);
  }
  return { lines, bytes };
}

function withoutLineFeed(stretch: Stretch): Stretch {
  const { fd, from, to } = stretch;
  return to > from && endsWithLineFeed({ fd, size: to }) ? { ...stretch, to: to - 1 } : stretch;
}

function read({ fd }: Stretch, position: number, length: number, { bytes }: ByteBlock): void {
  if (readAt(fd, bytes, 0, length, position) < length) throw new FileShortenedError();
}

/** How many of the first `size` bytes are equal before the first that differ. */
function equalBytes(a: Buffer, b: Buffer, size: number): number {
  let from = 0;
  let to = size;
  if (a.compare(b, 0, size, 0, size) === 0) return size;
  while (to - from > 1) {
    const middle = (from + to) >>> 1;
    if (a.compare(b, from, middle, from, middle) === 0) from = middle;
    else to = middle;
  }
  return from;
}

function equalBytesAtEnd(a: Buffer, b: Buffer, size: number): number {
  let from = 0;
  let to = size;
  if (a.compare(b, 0, size, 0, size) === 0) return size;
  while (to - from > 1) {
    const middle = (from + to) >>> 1;
    if (a.compare(b, middle, to, middle, to) === 0) to = middle;
    else from = middle;
  }
  return size - to;
}
