/**
 * Reads the files of tables: small ones whole, of large ones the head, which is enough for their header. Runs in a thread of
 * its own, where nobody waits for the disk.
 */

import { closeSync, fstatSync } from 'node:fs';
import { textsOf, walkLines } from '../../bigfile/line-walker.ts';
import { openToRead } from '../../bigfile/opened-file.ts';
import { readAt } from '../../bigfile/reads.ts';
import { detectEncoding, type EncodingDetection } from '../../core/text/encoding-detection.ts';
import { DEFAULT_ENCODING, type EncodingId, isSupported } from '../../core/text/encodings.ts';
import { withoutReturns } from '../../core/text/line-ends.ts';
import { isBlankRow } from '../../table/cells.ts';
import type { TableFile } from '../../table/folder.ts';
import type { FileSettings } from '../../table/profile.ts';
import { type QuotedLines, quotedLinesOf } from '../../table/quotes.ts';
import { MAX_TABLE_BYTES, schemaOfLines, shownNames } from '../../table/schema.ts';
import { fileNameOf } from '../files/names.ts';

const HEADER_PROBE_BYTES = 4 * 1024 * 1024;
const HEADER_PROBE_LINES = 400;
const HEAD_CHUNK_BYTES = 64 * 1024;

/** A table as a window shows it: so many bytes, read in this encoding. */
export interface ShownTable {
  readonly path: string;
  readonly size: number;
  readonly encoding: EncodingId;
}

export interface WholeTable extends TableFile {
  readonly quotedLines: QuotedLines;
}

/** Null for what is no file or is too large. Fails as the file system fails. */
export function readTable(
  path: string,
  settings: FileSettings = {},
  shown?: Pick<ShownTable, 'size' | 'encoding'>,
): WholeTable | null {
  return withFile(path, (fd, onDisk) => {
    const size = shown?.size ?? onDisk;
    if (size > MAX_TABLE_BYTES) return null;
    const source = { fd, size };
    const detected = detectEncoding(headOf(fd, Math.min(size, HEAD_CHUNK_BYTES)));
    const encoding = shown?.encoding ?? encodingFor(settings, detected);
    const lines: string[] = [];
    walkLines(source, (text) => void lines.push(withoutReturns(text)), { encoding });
    const schema = schemaOfLines(lines, settings);
    return {
      file: fileNameOf(path),
      encoding,
      encodingConfidence: confidenceOf(encoding, settings, detected),
      schema,
      bytes: size,
      quotedLines: quotedLinesOf(lines, schema.delim),
    };
  });
}

function confidenceOf(
  encoding: EncodingId,
  settings: FileSettings,
  detected: EncodingDetection,
): TableFile['encodingConfidence'] {
  if (encoding === settings.encoding) return 'profile';
  return encoding === encodingFor({}, detected) ? detected.confidence : 'user';
}

function encodingFor({ encoding }: FileSettings, { id }: EncodingDetection): EncodingId {
  const wanted = encoding ?? id;
  return isSupported(wanted) ? (wanted as EncodingId) : DEFAULT_ENCODING;
}

/** The first lines as a table; `isPartial`: the file goes on behind them. Null for what is no file. */
export function readTableHead(path: string, settings: FileSettings = {}) {
  return withFile(path, (fd, size) => {
    const bytes = readHead(fd, size);
    const encoding = encodingFor(settings, detectEncoding(bytes));
    const lines = textsOf({ bytes, from: 0, to: bytes.length, start: 0, line: 0 }, encoding);
    const schema = schemaOfLines(lines.map(withoutReturns), settings);
    return { schema, encoding, isPartial: bytes.length < size };
  });
}

export interface TableHeaderInfo {
  readonly depth: number;
  readonly names: readonly string[];
  readonly delim: string;
  readonly encoding: EncodingId;
  /** The names are numbers of ours: the table has no header. */
  readonly synthetic: boolean;
  /** Only the head of the file was read. */
  readonly partial: boolean;
}

/** The header of a table of any size, as opening it would tell it. */
export function readTableHeader(path: string, settings: FileSettings = {}): TableHeaderInfo | null {
  const whole = readTable(path, settings);
  const read = whole ? { ...whole, isPartial: false } : readTableHead(path, settings);
  if (!read) return null;
  const { schema, encoding, isPartial: partial } = read;
  const { delim, headerDepth, rows } = schema;
  const isBlank = rows.every(isBlankRow);
  const depth = isBlank ? 0 : headerDepth;
  const names = isBlank ? [] : shownNames(schema);
  return { depth, names, delim, encoding, synthetic: depth === 0, partial };
}

/** Null for what is no ordinary file. */
function withFile<Result>(path: string, read: (fd: number, size: number) => Result): Result | null {
  const fd = openToRead(path);
  try {
    const status = fstatSync(fd);
    return status.isFile() ? read(fd, status.size) : null;
  } finally {
    closeSync(fd);
  }
}

function headOf(fd: number, length: number): Buffer {
  const head = Buffer.alloc(length);
  return head.subarray(0, readAt(fd, head, 0, length, 0));
}

/** Whole lines, as far as there are line feeds. */
function readHead(fd: number, size: number): Buffer {
  const most = Math.min(size, HEADER_PROBE_BYTES);
  const head = Buffer.alloc(most);
  let length = 0;
  let lines = 0;
  while (length < most && lines <= HEADER_PROBE_LINES) {
    const got = readAt(fd, head, length, Math.min(HEAD_CHUNK_BYTES, most - length), length);
    if (got === 0) break;
    for (const byte of head.subarray(length, length + got)) if (byte === 0x0a) lines++;
    length += got;
  }
  const end = length < size ? head.subarray(0, length).lastIndexOf(0x0a) + 1 : 0;
  return head.subarray(0, end || length);
}
