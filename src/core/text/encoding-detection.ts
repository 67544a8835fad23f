/**
 * Names the encoding of a file from its first bytes: a byte-order mark decides alone, then the structure of the
 * bytes, and only when neither speaks is the answer a guess, which the interface must show as one.
 */

import { type EncodingId, isSupported, labelOf } from './encodings.ts';

/** UTF-32 is recognised only to be refused: it has no row in the registry. */
export type DetectedId = EncodingId | 'utf-32le';

export interface EncodingDetection {
  readonly id: DetectedId;
  readonly confidence: 'bom' | 'content' | 'guess';
  readonly supported: boolean;
  readonly reason: string;
}

/** The longer mark first: that of UTF-32 LE begins with that of UTF-16 LE. */
const MARKS: readonly (readonly [DetectedId, readonly number[]])[] = [
  ['utf8-bom', [0xef, 0xbb, 0xbf]],
  ['utf-32le', [0xff, 0xfe, 0x00, 0x00]],
  ['utf-16le', [0xff, 0xfe]],
  ['utf-16be', [0xfe, 0xff]],
];

const UTF16_SAMPLE_BYTES = 4096;
const UTF16_MIN_BYTES = 16;
/** The share of zero bytes on one side of the pairs. Chinese characters have none there, so mixed text has fewer. */
const UTF16_ZERO_SHARE = 0.6;

/** Text in a legacy encoding hardly ever looks like UTF-8, and never so often: a stray byte doesn't make it one. */
const MIN_UTF8_CHARACTERS = 10;
const UTF8_CHARACTERS_PER_WRONG_BYTE = 5;

const NO_BYTES = new Uint8Array(0);

function markOf(bytes: Uint8Array): DetectedId | undefined {
  return MARKS.find(([, mark]) => mark.every((byte, i) => bytes[i] === byte))?.[0];
}

/**
 * Whether the bytes are well-formed UTF-8. With `allowTruncatedTail` a sequence cut off by the end of the sample
 * doesn't count against them.
 */
export function isValidUtf8(bytes: Uint8Array, allowTruncatedTail = true): boolean {
  const { wrongBytes, isCut } = surveyUtf8(bytes);
  return wrongBytes === 0 && (allowTruncatedTail || !isCut);
}

interface Utf8Survey {
  /** Well-formed characters of several bytes. */
  readonly characters: number;
  /** Bytes that belong to no character. */
  readonly wrongBytes: number;
  /** The end of the bytes may have cut the last character. */
  readonly isCut: boolean;
}

function surveyUtf8(bytes: Uint8Array): Utf8Survey {
  let characters = 0;
  let wrongBytes = 0;
  for (let i = 0; i < bytes.length; ) {
    const lead = bytes[i]!;
    const length = lead < 0x80 ? 1 : sequenceLength(lead);
    if (i + length > bytes.length) return { characters, wrongBytes, isCut: true };
    if (length === 0 || (length > 1 && !isScalar(bytes, i, length))) {
      wrongBytes++;
      i++;
      continue;
    }
    if (length > 1) characters++;
    i += length;
  }
  return { characters, wrongBytes, isCut: false };
}

function sequenceLength(lead: number): number {
  if (lead >> 5 === 0b110) return 2;
  if (lead >> 4 === 0b1110) return 3;
  return lead >> 3 === 0b11110 ? 4 : 0;
}

/** Overlong forms fail, or GBK pairs such as C0 80 would pass; so do surrogates and what lies beyond U+10FFFF. */
function isScalar(bytes: Uint8Array, start: number, length: number): boolean {
  let code = bytes[start]! & (0x7f >> length);
  for (let i = start + 1; i < start + length; i++) {
    const byte = bytes[i]!;
    if (byte >> 6 !== 0b10) return false;
    code = (code << 6) | (byte & 0x3f);
  }
  const smallest = length === 2 ? 0x80 : length === 3 ? 0x800 : 0x10000;
  return code >= smallest && code <= 0x10ffff && !(code >= 0xd800 && code <= 0xdfff);
}

/** UTF-16 without a mark shows by the zero bytes of its ASCII characters, all on the same side of the pairs. */
function sniffUtf16(bytes: Uint8Array): 'utf-16le' | 'utf-16be' | null {
  const length = Math.min(bytes.length, UTF16_SAMPLE_BYTES);
  if (length < UTF16_MIN_BYTES) return null;
  const pairs = Math.floor(length / 2);
  let zerosFirst = 0;
  let zerosSecond = 0;
  for (let i = 0; i < pairs * 2; i += 2) {
    if (bytes[i] === 0) zerosFirst++;
    if (bytes[i + 1] === 0) zerosSecond++;
  }
  if (Math.max(zerosFirst, zerosSecond) / pairs < UTF16_ZERO_SHARE || zerosFirst === zerosSecond) return null;
  return zerosSecond > zerosFirst ? 'utf-16le' : 'utf-16be';
}

/** The encoding of a sample from the start of a file. Never fails; an absent sample counts as empty. */
export function detectEncoding(
  sample: Uint8Array | null | undefined,
  fallback: EncodingId = 'gbk',
): EncodingDetection {
  const bytes = sample ?? NO_BYTES;
  const byContent = { confidence: 'content' } as const;
  if (bytes.length === 0) return { ...byContent, id: 'utf8', supported: true, reason: '空文件' };

  const mark = markOf(bytes);
  if (mark) return byMark(mark);

  const utf16 = sniffUtf16(bytes);
  if (utf16) {
    const reason = `${labelOf(utf16)}（无 BOM，按字节分布判定）`;
    return { ...byContent, id: utf16, supported: false, reason };
  }

  if (isValidUtf8(bytes)) {
    const ascii = bytes.every((byte) => byte < 0x80);
    const reason = ascii ? '全部是 ASCII 字符，任何编码都一致' : '字节序列符合 UTF-8 结构';
    return { ...byContent, id: 'utf8', supported: true, reason };
  }

  const { characters, wrongBytes } = surveyUtf8(bytes);
  if (characters >= MIN_UTF8_CHARACTERS && characters >= wrongBytes * UTF8_CHARACTERS_PER_WRONG_BYTE) {
    const reason = '绝大部分符合 UTF-8 结构，少数字节有误';
    return { id: 'utf8', confidence: 'guess', supported: true, reason };
  }

  return {
    id: fallback,
    confidence: 'guess',
    supported: isSupported(fallback),
    reason: '不符合 UTF-8 结构，按中文环境惯例推断',
  };
}

function byMark(id: DetectedId): EncodingDetection {
  const found = { id, confidence: 'bom' } as const;
  if (id === 'utf-32le') return { ...found, supported: false, reason: '识别为 UTF-32，本应用不支持' };
  if (id === 'utf8-bom') return { ...found, supported: true, reason: '文件头有 UTF-8 BOM' };
  return { ...found, supported: false, reason: `文件头有 ${labelOf(id)} BOM` };
}
