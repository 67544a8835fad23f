/** What the page and the main process tell each other about editing a text in place. */

import type { FileStamp } from '../../core/app/file-version.ts';
import type { Rows } from '../../core/app/reading.ts';
import type { LineOp } from '../../core/edit/operations.ts';
import type { EncodingId } from '../../core/text/encodings.ts';
import { method, one, payload, reply } from '../contract.ts';
import type { OfView } from './in-force.ts';
import type { Done, Failure } from './replies.ts';

export type EditLoadOptions = number | EditWindowRequest | null;

export interface EditWindowRequest {
  readonly startLine?: number;
  readonly maxLines?: number;
  /** The window ends before this line, instead of starting at one. */
  readonly endLine?: number;
  /** The encoding of the lines at hand: these come in the same one, whatever others have chosen meanwhile. */
  readonly encoding?: EncodingId;
}

/** Some lines of a file that follow each other. */
export interface EditWindow {
  readonly ok: true;
  readonly path: string;
  readonly startLine: number;
  /** The line behind the last one. */
  readonly endLine: number;
  /** The lines without their endings. A carriage return in them belongs to the text. */
  readonly lines: readonly string[];
  readonly text: string;
  /** UTF-16 units of all lines, and one more for each line. */
  readonly chars: number;
  readonly totalLines: number;
  readonly hasMoreBefore: boolean;
  readonly hasMoreAfter: boolean;
  readonly encoding: EncodingId;
  readonly endsWithNewline: boolean;
  readonly anchoredEnd: boolean;
  /** The version of the file that the lines come from. */
  readonly stamp: FileStamp;
}

export type EditLoadCode =
  | 'bad-request'
  | 'not-open'
  | 'not-editable'
  | 'index-not-ready'
  | 'stamp-mismatch'
  | 'line-too-large'
  | 'window-too-heavy'
  | 'internal';

export interface EditLoadFailure extends Failure {
  readonly ok: false;
  readonly code: EditLoadCode;
  readonly totalLines?: number;
  /** The line that is too long, from 0. */
  readonly lineNo?: number;
}

export type EditWindowReply = EditWindow | EditLoadFailure;

export type SaveStage = 'writing' | 'replacing' | 'rebuilding' | 'shifting';

export interface SavedInPlace {
  readonly ok: true;
  readonly saved: true;
  readonly changed: true;
  readonly noop?: undefined;
  readonly bytesWritten: number;
  readonly lineCount: number;
  /** How many lines the file had before, with those that another program had appended since they were read. */
  readonly baseLineCount: number;
  readonly removed: number;
  readonly added: number;
  readonly delta: number;
  /** All changed lines lie in [`windowStart`, `windowEnd`), as they were numbered before. */
  readonly windowStart: number;
  readonly windowEnd: number;
  /** Whether the reading data has moved with its lines; if not, `shiftNote` says why. */
  readonly dataShift: 'ok' | 'failed';
  readonly shiftNote: string;
  readonly stamp: FileStamp;
}

export interface NothingToSave {
  readonly ok: true;
  readonly noop: true;
  readonly saved?: undefined;
  readonly changed: false;
  readonly lineCount: number;
}

export type SaveFailureCode =
  | 'bad-request'
  | 'busy'
  | 'not-open'
  | 'not-editable'
  | 'base-mismatch'
  | 'invalid-ops'
  | 'stamp-mismatch'
  | 'no-space'
  | 'in-use'
  | 'canceled'
  | 'newline'
  | 'replacement-char'
  | 'encoding'
  | 'line-count-mismatch'
  | 'write-failed'
  | 'replace-failed'
  | 'reindex-failed'
  | 'internal';

export interface SaveFailure extends Failure {
  readonly ok: false;
  readonly code: SaveFailureCode;
  /** The file holds the new text all the same. */
  readonly saved?: true;
  readonly changed?: true;
  readonly bytesWritten?: number;
  /** The edited line that can't be written, as it was numbered before. */
  readonly line?: number;
  /** How many characters the encoding can't hold, and some of them. */
  readonly lost?: number;
  readonly samples?: readonly string[];
  /** The system's code. */
  readonly cause?: string;
}

export type InPlaceSaveResult = SavedInPlace | NothingToSave | SaveFailure;

export interface SaveProgress {
  readonly path: string;
  readonly stage: SaveStage;
  /** Bytes read so far, while the copy is written. */
  readonly bytes?: number;
  readonly total?: number;
  readonly ratio?: number;
}

export interface SaveRequest {
  readonly path: string;
  readonly ops: readonly LineOp[];
  /** The version of the file that the edited lines come from. */
  readonly expectStamp: FileStamp | null;
  readonly baseLineCount: number;
  /** The encoding in which the lines were read; default: the file's own of now. */
  readonly encoding?: EncodingId;
}

/** A number is a start line, a record names its own fields, null asks for the file alone. */
function editRequest(path: string, opts: EditLoadOptions = 0): { path: string } & EditWindowRequest {
  return typeof opts === 'number' ? { path, startLine: opts } : { path, ...opts };
}

export const editMethods = {
  editLoad: method(
    'book:edit-load',
    (path: string, opts?: EditLoadOptions) => one(editRequest(path, opts)),
    reply<EditWindowReply>,
  ),
  saveInPlace: method(
    'book:save-in-place',
    (
      path: string,
      ops: readonly LineOp[],
      expectStamp: FileStamp | null,
      baseLineCount: number,
      encoding?: EncodingId,
    ) => one<SaveRequest>({ path, ops, expectStamp, baseLineCount, ...(encoding && { encoding }) }),
    reply<InPlaceSaveResult>,
  ),
  /** Only asks for it: what came of it is told by the save's own answer. */
  cancelSave: method(
    'book:save-cancel',
    (path: string) => one({ path }),
    reply<Done | ({ readonly ok: false } & Failure)>,
  ),
} as const;

/** A window has written the file. From `windowEnd` on, lines have moved by `delta`. */
export type ContentReplaced = Pick<SavedInPlace, 'stamp' | 'windowEnd' | 'delta'> &
  Partial<SavedInPlace> & {
    readonly path: string;
    /** The version that was replaced: what was edited in its lines still fits where no line has moved. */
    readonly replaced: FileStamp;
    /** In force for the window that hears of it. */
    readonly rows: Rows;
  };

export const editPushes = {
  'book:save-progress': payload<SaveProgress & OfView>,
  'book:content-replaced': payload<ContentReplaced>,
  /** A program writes to the file that a save has replaced, and that may be lost. */
  'book:old-file-written': payload<OfView>,
} as const;
