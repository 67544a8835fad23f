/**
 * The text encodings the system knows and what follows from each. Line work counts and cuts at the byte 0x0A, so
 * it rests on `lfSafe`; searching raw bytes for a literal rests on `selfSync`. An id outside the registry is
 * never an error: it is treated as UTF-8, since it may come from a stored file that a person edited.
 */

/** These ids cross the bridge and stand in stored project data: they never change. */
export type EncodingId =
  | 'utf8'
  | 'utf8-bom'
  | 'gbk'
  | 'gb18030'
  | 'big5'
  | 'shift_jis'
  | 'euc-kr'
  | 'latin1'
  | 'utf-16le'
  | 'utf-16be';

/** The encodings that have a decoder of their own, by their labels in the WHATWG Encoding Standard. */
export type DecoderLabel = 'gbk' | 'gb18030' | 'big5' | 'shift_jis' | 'euc-kr' | 'utf-16le' | 'utf-16be';

/** Turns one complete input into text, malformed parts into U+FFFD. Nothing carries over to the next call. */
export type Decoder = (bytes: Uint8Array) => string;

export interface EncodingSpec {
  readonly id: EncodingId;
  readonly label: string;
  /** Absent: bytes convert natively, as UTF-8 or Latin-1. */
  readonly decoder?: DecoderLabel;
  /** The byte 0x0A is always and only a line feed. */
  readonly lfSafe: boolean;
  /** No character's bytes occur inside another's or across two: comparing raw bytes gives no false hits. */
  readonly selfSync: boolean;
  readonly encodable: boolean;
  readonly family: 'unicode' | 'cjk' | 'single';
  /** Length of the byte-order mark that decoding strips from the start of a file. */
  readonly bomBytes: number;
  /** Whether a file can be opened in it; the other encodings exist so that detection can name them. */
  readonly supported: boolean;
  readonly unsupportedReason?: string;
}

export interface SearchCost {
  readonly slow: boolean;
  readonly reason: string;
  readonly hint: string;
}

/** What a badge needs of the record that describes an open file's encoding. */
export interface EncodingBadge {
  readonly id?: string;
  readonly label?: string;
  readonly confidence?: string;
}

/** The answer when a file gives no signal at all. */
export const DEFAULT_ENCODING: EncodingId = 'utf8';

const NATIVE = { lfSafe: true, selfSync: true, encodable: true, bomBytes: 0, supported: true } as const;
const CJK = { lfSafe: true, selfSync: false, family: 'cjk', bomBytes: 0, supported: true } as const;
const UTF16 = {
  lfSafe: false,
  selfSync: false,
  encodable: false,
  family: 'unicode',
  bomBytes: 0,
  supported: false,
  unsupportedReason: '换行为双字节，现有行索引按单字节换行建立，对它不成立',
} as const;

/** The registry, in the order of every list that a person sees. */
const ENCODINGS: Readonly<Record<EncodingId, EncodingSpec>> = {
  utf8: { id: 'utf8', label: 'UTF-8', family: 'unicode', ...NATIVE },
  'utf8-bom': { id: 'utf8-bom', label: 'UTF-8（含 BOM）', family: 'unicode', ...NATIVE, bomBytes: 3 },
  gbk: { id: 'gbk', label: 'GBK（简体中文）', decoder: 'gbk', encodable: true, ...CJK },
  gb18030: {
    id: 'gb18030',
    label: 'GB18030（简体中文，含生僻字）',
    decoder: 'gb18030',
    encodable: true,
    ...CJK,
  },
  big5: { id: 'big5', label: 'Big5（繁体中文）', decoder: 'big5', encodable: false, ...CJK },
  shift_jis: { id: 'shift_jis', label: 'Shift-JIS（日文）', decoder: 'shift_jis', encodable: false, ...CJK },
  'euc-kr': { id: 'euc-kr', label: 'EUC-KR（韩文）', decoder: 'euc-kr', encodable: false, ...CJK },
  latin1: { id: 'latin1', label: 'Latin-1（西欧 / 原始字节）', family: 'single', ...NATIVE },
  'utf-16le': { id: 'utf-16le', label: 'UTF-16 LE', decoder: 'utf-16le', ...UTF16 },
  'utf-16be': { id: 'utf-16be', label: 'UTF-16 BE', decoder: 'utf-16be', ...UTF16 },
};
for (const row of Object.values(ENCODINGS)) Object.freeze(row);

/** The read-only row of an encoding; any id outside the registry gets that of UTF-8. */
export function encodingSpec(id?: string | null): EncodingSpec {
  return id && Object.hasOwn(ENCODINGS, id) ? ENCODINGS[id as EncodingId] : ENCODINGS[DEFAULT_ENCODING];
}

function allEncodings(): EncodingId[] {
  return Object.values(ENCODINGS).map((row) => row.id);
}

/** The choices for reopening a file in another encoding. */
export function selectableEncodings(): EncodingId[] {
  return allEncodings().filter(isSupported);
}

/** The encodings a file can be converted to. */
export function encodeTargets(): EncodingId[] {
  return allEncodings().filter(canEncodeTo);
}

export function labelOf(id?: string | null): string {
  return encodingSpec(id).label;
}

export function isSupported(id?: string | null): boolean {
  return encodingSpec(id).supported;
}

/** Why a file can't be opened in this encoding; "" when it can. */
export function unsupportedReason(id?: string | null): string {
  const row = encodingSpec(id);
  return row.supported ? '' : (row.unsupportedReason ?? '暂不支持');
}

export function isLfSafe(id?: string | null): boolean {
  return encodingSpec(id).lfSafe;
}

export function isSelfSync(id?: string | null): boolean {
  return encodingSpec(id).selfSync;
}

export function canEncodeTo(id?: string | null): boolean {
  const row = encodingSpec(id);
  return row.encodable && row.supported;
}

export function bomLength(id?: string | null): number {
  return encodingSpec(id).bomBytes;
}

/** The mark a writer puts once, before the first encoded slice of a new file; mostly no bytes. */
export function bomBytesOf(id?: string | null): Uint8Array {
  return id === 'utf8-bom' ? Uint8Array.of(0xef, 0xbb, 0xbf) : new Uint8Array(0);
}

/** Whether a line index built under one encoding stays valid under the other. */
export function canReuseIndex(fromId?: string | null, toId?: string | null): boolean {
  return isLfSafe(fromId) && isLfSafe(toId);
}

export function searchCostOf(id?: string | null): SearchCost {
  const { selfSync, label } = encodingSpec(id);
  if (selfSync) return { slow: false, reason: '', hint: '' };
  return {
    slow: true,
    reason: `${label} 不是自同步编码，字节层匹配会误命中跨字边界，因此搜索必须先解码`,
    hint: '转换为 UTF-8 后搜索约快 6 倍',
  };
}

/** The text of an encoding badge. `garbled`: the text on screen is read wrongly, which outranks a guess. */
export function encodingBadgeText(info?: EncodingBadge | null, garbled = false): string {
  const name = info?.label || info?.id || '';
  if (!name) return '';
  if (garbled) return `⚠ ${name}`;
  return info?.confidence === 'guess' ? `${name}?` : name;
}
