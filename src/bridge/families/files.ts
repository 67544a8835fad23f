/** What the page and the main process tell each other about an open file: what it is, its first screen, its encoding. */

import type { FileStamp } from '../../core/app/file-version.ts';
import type { Rows, RowsName } from '../../core/app/reading.ts';
import type { RenderPath } from '../../core/text/large-file-limits.ts';
import { method, nothing, one, payload, reply } from '../contract.ts';
import type { EncodingInfo } from './encoding.ts';
import type { Failure } from './replies.ts';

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
  /** In force for the window from now on. */
  readonly rows: Rows;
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

/** Its view fetches the bytes, too. */
export interface BookOpen {
  readonly channel?: undefined;
  readonly kind: 'epub' | 'docx';
  readonly name: string;
  readonly path: string;
  readonly bytes: number;
}

export type OpenSuccess = IndexedOpen | WholeOpen | BinaryOpen | BookOpen;
export type OpenResult = (OpenSuccess & { readonly error?: undefined }) | Failure;

export interface OpenFileOptions {
  /** Only pick a file: the window's root, activity and watch stay as they are. */
  readonly selectOnly?: boolean;
}

export interface ReloadOptions {
  /** A person's choice of the encoding goes on: nobody has asked for the reload. */
  readonly keepEncoding?: boolean;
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

export type BinaryBytesReply =
  { readonly bytes: FileBytes; readonly stamp: FileStamp; readonly error?: undefined } | Failure;
export type BinaryPartReply = { readonly bytes: Uint8Array; readonly error?: undefined } | Failure;
export type AssetReply =
  { readonly bytes: Uint8Array; readonly type: string; readonly error?: undefined } | Failure;

export interface ImageNeighbors {
  readonly files: readonly string[];
  /** The place of the window's active file among `files`, −1 when it is not one of them. */
  readonly index: number;
}

/** What trying a drawing (SVG) has told of it. */
export interface DrawingFacts {
  /** Its own, in pixels. */
  readonly width: number;
  readonly height: number;
  /** Of memory, while it shows. */
  readonly bytes: number;
}

export const fileMethods = {
  /** Shows the whole file. `shown`: the window has never stopped showing it, and these rows stay in force. */
  reopen: method(
    'book:open-path',
    (path: string, shown?: RowsName): [path: string, shown?: RowsName] => (shown ? [path, shown] : [path]),
    reply<OpenResult>,
  ),
  reload: method(
    'book:reload',
    (path: string, opts?: ReloadOptions): [path: string, opts?: ReloadOptions] =>
      opts ? [path, opts] : [path],
    reply<OpenResult>,
  ),
  /** The file is on the screen now, in place of any other. */
  fileShown: method('book:shown', (path: string | null) => one(path), reply<void>),
  binaryBytes: method('book:binary-bytes', (path: string) => one(path), reply<BinaryBytesReply>),
  /** For a file that the browser can't read: at least one of these bytes, as long as the file is still the same. */
  binaryPart: method(
    'book:binary-part',
    (path: string, stamp: FileStamp, from: number, to: number) => one({ path, stamp, from, to }),
    reply<BinaryPartReply>,
  ),
  imageNeighbors: method('book:image-neighbors', nothing, reply<ImageNeighbors>),
  asset: method(
    'book:asset',
    (path: string, entry: string): [string, string] => [path, entry],
    reply<AssetReply>,
  ),
  /** Null for a drawing (SVG) that no window may draw. */
  tryDrawing: method('picture:try-drawing', one<Uint8Array>, reply<DrawingFacts | null>),
  openFile: method('open-file', (opts?: OpenFileOptions) => one(opts), reply<OpenResult | null>),
} as const;

export const filePushes = {
  /** Chosen in the dialog: the answer follows once it is read. */
  'file:chosen': payload<{ readonly path: string }>,
  'file:changed': payload<{ readonly path: string; readonly reason: 'changed' | 'gone' }>,
} as const;
