/**
 * Cuts a stretch of a file into pieces of whole lines, whatever its size, with exact offsets and line numbers. With
 * needles, only the lines that hold one of them come out. A line longer than a read is gathered and comes alone.
 */

import {
  canReadWholeAsString,
  SCAN_CHUNK_BYTES,
  V8_MAX_STRING_CHARS,
} from '../core/text/large-file-limits.ts';
import { type FileSource, LINE_FEED, readAt } from './reads.ts';
import { type ByteBlock, borrowBlock, type Needle, returnBlock } from './simd/byte-block.ts';

/** The first read is small: a reader of a few lines stops there. */
const FIRST_READ_BYTES = 64 * 1024;

/**
 * Strings beyond some 100 KB live in a part of the heap that is several times as slow to fill, so text is made in
 * pieces of about this size.
 */
const PIECE_BYTES = 32 * 1024;

export interface WalkOptions {
  /** A line start, and its line number. */
  readonly fromByte?: number;
  readonly fromLine?: number;
  /** The walk ends at the first line start at or beyond this many bytes: it always covers a line, where one is left. */
  readonly budgetBytes?: number;
  /** None of them holds a line feed. */
  readonly needles?: readonly Needle[] | undefined;
  /** Called for a line that no text can hold, which is then passed over. Without it such a line is an error. */
  readonly onTooLong?: (line: number) => void;
}

export class LineTooLongError extends Error {
  constructor(readonly line: number) {
    super(`第 ${line + 1} 行超过 ${V8_MAX_STRING_CHARS} 个字符，无法作为文本处理`);
  }
}

/** Bytes [from, to) hold whole lines, each with its line feed; only a file's last line may have none. */
export interface LinePiece {
  readonly bytes: Buffer;
  readonly from: number;
  readonly to: number;
  /** The file offset of `from`. */
  readonly start: number;
  /** The number of the first line. */
  readonly line: number;
}

export interface WalkEnd {
  /** The first line start not covered, or the end of the file. */
  readonly nextByte: number;
  readonly nextLine: number;
  readonly done: boolean;
  /** The file ended before its size: it was shortened meanwhile. */
  readonly shortened: boolean;
}

export interface PieceWalk {
  /** A piece is valid until the next one is asked for. Leaving the loop over them ends the walk. */
  readonly pieces: Iterable<LinePiece>;
  /** How far the walk has come. */
  end(): WalkEnd;
}

export function walkPieces(source: FileSource, options: WalkOptions = {}): PieceWalk {
  const { fd, size } = source;
  const { fromByte = 0, budgetBytes = Number.POSITIVE_INFINITY, needles, onTooLong } = options;
  const limit = Math.min(size, fromByte + Math.max(1, budgetBytes));
  let position = fromByte;
  let line = options.fromLine ?? 0;
  let shortened = false;

  function* linesOfChunk(block: ByteBlock, usable: number): Generator<LinePiece, void, void> {
    const { bytes } = block;
    let counted = 0;
    const ranges = needles ? linesWithNeedles(block, needles.length, usable) : wholeLines(bytes, usable);
    for (const [from, to] of ranges) {
      line += block.countLines(counted, from);
      counted = from;
      yield { bytes, from, to, start: position + from, line };
    }
    line += block.countLines(counted, usable);
    if (bytes[usable - 1] !== LINE_FEED) line++;
    position += usable;
  }

  /** A line that goes on beyond a whole read. Its needles are left to whoever tests it. */
  function* longLine(block: ByteBlock, read: number): Generator<LinePiece, void, void> {
    const next = lineEndFrom(source, position + read, block);
    shortened = next < 0;
    if (shortened) return;
    const bytes = lineBytes(source, position, next);
    if (bytes) yield { bytes, from: 0, to: bytes.length, start: position, line };
    else if (onTooLong) onTooLong(line);
    else throw new LineTooLongError(line);
    position = next;
    line++;
  }

  function* pieces(): Generator<LinePiece, void, void> {
    const block = borrowBlock();
    const { bytes } = block;
    try {
      if (needles) block.setNeedles(needles);
      while (position < limit && !shortened) {
        const chunk = position === fromByte ? FIRST_READ_BYTES : SCAN_CHUNK_BYTES;
        const expected = Math.min(chunk, size - position);
        const got = readAt(fd, bytes, 0, expected, position);
        let usable = position + got === size ? got : bytes.subarray(0, got).lastIndexOf(LINE_FEED) + 1;
        if (position + usable > limit) {
          const cut = block.skipLines(limit - 1 - position, usable, 1);
          if (cut > 0) usable = cut;
        }
        if (usable > 0) yield* linesOfChunk(block, usable);
        else if (got === expected) yield* longLine(block, got);
        shortened ||= got < expected;
      }
    } finally {
      returnBlock(block);
    }
  }

  return {
    pieces: pieces(),
    end: () => ({ nextByte: position, nextLine: line, done: position >= size, shortened }),
  };
}

/** The bytes of one long line, or null where no text can hold them. */
function lineBytes({ fd }: FileSource, start: number, end: number): Buffer | null {
  if (!canReadWholeAsString(end - start)) return null;
  const bytes = Buffer.allocUnsafeSlow(end - start);
  return bytes.subarray(0, readAt(fd, bytes, 0, bytes.length, start));
}

/** The file offset behind the next line feed at or after `position`, or the file's end; −1 where the file is shorter. */
function lineEndFrom({ fd, size }: FileSource, position: number, block: ByteBlock): number {
  for (let at = position; at < size; ) {
    const expected = Math.min(SCAN_CHUNK_BYTES, size - at);
    if (readAt(fd, block.bytes, 0, expected, at) < expected) return -1;
    const end = block.skipLines(0, expected, 1);
    if (end > 0) return at + end;
    at += expected;
  }
  return size;
}

/**
 * The first line start at or after `position` (which is none itself, unless a line feed stands before it), or −1 where
 * there is none before `limit`.
 */
export function lineStartFrom({ fd, size }: FileSource, position: number, limit: number): number {
  if (position === 0) return 0;
  const block = borrowBlock();
  try {
    let wanted = 4096;
    for (let at = position - 1; at < Math.min(limit - 1, size); ) {
      const got = readAt(fd, block.bytes, 0, Math.min(wanted, limit - 1 - at, size - at), at);
      if (got === 0) break;
      const end = block.skipLines(0, got, 1);
      if (end > 0) return at + end;
      at += got;
      wanted = SCAN_CHUNK_BYTES;
    }
    return -1;
  } finally {
    returnBlock(block);
  }
}

type Range = readonly [from: number, to: number];

function* wholeLines(bytes: Buffer, end: number): Generator<Range, void, void> {
  for (let from = 0; from < end; ) {
    const to = pieceEnd(bytes, from, end);
    yield [from, to];
    from = to;
  }
}

/** The end of the last line that ends within a piece's size, or of the first line where it is longer. */
function pieceEnd(bytes: Buffer, from: number, end: number): number {
  if (end - from <= PIECE_BYTES) return end;
  const last = bytes.lastIndexOf(LINE_FEED, from + PIECE_BYTES - 1) + 1;
  return last > from ? last : lineEnd(bytes, from, end);
}

function lineEnd(bytes: Buffer, from: number, end: number): number {
  const lineFeed = bytes.indexOf(LINE_FEED, from);
  return lineFeed < 0 || lineFeed >= end ? end : lineFeed + 1;
}

/** Runs of neighbouring lines that each hold a needle. */
function* linesWithNeedles(block: ByteBlock, needles: number, end: number): Generator<Range, void, void> {
  const { bytes } = block;
  const places = new Array<number>(needles).fill(-1);
  const nextPlace = (from: number): number => {
    let first = end;
    for (let needle = 0; needle < needles; needle++) {
      if (places[needle]! < from) {
        const place = block.find(needle, from, end);
        places[needle] = place < 0 ? end : place;
      }
      first = Math.min(first, places[needle]!);
    }
    return first;
  };

  for (let at = 0, place = nextPlace(0); place < end; place = nextPlace(at)) {
    const from = Math.max(at, bytes.lastIndexOf(LINE_FEED, place) + 1);
    at = lineEnd(bytes, place, end);
    while (at < end && at - from < PIECE_BYTES) {
      const next = lineEnd(bytes, at, end);
      if (nextPlace(at) >= next) break;
      at = next;
    }
    yield [from, at];
  }
}
