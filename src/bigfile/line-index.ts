/**
 * The sparse line-start index of one file of any size: the byte offset of every 256th line, found by counting the
 * byte 0x0A alone, so that a change of encoding never invalidates it. Every read before, during and after a build
 * gives the same lines. The index never writes to the file and assumes that indexed bytes don't change.
 */

import { fstatSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { DEFAULT_ENCODING, type EncodingId, isLfSafe } from '../core/text/encodings.ts';
import {
  ANCHOR_DENSITY,
  ESTIMATE,
  FIRST_SCREEN_BYTES,
  SCAN_CHUNK_BYTES,
} from '../core/text/large-file-limits.ts';
import { withoutReturns } from '../core/text/line-ends.ts';
import { letGo } from './disk-turns.ts';
import { LineTooLongError } from './line-pieces.ts';
import { textsOf, walkLines } from './line-walker.ts';
import { type LongLine, readLongLine } from './long-line.ts';
import { openToRead } from './opened-file.ts';
import { endsWithLineFeed, type FilePart, type FileSource, LINE_FEED, readAsync, readAt } from './reads.ts';
import { type ByteBlock, borrowBlock, returnBlock } from './simd/byte-block.ts';

export interface FirstScreen {
  readonly lines: readonly string[];
  /** The only line is longer than what was read: this is its beginning. */
  readonly cut: boolean;
}

export interface LineCount {
  readonly count: number;
  readonly exact: boolean;
}

export interface IndexSlice {
  /** Bytes read by this call. */
  readonly scanned: number;
  readonly done: boolean;
  readonly lineCount: number;
}

export interface IndexGrowth {
  readonly grew: boolean;
  readonly addedLines: number;
  readonly truncated: boolean;
}

export interface BoundedLines {
  readonly lines: string[];
  /** The byte budget ended the answer: more lines follow, or the only one is longer than its text here. */
  readonly cut: boolean;
}

/** The open file of an index, for whoever reads it at length. It stays open until it is given back. */
export interface LentFile extends FileSource {
  giveBack(): void;
}

export class IndexClosedError extends Error {
  constructor() {
    super('文件已关闭');
  }
}

const FIRST_ANCHORS = 1024;
const READ_BYTES = 64 * 1024;
/** What is counted through at once on the way to a line; takes some milliseconds. */
const STRIDE_BYTES = 8 * 1024 * 1024;
/** Chunks that are read at the same time while the event loop goes on. */
const READS_AHEAD = 4;
/** Single lines this close to each other are read together. */
const NEIGHBOUR_LINES = 64;
/** Its fields are for everyone to read and for the index alone to change. */
export class LineIndex {
  readonly path: string;
  readonly density = ANCHOR_DENSITY;
  /** One read-only descriptor for the index's whole life; null once closed. */
  fd: number | null;
  /** The index describes exactly the bytes [0, size). */
  size: number;
  encoding: EncodingId;
  /** `anchors[i]` is the offset of line i × `density`, for i below `anchorCount`. The last one may equal `size`. */
  anchors = new Float64Array(FIRST_ANCHORS);
  anchorCount = 0;
  indexedBytes = 0;
  /** While incomplete, the line feeds counted so far; then the exact number of lines. */
  lineCount = 0;
  complete = false;
  /** Holds while `complete`; true for an empty file. */
  endsWithNewline = true;

  readonly #device: bigint;
  #borrowers = 0;
  /** The line start found last by `approach`. */
  #approached: { readonly line: number; readonly position: number } | null = null;

  /** `fd`: the file, where it is open already. `close` closes that, too. */
  constructor(
    path: string,
    { encoding = DEFAULT_ENCODING, fd }: { readonly encoding?: EncodingId; readonly fd?: number } = {},
  ) {
    this.path = path;
    this.fd = fd ?? openToRead(path);
    const { dev, size } = fstatSync(this.fd, { bigint: true });
    this.#device = dev;
    this.size = Number(size);
    this.encoding = encoding;
  }

  /** The lines of the first 64 KiB, whatever the file's size. Needs no build. */
  readFirstScreen(maxLines = 200): FirstScreen {
    const { fd, size } = this.#source();
    const bytes = Buffer.allocUnsafe(Math.min(FIRST_SCREEN_BYTES, size));
    const got = readAt(fd, bytes, 0, bytes.length, 0);
    const lineFeed = got < size ? bytes.subarray(0, got).lastIndexOf(LINE_FEED) : -1;
    const end = lineFeed > 0 ? lineFeed + 1 : got;
    // Nothing arrives of a file that a program has emptied at this moment, to write it anew.
    const cut = got > 0 && got < size && lineFeed <= 0;
    const lines = end === 0 ? [] : textsOf({ bytes, from: 0, to: end, start: 0, line: 0 }, this.encoding);
    if (cut) lines.push(withoutCutCharacter(lines.pop()!));
    return { lines: lines.slice(0, maxLines), cut: cut && lines.length <= maxLines };
  }

  /** From eight probes spread over the file; read afresh on every call. */
  estimateLineCount(): number {
    const { fd, size } = this.#source();
    if (size === 0) return 0;
    return withBlock((block) => {
      let sampledBytes = 0;
      let lineFeeds = 0;
      for (const { position, length } of probedParts(size)) {
        const got = readAt(fd, block.bytes, 0, length, position);
        sampledBytes += got;
        lineFeeds += block.countLines(0, got);
      }
      return Math.max(1, Math.round(size / (sampledBytes / lineFeeds)) || 0);
    });
  }

  /**
   * Indexes on from where the last call stopped, at most `budgetBytes`. A call that scans nothing and isn't done
   * met a file that became shorter: no further call will end it.
   */
  build(budgetBytes = Number.POSITIVE_INFINITY): IndexSlice {
    if (this.complete) return this.#slice(0);
    const { fd } = this.#source();
    return withBlock((block) => {
      let scanned = 0;
      while (this.indexedBytes < this.size && scanned < budgetBytes) {
        const wanted = Math.min(SCAN_CHUNK_BYTES, this.size - this.indexedBytes, budgetBytes - scanned);
        const got = readAt(fd, block.bytes, 0, wanted, this.indexedBytes);
        if (got === 0) break;
        this.#add(block, got);
        scanned += got;
      }
      this.#finish();
      return this.#slice(scanned);
    });
  }

  /**
   * Like `build`, with the reads off the event loop: a slow disk holds up no one. Other calls may come in between;
   * what they have indexed meanwhile isn't indexed again. Rejects with `IndexClosedError` when the index is closed.
   */
  async buildAhead(budgetBytes: number): Promise<IndexSlice> {
    const blocks = Array.from({ length: READS_AHEAD }, borrowBlock);
    let scanned = 0;
    try {
      while (!this.complete && this.indexedBytes < this.size && scanned < budgetBytes) {
        const { fd, size } = this.#source();
        const start = this.indexedBytes;
        const end = Math.min(size, start + budgetBytes - scanned);
        const reads = await Promise.allSettled(
          blocks.map((block, i) => {
            const position = start + i * SCAN_CHUNK_BYTES;
            const length = Math.min(SCAN_CHUNK_BYTES, end - position);
            return length > 0 ? readAsync(fd, block.bytes, 0, length, position) : { bytesRead: 0 };
          }),
        );
        if (this.fd === null) throw new IndexClosedError();
        if (this.indexedBytes !== start) continue;
        for (const [i, each] of reads.entries()) {
          if (each.status === 'rejected') throw each.reason;
          const got = each.value.bytesRead;
          this.#add(blocks[i]!, got);
          scanned += got;
          if (got < SCAN_CHUNK_BYTES) break;
        }
        if (this.indexedBytes === start) break;
      }
    } finally {
      for (const block of blocks) returnBlock(block);
    }
    if (!this.complete) this.#finish();
    return this.#slice(scanned);
  }

  /** Lines beyond what is indexed are found by counting on from the last anchor. Empty before the first build. */
  readLines(startLine: number, count: number): string[] {
    if (!(count > 0) || startLine < 0 || this.anchorCount === 0) return [];
    const near = this.#readNearAnchor(startLine, count);
    if (near) return near;
    const fromByte = this.#lineStart(startLine);
    return fromByte < 0 ? [] : this.#walk(this.#source(), fromByte, startLine, count);
  }

  readLine(line: number): string | undefined {
    return this.readLines(line, 1)[0];
  }

  /** The text of a line that was read. Carriage returns at its end belong to its ending, but where no line feed follows they are text. */
  withoutEnding(line: number, read: string): string {
    const isOpen = line === this.lineCount - 1 && !this.endsWithNewline;
    return isOpen ? read : withoutReturns(read);
  }

  /** Like `readLines`, from at most `maxBytes` of the file. Only a line that is longer by itself comes cut. */
  readLinesWithin(startLine: number, count: number, maxBytes: number): BoundedLines {
    if (!(count > 0) || startLine < 0 || this.anchorCount === 0) return { lines: [], cut: false };
    const { fd, size } = this.#source();
    const fromByte = this.#lineStart(startLine);
    if (fromByte < 0) return { lines: [], cut: false };
    const end = Math.min(size, fromByte + maxBytes);
    const lines = this.#walk({ fd, size: end }, fromByte, startLine, count + 1);
    if (lines.length > count || end === size) return { lines: lines.slice(0, count), cut: false };

    // What was read may end inside a line.
    if (endsWithLineFeed({ fd, size: end })) return { lines, cut: lines.length < count };
    if (lines.length === 1) return { lines: lines.map(withoutCutCharacter), cut: true };
    return { lines: lines.slice(0, -1), cut: true };
  }

  /** The texts of any lines, in the order asked for, up to the first that doesn't exist. Neighbours share a read. */
  readLinesAt(lines: ArrayLike<number>): string[] {
    const texts: string[] = [];
    for (let i = 0; i < lines.length; ) {
      const first = lines[i]!;
      let end = i + 1;
      while (lines[end]! > lines[end - 1]! && lines[end]! - first < NEIGHBOUR_LINES) end++;
      let run: string[];
      try {
        run = this.readLines(first, lines[end - 1]! - first + 1);
      } catch (error) {
        // Between two of them may lie a line that no text can hold.
        if (end === i + 1 || !(error instanceof LineTooLongError)) throw error;
        end = i + 1;
        run = this.readLines(first, 1);
      }
      for (; i < end; i++) {
        const text = run[lines[i]! - first];
        if (text === undefined) return texts;
        texts.push(text);
      }
    }
    return texts;
  }

  getLineCount(): LineCount {
    return this.complete
      ? { count: this.lineCount, exact: true }
      : { count: this.estimateLineCount(), exact: false };
  }

  memoryBytes(): number {
    return this.anchorCount * Float64Array.BYTES_PER_ELEMENT;
  }

  /**
   * Takes up what was appended to the file: at most `budgetBytes` of it at once, the rest is left to `build`. An
   * unfinished index only learns the new size. A file that became shorter changes nothing: the index is to be replaced.
   */
  extend(budgetBytes = Number.POSITIVE_INFINITY): IndexGrowth {
    this.#source();
    const size = this.#sizeOnDisk();
    if (size <= this.size) return { grew: false, addedLines: 0, truncated: size < this.size };
    this.size = size;
    if (!this.complete) return { grew: true, addedLines: 0, truncated: false };

    const before = this.lineCount;
    // The unterminated last line may go on now.
    if (!this.endsWithNewline) this.lineCount--;
    this.complete = false;
    this.build(budgetBytes);
    return { grew: true, addedLines: this.lineCount - before, truncated: false };
  }

  /**
   * Whether the lines that another index knows begin at the same bytes here, going by every 256th of them and by their number.
   * This index is complete.
   */
  hasLinesOf({ anchors, anchorCount, size, lineCount, complete }: LineIndex): boolean {
    for (let i = 0; i < anchorCount; i++) if (anchors[i] !== this.anchors[i]) return false;
    if (!complete || size === 0) return true;
    if (size === this.size) return lineCount === this.lineCount;
    // It has grown since: the last of those lines begins before their end, and the next one doesn't.
    const [last, next] = [this.#lineStart(lineCount - 1), this.#lineStart(lineCount)];
    return last >= 0 && last < size && (next < 0 || next >= size);
  }

  /** Reads nothing: lines begin at the same bytes in every encoding that is taken. */
  setEncoding(encoding: EncodingId): boolean {
    if (encoding === this.encoding) return false;
    if (!isLfSafe(encoding)) throw new Error(`${encoding} 的换行不是单字节，现有行索引对它不成立`);
    this.encoding = encoding;
    return true;
  }

  /** Learns from an index of the same bytes what it would find out by reading them. */
  takeOver(known: LineIndex): void {
    const { anchors, anchorCount, size, indexedBytes, lineCount, complete, endsWithNewline } = known;
    Object.assign(this, { anchors, anchorCount, size, indexedBytes, lineCount, complete, endsWithNewline });
  }

  /** Texts are read in another encoding than the index's own while `work` runs. */
  readAs<Result>(encoding: EncodingId, work: () => Result): Result {
    const own = this.encoding;
    this.setEncoding(encoding);
    try {
      return work();
    } finally {
      this.setEncoding(own);
    }
  }

  /** Lends the open file, whose last bytes can be read even once nothing is at its path any more. */
  lend(): LentFile {
    const { fd, size } = this.#source();
    this.#borrowers++;
    let isLent = true;
    const giveBack = () => {
      if (isLent && --this.#borrowers === 0 && this.fd === null) letGo(this.#device, fd);
      isLent = false;
    };
    return { fd, size, giveBack };
  }

  close(): void {
    if (this.fd !== null && this.#borrowers === 0) letGo(this.#device, this.fd);
    this.fd = null;
  }

  /**
   * Finds where a line begins, in slices that let others through, so that the next read starts there. Only behind very
   * long lines is that more than a look.
   */
  async approach(line: number): Promise<void> {
    if (this.stretchOf(line) <= STRIDE_BYTES) return;
    let [position, skip] = this.#anchorOf(line);
    while (skip > 0 && position < this.size) {
      [position, skip] = this.#skip(position, skip, position + STRIDE_BYTES);
      await nextTurn();
    }
    if (skip === 0) this.#approached = { line, position };
  }

  /** The offset of a line; the size beyond the last one. */
  async startOf(line: number): Promise<number> {
    if (line === 0) return 0;
    await this.approach(line);
    const start = this.#lineStart(line);
    return start < 0 ? this.size : start;
  }

  /** The bytes between the anchors around a line: many where long lines stand. */
  stretchOf(line: number): number {
    const anchor = Math.min(Math.floor(line / this.density), this.anchorCount - 1);
    const end = anchor + 1 < this.anchorCount ? this.anchors[anchor + 1]! : this.indexedBytes;
    return end - this.anchors[anchor]!;
  }

  /** One line of any length, in slices that let others through; cut behind `maxBytes`. Null where there is none. */
  async readLongLine(line: number, maxBytes: number): Promise<LongLine | null> {
    await this.approach(line);
    const start = this.#lineStart(line);
    return start < 0 ? null : readLongLine(() => this.#source(), start, maxBytes, this.encoding);
  }

  #source(): FileSource {
    if (this.fd === null) throw new IndexClosedError();
    return { fd: this.fd, size: this.size };
  }

  #sizeOnDisk(): number {
    return fstatSync(this.fd!).size;
  }

  #slice(scanned: number): IndexSlice {
    return { scanned, done: this.complete, lineCount: this.lineCount };
  }

  /** Counts the next `length` bytes of the file, which stand at the start of the block. */
  #add(block: ByteBlock, length: number): void {
    if (this.anchorCount === 0) this.#addAnchor(0);
    let at = 0;
    for (;;) {
      const left = this.density - (this.lineCount % this.density);
      const next = block.skipLines(at, length, left);
      if (next < 0) {
        this.lineCount += -1 - next;
        break;
      }
      this.lineCount += left;
      this.#addAnchor(this.indexedBytes + next);
      at = next;
    }
    this.indexedBytes += length;
  }

  #addAnchor(offset: number): void {
    if (this.anchorCount === this.anchors.length) {
      const grown = new Float64Array(Math.ceil(this.anchors.length * 1.5));
      grown.set(this.anchors);
      this.anchors = grown;
    }
    this.anchors[this.anchorCount++] = offset;
  }

  #finish(): void {
    if (this.anchorCount === 0) this.#addAnchor(0);
    if (this.indexedBytes < this.size) return;
    this.endsWithNewline = this.size === 0 || endsWithLineFeed(this.#source());
    if (!this.endsWithNewline) this.lineCount++;
    this.complete = true;
  }

  /** The common read: the lines stand in the 64 KiB behind their anchor, and nothing else is decoded. */
  #readNearAnchor(startLine: number, count: number): string[] | null {
    const { fd, size } = this.#source();
    const [position, skip] = this.#anchorOf(startLine);
    return withBlock((block) => {
      const { bytes } = block;
      const got = readAt(fd, bytes, 0, Math.min(READ_BYTES, size - position), position);
      const from = skip === 0 ? 0 : block.skipLines(0, got, skip);
      const toEnd = position + got === size;
      if (from < 0 || from === got) return toEnd ? [] : null;
      const next = block.skipLines(from, got, count);
      if (next < 0 && !toEnd) return null;
      const to = next < 0 ? got : next;
      return textsOf({ bytes, from, to, start: position + from, line: startLine }, this.encoding);
    });
  }

  #anchorOf(line: number): readonly [position: number, skip: number] {
    const anchor = Math.min(Math.floor(line / this.density), this.anchorCount - 1);
    const known = this.#approached;
    if (known && known.line <= line && known.line > anchor * this.density) {
      return [known.position, line - known.line];
    }
    return [this.anchors[anchor]!, line - anchor * this.density];
  }

  /** The offset of a line, or −1 beyond the last one. */
  #lineStart(line: number): number {
    const [position, skip] = this.#skip(...this.#anchorOf(line), this.size);
    return skip === 0 && position < this.size ? position : -1;
  }

  /** Passes line feeds from a position on: answers how far that came, and how many are still to pass. */
  #skip(position: number, skip: number, end: number): [position: number, skip: number] {
    const { fd, size } = this.#source();
    const limit = Math.min(end, size);
    return withBlock((block) => {
      while (skip > 0 && position < limit) {
        const got = readAt(fd, block.bytes, 0, Math.min(SCAN_CHUNK_BYTES, limit - position), position);
        if (got === 0) break;
        const next = block.skipLines(0, got, skip);
        position += next < 0 ? got : next;
        skip = next < 0 ? skip + next + 1 : 0;
      }
      return [position, skip];
    });
  }

  #walk(source: FileSource, fromByte: number, fromLine: number, count: number): string[] {
    const lines: string[] = [];
    const collect = (text: string) => {
      if (lines.length === count) return false;
      lines.push(text);
      return true;
    };
    walkLines(source, collect, { fromByte, fromLine, encoding: this.encoding });
    return lines;
  }
}

/** A text cut inside a character ends with a replacement character that the file doesn't hold. */
function withoutCutCharacter(text: string): string {
  return text.endsWith('\ufffd') ? text.slice(0, -1) : text;
}

/** Where an estimate looks at a file of this size. */
export function probedParts(size: number): readonly FilePart[] {
  const length = Math.min(ESTIMATE.PROBE_BYTES, size);
  return Array.from({ length: ESTIMATE.PROBES }, (_, i) => ({
    position: Math.min(Math.floor((size / ESTIMATE.PROBES) * i), size - length),
    length,
  }));
}

function withBlock<Result>(use: (block: ByteBlock) => Result): Result {
  const block = borrowBlock();
  try {
    return use(block);
  } finally {
    returnBlock(block);
  }
}
