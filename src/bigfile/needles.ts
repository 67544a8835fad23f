/**
 * The byte strings of which every matching line of a file holds at least one. They only spare the decoding of lines
 * that can't match: what a needle finds is decoded and put to the query like any other line.
 */

import { charactersByCode, codesByCharacter } from '../core/text/double-byte.ts';
import { type EncodingId, encodingSpec } from '../core/text/encodings.ts';
import type { CompiledQuery } from '../core/text/query.ts';
import { decode } from './decoder.ts';
import { requiredTexts } from './required-texts.ts';
import { MAX_NEEDLE_BYTES, type Needle } from './simd/byte-block.ts';

/** Shorter ones stand in nearly every line. */
const MIN_NEEDLE_BYTES = 2;

/** The bytes of a character wherever it is read from; null where they can differ, and for a line feed. */
type BytesOf = (character: string) => Uint8Array | null;

export function needlesOf(query: CompiledQuery, encoding?: EncodingId): Needle[] | undefined {
  const texts = query.mode === 'plain' ? [query.text] : requiredTexts(query.text);
  const needles = texts?.map((text) => needleOf(text, query.ignoreCase, bytesOfCharacter(encoding)));
  return needles?.every((needle) => needle !== null) ? needles : undefined;
}

/** The bytes of a plain text where comparing raw bytes gives just the matches of the decoded lines, else null. */
export function exactNeedle(query: CompiledQuery, encoding?: EncodingId): Needle | null {
  if (query.kind !== 'bytes') return null;
  const parts = Array.from(query.text, bytesOfCharacter(encoding));
  const bytes = parts.every((part) => part !== null) ? Buffer.concat(parts) : Buffer.alloc(0);
  return bytes.length > 0 && bytes.length <= MAX_NEEDLE_BYTES ? { bytes, ignoreCase: false } : null;
}

/** The longest stretch of the text that always has the same bytes. */
function needleOf(text: string, ignoreCase: boolean, bytesOf: BytesOf): Needle | null {
  let longest: number[] = [];
  let run: number[] = [];
  for (const character of text) {
    const bytes = ignoreCase && hasOtherCase(character) ? null : bytesOf(character);
    run = bytes ? [...run, ...bytes] : [];
    if (run.length > longest.length) longest = run;
    if (run.length >= MAX_NEEDLE_BYTES) break;
  }
  if (longest.length < MIN_NEEDLE_BYTES) return null;
  return { bytes: Uint8Array.from(longest.slice(0, MAX_NEEDLE_BYTES)), ignoreCase };
}

/**
 * Whether an expression that ignores case matches the character by other bytes than a needle that ignores it. ASCII
 * letters match each other alone; of the others, those of scripts without cases and punctuation are safe.
 */
function hasOtherCase(character: string): boolean {
  return !/[\0-\x7f]|\p{Lo}|\p{P}/u.test(character);
}

function bytesOfCharacter(encoding?: EncodingId): BytesOf {
  const { id, decoder } = encodingSpec(encoding);
  if (!decoder) return id === 'latin1' ? latin1Bytes : utf8Bytes;
  const codes = singleCodes(id);
  return (character) => {
    if (character < '\x80') return latin1Bytes(character);
    const unit = character.charCodeAt(0);
    const code = character.length === 1 ? codes[unit]! : 0;
    return code ? Uint8Array.of(code >> 8, code & 0xff) : null;
  };
}

const latin1Bytes: BytesOf = (character) =>
  character > '\xff' || character === '\n' ? null : Uint8Array.of(character.charCodeAt(0));

/** A replacement character may stand for malformed bytes, a lone half of a pair for none at all. */
const utf8Bytes: BytesOf = (character) =>
  /[\n\ufffd\ud800-\udfff]/u.test(character) ? null : Buffer.from(character);

const codesOfEncodings = new Map<EncodingId, Uint16Array>();

/** The two-byte codes of the characters that have no other code. */
function singleCodes(id: EncodingId): Uint16Array {
  let codes = codesOfEncodings.get(id);
  if (!codes) {
    const read = (bytes: Uint8Array) => decode(bytes, id);
    codes = codesByCharacter(read);
    const seen = new Uint8Array(codes.length);
    for (const unit of charactersByCode(read)) if (seen[unit]!++ > 0) codes[unit] = 0;
    // Other characters may have a second code, of one byte or of four.
    codes.forEach((_, unit) => {
      if (!isHanOrKana(unit) && !isHangul(unit)) codes![unit] = 0;
    });
    codesOfEncodings.set(id, codes);
  }
  return codes;
}

const isHanOrKana = (unit: number) => unit > 0x3000 && unit < 0x9fb4;
const isHangul = (unit: number) => unit >= 0xac00 && unit < 0xd7a4;
