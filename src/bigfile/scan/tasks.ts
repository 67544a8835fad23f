/**
 * What a whole-file pass can be asked for. A pass is made of slices, each a stretch of the file that is worked on by
 * itself, here or in a worker thread. What a slice finds counts its lines from its own first line.
 */

import type { EncodingId } from '../../core/text/encodings.ts';
import type { QuerySpec } from '../../core/text/query.ts';
import type { PackedTexts } from './packed-texts.ts';

/** All lines that begin in [from, to), except that `from` itself may lie inside a line when `exact`. */
export interface Slice {
  readonly from: number;
  readonly to: number;
  /** The slice begins at this very byte; otherwise at the first line start from there on. */
  readonly exact: boolean;
  /** The number of its first line, where the task needs it; otherwise 0. */
  readonly line: number;
  /** Count on, but collect no more rows or samples. */
  readonly countOnly: boolean;
}

export interface SliceResult<Found> {
  /** The first line start behind the slice, or the end of the file. */
  readonly next: number;
  /** How many lines the slice holds. */
  readonly lines: number;
  /** The file ended before its size. */
  readonly shortened: boolean;
  /** The first of its lines, counted from 0, that no text can hold; −1 without one. */
  readonly tooLong: number;
  readonly found: Found;
}

interface Query {
  readonly query: QuerySpec;
  readonly encoding: EncodingId;
}

/** By kind: what is asked for and what each slice answers. */
export interface Tasks {
  /** Every match. With a limit a slice may end once it has more hits than that. */
  hits: { readonly ask: Query & { readonly limit: number }; readonly found: Hits };
  /** The numbers of the matching lines. */
  lines: { readonly ask: Query; readonly found: Uint32Array<ArrayBuffer> };
  /** The texts of the first matching lines, and the number of all. */
  rows: { readonly ask: Query & Caps; readonly found: Rows };
  /** The first lines that a replacement changes, and the number of all. */
  changes: { readonly ask: Query & Replacement & { readonly limit: number }; readonly found: Changes };
  /** The bytes of the matching lines. */
  extract: { readonly ask: Query & { readonly withLineNumbers: boolean }; readonly found: Copied };
  /** The bytes of all lines, replacements made. */
  replace: {
    readonly ask: Query & Replacement & { readonly onlyLines: ReadonlySet<number> | null };
    readonly found: Copied;
  };
  /** The bytes of all lines in another encoding. */
  transcode: { readonly ask: { readonly from: EncodingId; readonly to: EncodingId }; readonly found: Copied };
}

export type TaskKind = keyof Tasks;

export type Task<Kind extends TaskKind> = Tasks[Kind]['ask'] & { readonly kind: Kind };

export type FoundBy<Kind extends TaskKind> = Tasks[Kind]['found'];

export interface Hits {
  readonly lines: Uint32Array<ArrayBuffer>;
  readonly bytes: Float64Array<ArrayBuffer>;
  /** By hit, the start of the next line. Decoded lines are taken or left whole; raw bytes can be cut at any hit. */
  readonly nextLines: Float64Array<ArrayBuffer> | null;
}

export interface Caps {
  readonly limit: number;
  /** In UTF-16 units of the collected texts. */
  readonly maxUnits: number;
}

/** The lines collected, and how many match. */
export interface Rows extends PackedTexts {
  readonly lines: Uint32Array<ArrayBuffer>;
  readonly total: number;
}

export interface Replacement {
  readonly replacement: string;
}

/** The changed lines collected, each with its text before and after; how many there are, with how many changes. */
export interface Changes extends PackedTexts {
  readonly lines: Uint32Array<ArrayBuffer>;
  readonly counts: Uint32Array<ArrayBuffer>;
  readonly nextLines: Float64Array<ArrayBuffer>;
  readonly total: number;
  readonly occurrences: number;
}

/** A part of a new file. */
export interface Copied {
  readonly bytes: Uint8Array;
  /** Lines written, or lines changed by a replacement. */
  readonly lines: number;
  readonly occurrences: number;
  /** Characters that the encoding can't hold, and the first different ones of them. */
  readonly lost: number;
  readonly samples: readonly string[];
}

/** Small buffers of Node.js lie together in blocks of some 64 KB; nothing as large as this is shared. */
const SURELY_OWN_BYTES = 2 ** 17;

/**
 * The large parts of a result, lists of them too, which change hands between threads instead of being copied. A buffer that
 * may hold other things as well stays: whoever reads those would find nothing.
 */
export function ownBuffers(found: unknown): ArrayBuffer[] {
  return partsOf(found)
    .filter(
      ({ buffer, byteLength }) => buffer.byteLength === byteLength || buffer.byteLength >= SURELY_OWN_BYTES,
    )
    .map((view) => view.buffer as ArrayBuffer);
}

/** In bytes of memory. */
export const sizeOf = (found: unknown) =>
  partsOf(found).reduce((sum, { buffer }) => sum + buffer.byteLength, 0);

function partsOf(found: unknown): ArrayBufferView[] {
  const values = ArrayBuffer.isView(found) ? [found] : Object.values(found ?? {}).flat();
  return values.filter((value) => ArrayBuffer.isView(value));
}
