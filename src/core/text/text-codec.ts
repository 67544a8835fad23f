/**
 * Text from bytes and bytes from text in every encoding of the registry. What the platform converts is handed in,
 * so the same rules run in both processes. Neither direction fails on bad input: malformed bytes become U+FFFD,
 * characters the target can't hold become "?" and are counted.
 */

import { codesByCharacter } from './double-byte.ts';
import { canEncodeTo, type Decoder, type DecoderLabel, type EncodingId, encodingSpec } from './encodings.ts';

/** The conversions of a platform. */
export interface TextPlatform {
  /** As the WHATWG Encoding Standard defines the label. Called once a label. */
  createDecoder(label: DecoderLabel): Decoder;
  /** A byte-order mark stays in the text as U+FEFF. */
  readonly decodeUtf8: Decoder;
  /** Each byte becomes the character of the same code, which is not how the Encoding Standard reads the label. */
  readonly decodeLatin1: Decoder;
  encodeUtf8(text: string): Uint8Array;
}

export interface EncodeResult {
  /** The text in that encoding, without a byte-order mark. */
  readonly bytes: Uint8Array;
  /** How many characters the target can't represent; each was written as "?". */
  readonly lost: number;
  /** The first lost characters, at most `MAX_LOST_SAMPLES` different ones. */
  readonly samples: readonly string[];
}

export interface TextCodec {
  /**
   * The text of bytes that begin at the start of the file or right after a 0x0A byte, and end at the end of the
   * file or with one: a line decoded without its line feed may differ where its last character is malformed.
   * `stripBom` belongs to the slice at byte 0 alone, and drops the mark only where there is one.
   * Slices of up to 64 KiB decode fastest: the engine keeps longer texts apart, at four times the cost.
   */
  decode(bytes: Uint8Array, id?: string | null, stripBom?: boolean): string;
  /** Throws for an encoding that can't be written; `canEncodeTo` tells beforehand. */
  encode(text: string, id?: string | null): EncodeResult;
}

export const MAX_LOST_SAMPLES = 8;
const QUESTION_MARK = 0x3f;

export function createTextCodec(platform: TextPlatform): TextCodec {
  const decoders = new Map<DecoderLabel, Decoder>();
  const reverseTables = new Map<EncodingId, Uint16Array>();

  function decoderOf(id?: string | null): Decoder {
    const row = encodingSpec(id);
    if (!row.decoder) return row.id === 'latin1' ? platform.decodeLatin1 : platform.decodeUtf8;
    let decoder = decoders.get(row.decoder);
    if (!decoder) {
      decoder = platform.createDecoder(row.decoder);
      decoders.set(row.decoder, decoder);
    }
    return decoder;
  }

  function reverseTableFor(id: EncodingId): Uint16Array {
    let table = reverseTables.get(id);
    if (!table) {
      table = id === 'latin1' ? latin1Codes() : codesByCharacter(decoderOf(id));
      reverseTables.set(id, table);
    }
    return table;
  }

  return {
    decode(bytes, id, stripBom = false) {
      const marked = stripBom && encodingSpec(id).bomBytes > 0 && startsWithUtf8Bom(bytes);
      return decoderOf(id)(marked ? bytes.subarray(3) : bytes);
    },

    encode(text, id) {
      const row = encodingSpec(id);
      if (!canEncodeTo(row.id)) throw new Error(`不支持转换为 ${row.label}`);
      if (row.family === 'unicode') return { bytes: platform.encodeUtf8(text), lost: 0, samples: [] };
      return encodeByTable(text, reverseTableFor(row.id));
    },
  };
}

function startsWithUtf8Bom(bytes: Uint8Array): boolean {
  return bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf;
}

function latin1Codes(): Uint16Array {
  return Uint16Array.from({ length: 0x10000 }, (_, unit) => (unit <= 0xff ? unit : 0));
}

/** Writes each character by its code of one or two bytes; 0 in the table: it has none. */
function encodeByTable(text: string, table: Uint16Array): EncodeResult {
  const bytes = new Uint8Array(text.length * 2);
  const samples = new Set<string>();
  let length = 0;
  let lost = 0;
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i);
    const code = unit < 0x80 ? unit : table[unit]!;
    if (code > 0xff) bytes[length++] = code >> 8;
    if (code > 0 || unit === 0) {
      bytes[length++] = code;
      continue;
    }
    const character = String.fromCodePoint(text.codePointAt(i)!);
    bytes[length++] = QUESTION_MARK;
    lost++;
    if (samples.size < MAX_LOST_SAMPLES) samples.add(character);
    // A surrogate pair is one character.
    i += character.length - 1;
  }
  return { bytes: bytes.subarray(0, length), lost, samples: [...samples] };
}
