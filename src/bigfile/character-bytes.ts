/**
 * Finds where a character of a decoded line stands among the line's raw bytes, malformed ones included. It walks the
 * bytes as the decoder does, since encoding the text again would measure other bytes than the file holds.
 */

import { charactersByCode } from '../core/text/double-byte.ts';
import { type EncodingId, encodingSpec } from '../core/text/encodings.ts';
import { decode } from './decoder.ts';
import type { RawLine } from './line-walker.ts';

/** Steps over one character: how many bytes it takes times 4, plus how many UTF-16 units it becomes. */
type Step = (bytes: Uint8Array, at: number, end: number) => number;

const step = (bytes: number, units: number) => bytes * 4 + units;
const ONE_BYTE = step(1, 1);
const TWO_BYTES = step(2, 1);
const ASCII_END = 0x80;

/** Answers the byte position of each index asked for. The indices of one line are asked for in ascending order. */
export function bytePositions(
  { bytes, from, to }: RawLine,
  textLength: number,
  encoding?: EncodingId,
): (index: number) => number {
  const stepOver = stepOf(encoding);
  let at = from;
  let units = 0;
  return (index) => {
    if (index >= textLength) return to;
    while (units < index) {
      const taken = bytes[at]! < ASCII_END ? ONE_BYTE : stepOver(bytes, at, to);
      at += taken >> 2;
      units += taken & 3;
    }
    return at;
  };
}

const legacySteps = new Map<EncodingId, Step>();

function stepOf(encoding?: EncodingId): Step {
  const { id, decoder } = encodingSpec(encoding);
  if (!decoder) return id === 'latin1' ? () => ONE_BYTE : stepOverUtf8;
  let known = legacySteps.get(id);
  if (!known) legacySteps.set(id, (known = legacyStep(id)));
  return known;
}

/** A malformed sequence becomes one replacement character for its longest part that could begin a character. */
function stepOverUtf8(bytes: Uint8Array, at: number, end: number): number {
  const lead = bytes[at]!;
  const length = lead < 0xc2 || lead > 0xf4 ? 1 : lead < 0xe0 ? 2 : lead < 0xf0 ? 3 : 4;
  for (let i = 1; i < length; i++) {
    const byte = at + i < end ? bytes[at + i]! : 0;
    const [low, high] = i === 1 ? secondByteRange(lead) : [0x80, 0xbf];
    if (byte < low || byte > high) return step(i, 1);
  }
  return step(length, length === 4 ? 2 : 1);
}

function secondByteRange(lead: number): readonly [low: number, high: number] {
  if (lead === 0xe0) return [0xa0, 0xbf];
  if (lead === 0xed) return [0x80, 0x9f];
  if (lead === 0xf0) return [0x90, 0xbf];
  if (lead === 0xf4) return [0x80, 0x8f];
  return [0x80, 0xbf];
}

/** Plain two-byte codes come from a table; the decoder itself is asked about everything else. */
function legacyStep(id: EncodingId): Step {
  const characters = charactersByCode((bytes) => decode(bytes, id));
  const hasFourByteCodes = id === 'gbk' || id === 'gb18030';
  const textOf = (bytes: Uint8Array, from: number, to: number) => decode(bytes.subarray(from, to), id);
  const isDigit = (byte: number) => byte >= 0x30 && byte <= 0x39;
  const isLead = (byte: number) => byte >= 0x81 && byte <= 0xfe;

  return (bytes, at, end) => {
    if (at + 1 >= end) return ONE_BYTE;
    const second = bytes[at + 1]!;
    if (characters[(bytes[at]! << 8) | second] !== 0) return TWO_BYTES;
    if (textOf(bytes, at, at + 1) !== '\ufffd') return ONE_BYTE;
    if (hasFourByteCodes && isLead(bytes[at]!) && isDigit(second)) {
      const whole = at + 3 < end && isLead(bytes[at + 2]!) && isDigit(bytes[at + 3]!);
      return whole ? step(4, textOf(bytes, at, at + 4).length) : ONE_BYTE;
    }
    const both = textOf(bytes, at, at + 2);
    // A lead byte that an ASCII character or another malformed byte follows stands alone.
    return both.startsWith('\ufffd') && both.length === 2 ? ONE_BYTE : step(2, both.length);
  };
}
