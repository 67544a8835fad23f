/**
 * Values as text, for the stream between a page and the main process. What arrives equals what was sent: absent,
 * null, numbers that JSON lacks and byte arrays included; only a property whose value is absent arrives as no
 * property. A value that JSON carries as it is costs one look at each of its parts and no copy. What a text can't
 * hold (a function, a date, a map, a promise that nobody awaited) is refused by name.
 */

import { JsonText } from './json-text.ts';
import { areRows, type PackedRows, packRows, unpackRows } from './rows.ts';

export interface ValueCodec {
  encode(value: unknown): string;
  decode(text: string): unknown;
}

export interface CodecParts {
  /** Text, or what boards as one. */
  readonly bytesToText: (bytes: Uint8Array) => string | object;
  readonly textToBytes: (text: string) => Uint8Array<ArrayBuffer>;
  /** For an object or a long text that travels by another road: the number under which the other side finds it. */
  readonly board?: (value: object | string) => number | undefined;
  readonly meet?: (passenger: number) => unknown;
}

/** In UTF-16 units. Longer texts board: as a part of the message they would hold up everybody while it is made. */
export const LONG_TEXT = 256 * 1024;

/** The only key of a record that stands for a value JSON has no form for. */
const MARK = '$';

type Marked =
  | readonly ['absent']
  | readonly ['number', text: string]
  | readonly ['bytes', type: string, text: unknown]
  | readonly ['passenger', number]
  | readonly ['rows', ...PackedRows]
  | readonly ['json', text: unknown]
  /** A record of the sender's own that has the key `$`. */
  | readonly ['record', object];

const PLAIN = 'p';
const MARKED = 'm';

const BYTE_ARRAYS = {
  Uint8Array,
  Int8Array,
  Uint8ClampedArray,
  Uint16Array,
  Int16Array,
  Uint32Array,
  Int32Array,
  Float32Array,
  Float64Array,
} as const;

export function createValueCodec({ bytesToText, textToBytes, board, meet }: CodecParts): ValueCodec {
  const longest = board ? LONG_TEXT : Number.POSITIVE_INFINITY;

  function mark(value: unknown): unknown {
    if (typeof value === 'string' && value.length > longest) return marked('passenger', board!(value)!);
    if (value === undefined) return marked('absent');
    if (typeof value === 'number' && !Number.isFinite(value)) return marked('number', String(value));
    if (typeof value === 'object' && value !== null) return markObject(value);
    if (typeof value === 'function' || typeof value === 'symbol' || typeof value === 'bigint') {
      throw new TypeError(`A ${typeof value} can't leave its process`);
    }
    return value;
  }

  function markObject(value: object): unknown {
    if (Array.isArray(value)) {
      return areRows(value) ? marked('rows', ...packRows(value)) : Array.from(value, mark);
    }
    const passenger = board?.(value);
    if (passenger !== undefined) return marked('passenger', passenger);
    if (value instanceof ArrayBuffer)
      return marked('bytes', 'ArrayBuffer', mark(bytesToText(new Uint8Array(value))));
    for (const [type, ByteArray] of Object.entries(BYTE_ARRAYS)) {
      if (value instanceof ByteArray) {
        const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
        return marked('bytes', type, mark(bytesToText(bytes)));
      }
    }
    if (value instanceof JsonText) return marked('json', mark(value.text));
    if (!isRecord(value)) throw new TypeError(`A ${value.constructor?.name} can't leave its process`);
    const record = mapParts(value, mark);
    return Object.hasOwn(value, MARK) ? marked('record', record) : record;
  }

  function unmark(value: unknown): unknown {
    if (typeof value !== 'object' || value === null) return value;
    if (Array.isArray(value)) return value.map(unmark);
    if (!Object.hasOwn(value, MARK)) return mapParts(value, unmark);
    const mark = (value as { readonly [MARK]: Marked })[MARK];
    switch (mark[0]) {
      case 'absent':
        return undefined;
      case 'number':
        return Number(mark[1]);
      case 'bytes':
        return byteArray(mark[1], textToBytes(unmark(mark[2]) as string).buffer);
      case 'passenger':
        return meet?.(mark[1]);
      case 'rows':
        return unpackRows([mark[1], mark[2]]);
      case 'json':
        return JSON.parse(unmark(mark[1]) as string);
      case 'record':
        return mapParts(mark[1], unmark);
    }
  }

  return {
    encode: (value) =>
      isPlain(value, longest) ? PLAIN + JSON.stringify(value) : MARKED + JSON.stringify(mark(value)),
    decode(text) {
      const value: unknown = JSON.parse(text.slice(1));
      return text.startsWith(PLAIN) ? value : unmark(value);
    },
  };
}

const marked = (...mark: Marked) => ({ [MARK]: mark });

function mapParts(record: object, map: (part: unknown) => unknown): object {
  const parts = Object.entries(record).filter(([, part]) => part !== undefined);
  return Object.fromEntries(parts.map(([key, part]) => [key, map(part)]));
}

function byteArray(type: string, buffer: ArrayBuffer): unknown {
  return type === 'ArrayBuffer' ? buffer : new BYTE_ARRAYS[type as keyof typeof BYTE_ARRAYS](buffer);
}

/** Whether JSON carries the value as it is, and no text in it is longer than this. */
function isPlain(value: unknown, longest: number): boolean {
  if (typeof value === 'string') return value.length <= longest;
  if (typeof value === 'boolean' || value === null) return true;
  if (typeof value === 'number') return Number.isFinite(value);
  if (typeof value !== 'object') return false;
  if (Array.isArray(value)) {
    for (const part of value) if (!isPlain(part, longest)) return false;
    return !areRows(value);
  }
  if (!isRecord(value) || Object.hasOwn(value, MARK)) return false;
  for (const key in value) {
    const part = value[key];
    if (part !== undefined && !isPlain(part, longest)) return false;
  }
  return true;
}

function isRecord(value: object): value is Record<string, unknown> {
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}
