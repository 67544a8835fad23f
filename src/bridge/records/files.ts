/** What the page and the main process tell each other about an open file: its first screen, lines, searches, scans, copies. */

import type { RenderPath } from '../../core/text/budgets.ts';
import type { EncodingId } from '../../core/text/encodings.ts';
import type { QuerySpec } from '../../core/text/query.ts';

/** A failure told as a reply: a Chinese sentence, or the system's own message. */
export interface Failure {
  readonly error: string;
}

/** The query as the page sends it; a bare text counts as a plain query. */
export type QueryInput = QuerySpec | string;

export interface EncodingInfo {
  readonly id: EncodingId;
  readonly label: string;
  readonly confidence: 'user' | 'bom' | 'content' | 'guess';
  readonly reason: string;
  /** The detected id, also of an encoding that can't be opened. */
  readonly detectedId: string;
  readonly detectedSupported: boolean;
  readonly detectedReason: string;
  readonly searchSlow: boolean;
  readonly searchReason: string;
  readonly searchHint: string;
}

export interface EncodingChange {
  readonly changed: boolean;
  readonly encoding: EncodingInfo;
  readonly indexRebuilt: false;
}

export interface EncodingChoice {
  readonly id: EncodingId;
  readonly label: string;
}

export interface EncodingList {
  readonly selectable: readonly EncodingChoice[];
  readonly targets: readonly EncodingChoice[];
}

/** The instant-open record of a file that is served line by line. */
export interface FileOpenMeta {
  readonly ok: true;
  readonly path: string;
  readonly name: string;
  readonly bytes: number;
  readonly firstLines: readonly string[];
  /** The last of `firstLines` is only the start of its line: never a base for editing, copying or detection. */
  readonly firstLineCut: boolean;
  readonly estimatedLines: number;
  readonly exact: false;
  readonly canReadWhole: boolean;
  readonly renderPath: RenderPath;
  readonly encoding: EncodingInfo;
  readonly timing: { readonly firstScreenMs: number; readonly estimateMs: number };
  readonly budget: { readonly firstScreenMs: number; readonly estimateMs: number };
}

export type LineKind = 'text' | 'table';

export interface IndexedOpen extends FileOpenMeta {
  readonly channel: 'indexed';
  readonly kind: LineKind;
}

export interface WholeOpen {
  readonly channel: 'whole';
  readonly kind: LineKind;
  readonly name: string;
  readonly path: string;
  readonly content: string;
}

/** A PDF file or a picture: its view fetches the bytes when it needs them. */
export interface BinaryOpen {
  readonly channel: 'pdf' | 'image';
  readonly kind: 'pdf' | 'image';
  readonly name: string;
  readonly path: string;
  readonly bytes: number;
}

export interface BookOpen {
  readonly channel?: undefined;
  readonly kind: 'epub' | 'docx';
  readonly name: string;
  readonly path: string;
  /** The archive's text entries by their full name, in archive order. */
  readonly files: Readonly<Record<string, string>>;
}

export type OpenSuccess = IndexedOpen | WholeOpen | BinaryOpen | BookOpen;
export type OpenResult = (OpenSuccess & { readonly error?: undefined }) | Failure;

export interface OpenFileOptions {
  /** Only pick a file: the window's root, activity and watch stay as they are. */
  readonly selectOnly?: boolean;
}

/**
 * A file on disk as the page gets it, a `File`: read in parts or whole, without crossing the bridge. Once the file has
 * changed its reads fail, and the page has to ask for it again.
 */
export interface FileBytes {
  readonly size: number;
  slice(start?: number, end?: number): FileBytes;
  arrayBuffer(): Promise<ArrayBuffer>;
}

export type BinaryBytesReply = { readonly bytes: FileBytes; readonly error?: undefined } | Failure;
export type AssetReply =
  { readonly bytes: Uint8Array; readonly type: string; readonly error?: undefined } | Failure;

export interface ImageNeighbors {
  readonly files: readonly string[];
  /** The place of the window's active file among `files`, −1 when it is not one of them. */
  readonly index: number;
}

export interface LinesReply {
  readonly lines: readonly string[];
  readonly originalLineNumbers: readonly number[];
  /** The answer was cut by its byte budget: fewer lines than asked for, and more follow. */
  readonly cut?: true;
  readonly error?: string;
}

export interface LineCountReply {
  readonly count: number;
  readonly exact: boolean;
  readonly filtered?: boolean;
  readonly error?: string;
}

export interface FilterReply {
  readonly active: boolean;
  readonly matched: number;
  readonly needle?: string;
  readonly total?: number;
  readonly ms?: number;
  readonly memoryBytes?: number;
  readonly error?: string;
}

export type MapLineReply =
  | { readonly originalLine: number; readonly filteredIndex?: undefined; readonly error?: undefined }
  | { readonly filteredIndex: number; readonly originalLine?: undefined; readonly error?: undefined }
  | (Failure & { readonly originalLine?: undefined; readonly filteredIndex?: undefined });

export interface ExtendReply {
  readonly grew: boolean;
  readonly addedLines?: number;
  readonly truncated?: boolean;
  /** Exact, unless the file was truncated. */
  readonly lineCount?: number;
  readonly error?: string;
}

/** One hit: an original line and the byte offset of the match in the file. */
export interface SearchHit {
  readonly line: number;
  readonly byte: number;
}

/** Where a scan continues without duplicates or gaps. */
export interface ResumePoint {
  readonly nextByte: number;
  readonly nextLine: number;
}

export interface SearchPage extends Partial<ResumePoint> {
  readonly hits: readonly SearchHit[];
  readonly truncated: boolean;
  readonly ms?: number;
  readonly scanned?: number;
  readonly error?: string | null;
}

/** `done` and `aborted` are independent facts: neither follows from the other. */
interface ScanEnd extends ResumePoint {
  readonly scanned: number;
  readonly done: boolean;
  readonly aborted: boolean;
  readonly ms: number;
  readonly error: string | null;
}

export interface ScanSummary extends ScanEnd {
  readonly matched: number;
}

export interface ReplaceScanSummary extends ScanEnd {
  readonly lines: number;
  readonly occurrences: number;
  readonly sampled: number;
}

export interface HitBatch {
  readonly hits: readonly SearchHit[];
  readonly matched: number;
  readonly scanned: number;
}

/** One line that a replacement changes; of a very long one the part around its first change. */
export interface ReplaceSample {
  readonly line: number;
  readonly before: string;
  readonly after: string;
  readonly count: number;
}

export interface ReplaceSampleBatch {
  readonly samples: readonly ReplaceSample[];
  readonly lines: number;
  readonly occurrences: number;
  readonly scanned: number;
}

export interface ScanOptions {
  readonly jobId?: string;
  readonly fromByte?: number;
  readonly fromLine?: number;
}

export interface ExtractRow {
  readonly line: number;
  readonly text: string;
}

export interface ExtractResult {
  readonly lines: readonly ExtractRow[];
  readonly total: number;
  readonly truncated: boolean;
  readonly ms?: number;
  readonly error?: string | null;
}

export interface ReplacePreviewResult {
  readonly samples: readonly ReplaceSample[];
  readonly lines: number;
  readonly occurrences: number;
  readonly truncated?: boolean;
  readonly ms?: number;
  readonly error?: string | null;
}

/** Every written file reports its size and how many characters its encoding could not hold. */
interface WriteFigures {
  readonly bytes: number;
  readonly ms: number;
  readonly lost: number;
}

export interface ExtractWriteResult extends WriteFigures {
  readonly written: number;
}

export interface ReplaceWriteResult extends WriteFigures {
  readonly lines: number;
  readonly occurrences: number;
}

export interface TranscodeResult extends WriteFigures {
  readonly lines: number;
  /** Up to 8 distinct characters that were lost, in the order of their first loss. */
  readonly samples: readonly string[];
}

export type SaveAsReply<Figures> =
  | (Figures & { readonly path: string; readonly canceled: false; readonly error?: undefined })
  | { readonly canceled: true; readonly error?: undefined }
  | (Failure & { readonly canceled?: undefined });

export interface FileStamp {
  readonly mtimeMs: number;
  readonly size: number;
}
