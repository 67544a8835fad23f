/**
 * New files made from an open one: its matching lines, a copy with replacements, a copy in another encoding. Each is
 * complete or doesn't come into being, and the source is never touched.
 */

import type { TranscodeResult } from '../bridge/families/encoding.ts';
import type { ExtractRow, ExtractWriteResult, ReplaceWriteResult } from '../bridge/families/lines.ts';
import {
  bomBytesOf,
  canEncodeTo,
  DEFAULT_ENCODING,
  type EncodingId,
  labelOf,
} from '../core/text/encodings.ts';
import { compileQuery, normalizeQuery, type QueryLike, type QuerySpec } from '../core/text/query.ts';
import { MAX_LOST_SAMPLES } from '../core/text/text-codec.ts';
import { encode } from './decoder.ts';
import { type NewFileOptions, refuseSource, writeNewFile } from './new-file.ts';
import { Pass, type PassOptions } from './scan/pass.ts';
import type { Task } from './scan/tasks.ts';

/** After every slice: the source offset reached, the source's size, and the job's running count. */
interface CopyProgress {
  readonly bytes: number;
  readonly total: number;
}

export interface CopyOptions<Progress>
  extends NewFileOptions,
    Pick<PassOptions, 'source' | 'runner' | 'sliceBytes' | 'shouldAbort'> {
  readonly onProgress?: (progress: CopyProgress & Progress) => void;
}

interface Encoded {
  /** The source's encoding, which the copy keeps. */
  readonly encoding?: EncodingId;
}

/** Every matching line, found by a scan of the whole file. */
export async function writeExtract(
  path: string,
  query: QueryLike,
  outPath: string,
  options: CopyOptions<{ written: number }> & Encoded & { readonly withLineNumbers?: boolean } = {},
): Promise<ExtractWriteResult> {
  const { encoding = DEFAULT_ENCODING, withLineNumbers = false, onProgress } = options;
  const task = { kind: 'extract', query: usableQuery(query, encoding), encoding, withLineNumbers } as const;
  const { lines, bytes, ms, lost } = await writeCopy(
    path,
    outPath,
    task,
    encoding,
    { ...options, inOrder: withLineNumbers },
    (progress, sums) => onProgress?.({ ...progress, written: sums.lines }),
  );
  return { written: lines, bytes, ms, lost };
}

/** A complete copy with every match replaced, or only those on some lines. Nothing else changes, not by a byte. */
export async function replaceToFile(
  path: string,
  query: QueryLike,
  replacement: string,
  outPath: string,
  options: CopyOptions<{ replaced: number }> &
    Encoded & { readonly onlyLines?: Iterable<number> | null } = {},
): Promise<ReplaceWriteResult> {
  const { encoding = DEFAULT_ENCODING, onProgress } = options;
  const onlyLines = options.onlyLines ? new Set(options.onlyLines) : null;
  const task = {
    kind: 'replace',
    query: usableQuery(query, encoding),
    encoding,
    replacement,
    onlyLines,
  } as const;
  const { lines, occurrences, bytes, ms, lost } = await writeCopy(
    path,
    outPath,
    task,
    encoding,
    { ...options, inOrder: onlyLines !== null },
    (progress, sums) => onProgress?.({ ...progress, replaced: sums.lines }),
  );
  return { lines, occurrences, bytes, ms, lost };
}

/** A complete copy in another encoding, with an honest count of what that can't hold. */
export async function transcodeToFile(
  path: string,
  outPath: string,
  options: CopyOptions<{ lines: number }> & { readonly from?: EncodingId; readonly to?: EncodingId } = {},
): Promise<TranscodeResult> {
  const { from = DEFAULT_ENCODING, to = DEFAULT_ENCODING, onProgress } = options;
  refuseUnwritable(to);
  const { lines, bytes, ms, lost, samples } = await writeCopy(
    path,
    outPath,
    { kind: 'transcode', from, to },
    to,
    options,
    (progress, sums) => onProgress?.({ ...progress, lines: sums.lines }),
  );
  return { lines, bytes, ms, lost, samples };
}

/** Lines already in memory. Whoever knows what file they come from asks `refuseSource` first. */
export async function writeLines(
  outPath: string,
  rows: readonly ExtractRow[],
  options: NewFileOptions & { readonly withLineNumbers?: boolean; readonly encoding?: EncodingId } = {},
): Promise<ExtractWriteResult> {
  const started = performance.now();
  const { encoding = DEFAULT_ENCODING, withLineNumbers = false } = options;
  const entries = rows.map(({ line = 0, text }) =>
    withLineNumbers ? `${line + 1}\t${text}\n` : `${text}\n`,
  );
  const text = encode(entries.join(''), encoding);
  const { bytes } = await writeNewFile(
    outPath,
    async (write) => {
      await write(bomBytesOf(encoding));
      await write(text.bytes);
    },
    options,
  );
  return { written: rows.length, bytes, ms: performance.now() - started, lost: text.lost };
}

function usableQuery(query: QueryLike, encoding: EncodingId): QuerySpec {
  const { ok, error } = compileQuery(query, encoding);
  if (!ok) throw new Error(error ?? '查询无效');
  refuseUnwritable(encoding);
  return normalizeQuery(query);
}

function refuseUnwritable(encoding: EncodingId): void {
  if (!canEncodeTo(encoding)) throw new Error(`不支持转换为 ${labelOf(encoding)}`);
}

class SourceChangedError extends Error {
  constructor() {
    super('原文件在读取时被改动了，没有写出新文件，请重新打开后再试');
  }
}

interface Sums {
  lines: number;
  occurrences: number;
  lost: number;
}

async function writeCopy<Kind extends 'extract' | 'replace' | 'transcode'>(
  path: string,
  outPath: string,
  task: Task<Kind>,
  encoding: EncodingId,
  options: PassOptions & NewFileOptions,
  onSlice: (progress: CopyProgress, sums: Readonly<Sums>) => void,
) {
  const started = performance.now();
  await refuseSource(path, outPath);
  const sums: Sums = { lines: 0, occurrences: 0, lost: 0 };
  const samples = new Set<string>();
  const { bytes } = await writeNewFile(
    outPath,
    async (write) => {
      await write(bomBytesOf(encoding));
      const pass = new Pass(path, task, options);
      let reached = 0;
      for await (const { found, end } of pass.slices()) {
        if (pass.tooLong) throw pass.tooLong;
        await write(found.bytes);
        sums.lines += found.lines;
        sums.occurrences += found.occurrences;
        sums.lost += found.lost;
        for (const sample of found.samples) if (samples.size < MAX_LOST_SAMPLES) samples.add(sample);
        reached = end.byte;
        if (reached >= pass.size && (await pass.wasWrittenOver())) throw new SourceChangedError();
        onSlice({ bytes: reached, total: pass.size }, sums);
      }
      if (reached < pass.size) throw new SourceChangedError();
    },
    options,
  );
  return { ...sums, samples: [...samples], bytes, ms: performance.now() - started };
}
