/**
 * Searches in a file of any size: a first page of hits at once, then all others, or the lines a replacement would
 * change, in batches that come in file order. What one call leaves, a later one takes up at its resume point, with no
 * hit twice and none missing.
 */

import type {
  HitBatch,
  ReplaceSample,
  ReplaceSampleBatch,
  ReplaceScanSummary,
  ScanSummary,
  SearchHit,
  SearchPage,
} from '../bridge/families/lines.ts';
import { sentenceOf } from '../core/app/system-errors.ts';
import { DEFAULT_ENCODING, type EncodingId } from '../core/text/encodings.ts';
import { compileQuery, normalizeQuery, type QueryLike } from '../core/text/query.ts';
import type { ScanPoint } from './byte-scanner.ts';
import { unpackTexts } from './scan/packed-texts.ts';
import { Pass, type PassOptions, type PassSlice, ScanAborted, yieldToLoop } from './scan/pass.ts';
import type { Changes, FoundBy, Hits, Task } from './scan/tasks.ts';

/** Most hits, or changed lines, of one batch. */
const SCAN_BATCH_HITS = 2000;

/** Text in one batch of several samples. What else the window asks for waits behind the batch. */
const BATCH_TEXT_BYTES = 1024 * 1024;

export interface SearchOptions extends PassOptions {
  readonly encoding?: EncodingId;
}

export interface ScanOptions<Batch> extends SearchOptions {
  readonly batchHits?: number;
  /** Called in file order, and always before the answer. The scan goes on once a promise it answers resolves. */
  readonly onBatch?: (batch: Batch) => unknown;
}

/** The first hits. Decoded lines are taken whole, so there may be some more than `limit`. */
export async function streamSearch(
  path: string,
  query: QueryLike,
  { limit = 200, encoding = DEFAULT_ENCODING, ...options }: SearchOptions & { readonly limit?: number } = {},
): Promise<SearchPage> {
  const started = performance.now();
  const { fromByte = 0, fromLine = 0 } = options;
  let point: ScanPoint = { byte: fromByte, line: fromLine };
  const hits: SearchHit[] = [];
  const page = (truncated: boolean, error: string | undefined): SearchPage => ({
    hits,
    truncated,
    ms: performance.now() - started,
    scanned: point.byte - fromByte,
    nextByte: point.byte,
    nextLine: point.line,
    error: error ?? null,
  });

  const compiled = compileQuery(query, encoding);
  if (!compiled.ok) return page(false, compiled.error);
  const pass = new Pass(path, { kind: 'hits', query: normalizeQuery(compiled), encoding, limit }, options);
  for await (const slice of pass.slices()) {
    const { found, end } = slice;
    const taken = batchEnd(found, 0, limit - hits.length);
    for (const hit of hitsOf(slice, 0, taken)) hits.push(hit);
    const full = found.nextLines ? hits.length >= limit : taken < found.lines.length;
    point = full ? pointAfter(slice, taken) : end;
    if (full) return page(point.byte < pass.size, pass.tooLong?.message);
  }
  return page(false, pass.tooLong?.message);
}

/** All hits from the given point on. Never rejects: a failure comes with the point reached. */
export async function scanAllHits(
  path: string,
  query: QueryLike,
  options: ScanOptions<HitBatch> = {},
): Promise<ScanSummary> {
  const { encoding = DEFAULT_ENCODING, onBatch } = options;
  let matched = 0;
  const end = await scanAll(
    path,
    { kind: 'hits', query: normalizeQuery(query), encoding, limit: Number.POSITIVE_INFINITY },
    options,
    hitBatches,
    (slice, { from, to }, progress) => {
      matched += to - from;
      return onBatch?.({ hits: hitsOf(slice, from, to), matched, ...progress });
    },
  );
  return { matched, ...end };
}

/** All lines that a replacement changes, from the given point on, before and after. Never rejects. */
export async function scanAllReplaceSamples(
  path: string,
  query: QueryLike,
  replacement: string,
  options: ScanOptions<ReplaceSampleBatch> = {},
): Promise<ReplaceScanSummary> {
  const { encoding = DEFAULT_ENCODING, onBatch } = options;
  let lines = 0;
  let occurrences = 0;
  const end = await scanAll(
    path,
    { kind: 'changes', query: normalizeQuery(query), encoding, replacement, limit: Number.POSITIVE_INFINITY },
    options,
    sampleBatches,
    (slice, { from, to }, progress) => {
      lines += to - from;
      for (let i = from; i < to; i++) occurrences += slice.found.counts[i]!;
      return onBatch?.({ samples: samplesOf(slice, from, to), lines, occurrences, ...progress });
    },
  );
  return { lines, occurrences, sampled: lines, ...end };
}

type ScanEnd = Omit<ScanSummary, 'matched'>;
type Progress = Pick<HitBatch, 'scanned' | 'totalBytes'>;

/** The hits or samples [from, to) of a slice, and where a scan goes on behind them. */
interface Batch {
  readonly from: number;
  readonly to: number;
  readonly point: ScanPoint;
}

async function scanAll<Kind extends 'hits' | 'changes'>(
  path: string,
  task: Task<Kind>,
  { batchHits = SCAN_BATCH_HITS, ...options }: ScanOptions<never>,
  batchesOf: (slice: PassSlice<FoundBy<Kind>>, size: number) => Iterable<Batch>,
  deliver: (slice: PassSlice<FoundBy<Kind>>, batch: Batch, progress: Progress) => unknown,
): Promise<ScanEnd> {
  const started = performance.now();
  const { fromByte = 0, fromLine = 0, sliceBytes } = options;
  let point: ScanPoint = { byte: fromByte, line: fromLine };
  const end = (done: boolean, aborted: boolean, error: string | undefined): ScanEnd => ({
    scanned: point.byte - fromByte,
    nextByte: point.byte,
    nextLine: point.line,
    done,
    aborted,
    ms: performance.now() - started,
    error: error ?? null,
  });

  const { ok, error } = compileQuery(task.query, task.encoding);
  if (!ok) return end(false, false, error);
  try {
    const pass = new Pass(path, task, {
      ...options,
      ...(sliceBytes !== undefined && { sliceBytes: atLeastOne(sliceBytes) }),
    });
    for await (const slice of pass.slices()) {
      let batches = 0;
      for (const batch of batchesOf(slice, atLeastOne(batchHits))) {
        if (batches++ > 0) await yieldToLoop();
        if (options.shouldAbort?.()) throw new ScanAborted();
        point = batch.point;
        await deliver(slice, batch, { scanned: point.byte - fromByte, totalBytes: pass.size });
      }
      point = slice.end;
    }
    return end(point.byte >= pass.size, false, pass.tooLong?.message);
  } catch (failure) {
    const aborted = failure instanceof ScanAborted;
    return end(false, aborted, aborted ? undefined : sentenceOf(failure));
  }
}

function* hitBatches(slice: PassSlice<Hits>, size: number): Generator<Batch, void, void> {
  const count = slice.found.lines.length;
  for (let from = 0, to = 0; from < count; from = to) {
    to = batchEnd(slice.found, from, size);
    yield { from, to, point: to === count ? slice.end : pointAfter(slice, to) };
  }
}

function* sampleBatches(
  { found, line, end }: PassSlice<Changes>,
  size: number,
): Generator<Batch, void, void> {
  const count = found.lines.length;
  for (let from = 0, to = 0; from < count; from = to) {
    to = Math.min(count, from + size);
    const start = from === 0 ? 0 : found.ends[from * 2 - 1]!;
    while (to > from + 1 && found.ends[to * 2 - 1]! - start > BATCH_TEXT_BYTES) to--;
    const next = { byte: found.nextLines[to - 1]!, line: line + found.lines[to - 1]! + 1 };
    yield { from, to, point: to === count ? end : next };
  }
}

/** The end of a batch that begins at hit `from`: on decoded lines it takes all hits of its last line. */
function batchEnd({ lines, nextLines }: Hits, from: number, size: number): number {
  let end = Math.min(lines.length, from + size);
  while (nextLines && end > from && end < lines.length && lines[end] === lines[end - 1]) end++;
  return end;
}

function hitsOf({ found, line }: PassSlice<Hits>, from: number, to: number): SearchHit[] {
  const hits: SearchHit[] = [];
  for (let i = from; i < to; i++) hits.push({ line: line + found.lines[i]!, byte: found.bytes[i]! });
  return hits;
}

export function samplesOf({ found, line }: PassSlice<Changes>, from: number, to: number): ReplaceSample[] {
  const textAt = unpackTexts(found);
  const samples: ReplaceSample[] = [];
  for (let i = from; i < to; i++) {
    const [before, after] = [textAt(i * 2), textAt(i * 2 + 1)];
    samples.push({ line: line + found.lines[i]!, before, after, count: found.counts[i]! });
  }
  return samples;
}

/** Where a scan goes on once the first `taken` hits are taken: at the next line, or on raw bytes at the next hit. */
function pointAfter({ found, line }: PassSlice<Hits>, taken: number): ScanPoint {
  const { lines, bytes, nextLines } = found;
  return nextLines
    ? { byte: nextLines[taken - 1]!, line: line + lines[taken - 1]! + 1 }
    : { byte: bytes[taken]!, line: line + lines[taken]! };
}

/** A size that makes no sense counts as 1. */
function atLeastOne(size: number): number {
  return Math.max(1, Math.floor(size) || 1);
}
