/**
 * The lines of a stretch of a file as hashes: what a comparison of files of any size works on. Texts are only made for lines
 * that somebody looks at.
 */

import { LINE_FEED_ENDS, type LineEnds, RETURN_ENDS } from '../core/diff/passed-over.ts';
import { hashText } from '../core/diff/text-hash.ts';
import type { EncodingId } from '../core/text/encodings.ts';
import { decode } from './decoder.ts';
import { walkPieces } from './line-pieces.ts';
import { textsOf } from './line-walker.ts';
import { type FileSource, LINE_FEED, readAt } from './reads.ts';
import { createLineHasher, HASH_BLOCK_BYTES } from './simd/line-hash.ts';

/** Bytes of an open file, from the beginning of a line to behind the end of one. */
export interface Stretch {
  readonly fd: number;
  readonly from: number;
  readonly to: number;
  readonly encoding: EncodingId;
}

/** Lines that follow each other. Valid until the next ones are asked for. */
export interface HashBatch {
  readonly count: number;
  /** Two numbers a line. */
  readonly hashes: Int32Array;
  /** The file offset behind each line. */
  readonly ends: Float64Array;
  /** 1 for a line of white space. */
  readonly blank: Uint8Array;
  readonly lineEnds: LineEnds;
}

export class FileShortenedError extends Error {
  constructor() {
    super('文件在对比时变短了，请重新对比');
  }
}

/** Hashes lines by their bytes, carriage returns at their ends aside. */
export function* hashBytes({ fd, from, to, encoding }: Stretch): Generator<HashBatch, void, void> {
  const hasher = createLineHasher();
  const { bytes } = hasher;
  /** The file offset of the first byte, and how many are there. */
  let position = from;
  let held = 0;

  const fill = () => {
    const wanted = Math.min(HASH_BLOCK_BYTES - held, to - position - held);
    if (readAt(fd, bytes, held, wanted, position + held) < wanted) throw new FileShortenedError();
    held += wanted;
    // The last line of a file may have no line feed.
    if (position + held === to && bytes[held - 1] !== LINE_FEED) bytes[held++] = LINE_FEED;
  };
  const forget = (length: number) => {
    bytes.copyWithin(0, length, held);
    position += length;
    held -= length;
  };
  const batchOf = (count: number, start: number): HashBatch => {
    const ends = new Float64Array(count);
    const blank = new Uint8Array(count);
    let lineStart = start;
    let lineEnds = 0;
    for (let line = 0; line < count; line++) {
      const end = hasher.ends[line]!;
      lineEnds |= bytes[end - 2] === RETURN && end - 1 > lineStart ? RETURN_ENDS : LINE_FEED_ENDS;
      ends[line] = Math.min(to, position + end);
      if (isBlank(bytes, lineStart, end, encoding)) blank[line] = 1;
      lineStart = end;
    }
    return { count, hashes: hasher.hashes, ends, blank, lineEnds };
  };

  while (position < to) {
    fill();
    let done = 0;
    for (;;) {
      const count = hasher.hashLines(done, held);
      if (count === 0) break;
      const batch = batchOf(count, done);
      done = hasher.ends[count - 1]!;
      yield batch;
    }
    if (done > 0) {
      forget(done);
      continue;
    }
    let lineFeed = -1;
    for (; lineFeed < 0; lineFeed = bytes.subarray(0, held).indexOf(LINE_FEED)) {
      forget(hasher.hashPart(held));
      fill();
    }
    hasher.endPart(lineFeed);
    const lineEnds = bytes[lineFeed - 1] === RETURN ? RETURN_ENDS : LINE_FEED_ENDS;
    forget(lineFeed + 1);
    yield {
      count: 1,
      hashes: hasher.hashes,
      ends: Float64Array.of(Math.min(to, position)),
      blank: new Uint8Array(1),
      lineEnds,
    };
  }
}

const RETURN = 0x0d;
const SPACE = 0x20;

function isBlank(bytes: Buffer, from: number, to: number, encoding: EncodingId): boolean {
  let at = from;
  while (at < to && bytes[at]! <= SPACE) at++;
  if (at === to) return true;
  return bytes[at]! >= 0x80 && decode(bytes.subarray(at, to), encoding).trim() === '';
}

/** By what the lines say, so that files in different encodings can be compared, or without what is to be ignored. */
export function* hashTexts(
  { fd, from, to, encoding }: Stretch,
  keyOf: (text: string) => string,
): Generator<HashBatch, void, void> {
  const source: FileSource = { fd, size: to };
  const walk = walkPieces(source, { fromByte: from });
  for (const piece of walk.pieces) {
    const texts = textsOf(piece, encoding);
    const count = texts.length;
    const hashes = new Int32Array(2 * count);
    const ends = new Float64Array(count);
    const blank = new Uint8Array(count);
    let end = piece.from;
    let lineEnds = 0;
    for (const [line, text] of texts.entries()) {
      lineEnds |= text.endsWith('\r') ? RETURN_ENDS : LINE_FEED_ENDS;
      hashText(keyOf(text), hashes, 2 * line);
      end = piece.bytes.indexOf(LINE_FEED, end) + 1 || piece.to;
      ends[line] = piece.start + Math.min(end, piece.to) - piece.from;
      if (text.trim() === '') blank[line] = 1;
    }
    yield { count, hashes, ends, blank, lineEnds };
  }
  if (walk.end().shortened) throw new FileShortenedError();
}

const FIRST_ROOM = 4096;

/** Lines that are kept as long as they are needed. */
export class HashedLines {
  count = 0;
  hashes = new Int32Array(2 * FIRST_ROOM);
  blank = new Uint8Array(FIRST_ROOM);
  lineEnds: LineEnds = 0;
  #ends = new Float64Array(FIRST_ROOM);
  /** Where the first line begins. */
  #start: number;
  readonly #batches: Iterator<HashBatch>;

  constructor(start: number, batches: Iterator<HashBatch>) {
    this.#start = start;
    this.#batches = batches;
  }

  /** The first byte of a line, or that behind the last one. */
  startOf(line: number): number {
    return line === 0 ? this.#start : this.#ends[line - 1]!;
  }

  /** Reads some more lines; false when there are none. */
  readOn(): boolean {
    const { value: batch } = this.#batches.next();
    if (!batch) return false;
    const all = this.count + batch.count;
    if (all > this.blank.length) this.#grow(Math.max(all, 2 * this.blank.length));
    this.hashes.set(batch.hashes.subarray(0, 2 * batch.count), 2 * this.count);
    this.#ends.set(batch.ends, this.count);
    this.blank.set(batch.blank, this.count);
    this.count = all;
    this.lineEnds |= batch.lineEnds;
    return true;
  }

  /** Forgets the first lines. */
  drop(count: number): void {
    this.#start = this.startOf(count);
    this.hashes.copyWithin(0, 2 * count, 2 * this.count);
    this.#ends.copyWithin(0, count, this.count);
    this.blank.copyWithin(0, count, this.count);
    this.count -= count;
  }

  /** Reads to the end and keeps nothing. Answers how many lines there were, with those kept so far. */
  countAll(): number {
    let all = 0;
    do {
      all += this.count;
      this.drop(this.count);
    } while (this.readOn());
    return all;
  }

  #grow(room: number): void {
    const { hashes, blank } = this;
    const ends = this.#ends;
    this.hashes = new Int32Array(2 * room);
    this.hashes.set(hashes);
    this.blank = new Uint8Array(room);
    this.blank.set(blank);
    this.#ends = new Float64Array(room);
    this.#ends.set(ends);
  }
}
