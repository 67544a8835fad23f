/**
 * Hands the decoded lines of a file of any size to a visitor, with exact numbers and offsets. Lines are cut at the
 * raw line feeds and decoded together with them, so no character is ever split, in no encoding.
 */

import { bomBytesOf, bomLength, type EncodingId } from '../core/text/encodings.ts';
import { decode } from './decoder.ts';
import { type LinePiece, type WalkEnd, type WalkOptions, walkPieces } from './line-pieces.ts';
import { type FileSource, LINE_FEED } from './reads.ts';

/** The bytes of a line without its line feed: [from, to). Valid during the visit only. */
export interface RawLine {
  readonly bytes: Buffer;
  readonly from: number;
  readonly to: number;
}

/**
 * `start` is the file offset of the line's first byte; a byte-order mark stands before it. Answering false refuses
 * the line and ends the walk.
 */
export type LineVisitor = (text: string, line: number, start: number, raw: RawLine) => unknown;

export interface LineWalkOptions extends WalkOptions {
  readonly encoding?: EncodingId;
}

export function walkLines(
  source: FileSource,
  visit: LineVisitor,
  { encoding, ...options }: LineWalkOptions = {},
): WalkEnd {
  const walk = walkPieces(source, options);
  for (const piece of walk.pieces) {
    const refused = visitLines(piece, visit, encoding);
    if (refused) return { ...refused, done: false, shortened: false };
  }
  return walk.end();
}

/** How many bytes the byte-order mark takes that decoding leaves out of this piece. */
export function markLength({ bytes, from, start }: LinePiece, encoding?: EncodingId): number {
  if (start > 0 || bomLength(encoding) === 0) return 0;
  const mark = bomBytesOf(encoding);
  return mark.every((byte, i) => bytes[from + i] === byte) ? mark.length : 0;
}

/** The texts of the lines of a piece. */
export function textsOf(piece: LinePiece, encoding?: EncodingId): string[] {
  const { bytes, from, to } = piece;
  const texts = decode(bytes.subarray(from + markLength(piece, encoding), to), encoding).split('\n');
  if (bytes[to - 1] === LINE_FEED) texts.pop();
  return texts;
}

function visitLines(piece: LinePiece, visit: LineVisitor, encoding?: EncodingId) {
  const { bytes, to, start } = piece;
  const raw = { bytes, from: piece.from + markLength(piece, encoding), to };
  let { line } = piece;
  for (const text of textsOf(piece, encoding)) {
    const lineFeed = bytes.indexOf(LINE_FEED, raw.from);
    raw.to = lineFeed < 0 || lineFeed >= to ? to : lineFeed;
    const offset = start + raw.from - piece.from;
    if (visit(text, line, offset, raw) === false) return { nextByte: offset, nextLine: line };
    raw.from = raw.to + 1;
    line++;
  }
  return null;
}
