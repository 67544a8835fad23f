/** What a comparison is asked for in its thread, and what it answers: columns of numbers and packed texts, never an object a line. */

import type { PackedTexts } from '../../../bigfile/scan/packed-texts.ts';
import type { DiffKey, DiffMode, DiffProgress, DiffSummary } from '../../../bridge/families/diff.ts';
import type { LineComparison } from '../../../core/diff/comparison.ts';
import type { DiffIgnore } from '../../../core/diff/ignore.ts';
import type { PassedOver } from '../../../core/diff/passed-over.ts';
import type { DiffStats } from '../../../core/diff/rows.ts';
import { statsOf } from '../../../core/diff/runs.ts';
import type { EncodingId } from '../../../core/text/encodings.ts';
import type { DecimalMarks } from '../../../table/compare.ts';
import type { DiffCompare } from '../../../table/diff/cells.ts';
import type { ColumnAlignment } from '../../../table/diff/columns.ts';
import type { FileSettings } from '../../../table/profile.ts';

export type Both<Value> = readonly [a: Value, b: Value];

/** An open file: its first bytes, as long as it is the same one. */
export interface ComparedFile {
  readonly path: string;
  readonly device: bigint;
  readonly inode: bigint;
  readonly size: number;
  readonly encoding: EncodingId;
}

export type DiffJob = { readonly ignore: DiffIgnore } & (
  | { readonly mode: 'text' | 'json'; readonly files: Both<ComparedFile> }
  | { readonly mode: 'doc'; readonly paths: Both<string> }
  /** Two versions of one line: their characters are the rows of the result. */
  | { readonly mode: 'line'; readonly lines: Both<string> }
  | {
      readonly mode: 'table';
      readonly files: Both<ComparedFile>;
      readonly lineCounts: Both<number>;
      /** What a person has settled about each table. */
      readonly settings: Both<FileSettings>;
      readonly compare: DiffCompare;
      readonly keyColumnName: string | null;
      /** A person wants the tables, whatever they are like. */
      readonly isForced: boolean;
    }
);

export interface DiffResult extends LineComparison {
  /** "text" also for tables that couldn't be compared as such. */
  readonly mode: DiffMode;
  readonly stats: DiffStats;
  readonly passedOver: readonly PassedOver[];
  /** The lines of JSON and books; those of other files stand in the files. */
  readonly texts: Both<PackedTexts> | null;
  /** For each line of a book, 1 when it is a title; null for other files. */
  readonly titles: Both<Uint8Array> | null;
  readonly json: Both<JsonNodes> | null;
  readonly table: TableResult | null;
}

export interface JsonNodes {
  readonly values: number;
  readonly paths: PackedTexts;
  /** Three numbers a node: the lines of its brackets, and its depth. */
  readonly places: Int32Array;
}

export interface TableResult {
  readonly columns: ColumnAlignment;
  readonly key: DiffKey;
  /** Null for a comparison by lines. */
  readonly widths: Both<readonly number[]> | null;
  /** How the columns that both tables have write decimals. */
  readonly marks: readonly DecimalMarks[];
  readonly delims: Both<string>;
  /** Lines above the data, on both sides. */
  readonly depth: number;
  readonly degraded: boolean;
  readonly degradedReason: DiffSummary['degradedReason'];
  readonly recommend: 'text' | null;
}

export type DiffMessage =
  { readonly progress: DiffProgress } | { readonly result: DiffResult } | { readonly error: string };

export function resultOf(mode: DiffMode, lines: LineComparison, more: Partial<DiffResult> = {}): DiffResult {
  const nothing = { passedOver: [], texts: null, titles: null, json: null, table: null };
  return { mode, ...lines, stats: statsOf(lines.runs), ...nothing, ...more };
}
