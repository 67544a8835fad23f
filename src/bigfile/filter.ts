/**
 * What a query gives over a whole file besides hits: the numbers of all matching lines, the texts of the first of
 * them, the first lines that a replacement changes. The totals are always those of the whole file.
 */

import type {
  ExtractResult,
  ExtractRow,
  ReplacePreviewResult,
  ReplaceSample,
} from '../bridge/families/lines.ts';
import { DEFAULT_ENCODING } from '../core/text/encodings.ts';
import { compileQuery, normalizeQuery, type QueryLike } from '../core/text/query.ts';
import { unpackTexts } from './scan/packed-texts.ts';
import { Pass, yieldToLoop } from './scan/pass.ts';
import { type SearchOptions, samplesOf } from './search.ts';

export interface FilterResult {
  /** Ascending, each line once: row i of a filtered view is line `lines[i]`. */
  readonly lines: Uint32Array;
  readonly totalLines: number;
  readonly ms: number;
  readonly error: string | null;
}

export async function streamFilter(
  path: string,
  query: QueryLike,
  { encoding = DEFAULT_ENCODING, ...options }: SearchOptions = {},
): Promise<FilterResult> {
  const started = performance.now();
  const compiled = compileQuery(query, encoding);
  if (!compiled.ok) return { lines: new Uint32Array(), totalLines: 0, ms: 0, error: compiled.error ?? null };

  const pass = new Pass(path, { kind: 'lines', query: normalizeQuery(query), encoding }, options);
  const parts: Uint32Array[] = [];
  let totalLines = 0;
  for await (const { found, line, end } of pass.slices()) {
    for (let i = 0; i < found.length; i++) found[i]! += line;
    parts.push(found);
    totalLines = end.line;
  }
  const lines = await joined(parts);
  return { lines, totalLines, ms: performance.now() - started, error: pass.tooLong?.message ?? null };
}

/** A table of tens of megabytes is filled step by step: its memory is slow when it is used for the first time. */
async function joined(parts: readonly Uint32Array[]): Promise<Uint32Array> {
  const all = new Uint32Array(parts.reduce((sum, part) => sum + part.length, 0));
  let count = 0;
  for (const part of parts) {
    all.set(part, count);
    count += part.length;
    await yieldToLoop();
  }
  return all;
}

export interface ExtractOptions extends SearchOptions {
  readonly limit?: number;
  /** In UTF-16 units of the collected texts, which the last one may exceed. */
  readonly maxBytes?: number;
}

/** The first matching lines. Two caps: many short lines cost as much as a few very long ones. */
export async function extractLines(
  path: string,
  query: QueryLike,
  {
    limit = 50_000,
    maxBytes = 32 * 1024 * 1024,
    encoding = DEFAULT_ENCODING,
    ...options
  }: ExtractOptions = {},
): Promise<ExtractResult> {
  const started = performance.now();
  const compiled = compileQuery(query, encoding);
  if (!compiled.ok) return { lines: [], total: 0, truncated: false, ms: 0, error: compiled.error ?? null };

  const task = { kind: 'rows', query: normalizeQuery(query), encoding, limit, maxUnits: maxBytes } as const;
  const pass = new Pass(path, task, options);
  const lines: ExtractRow[] = [];
  let units = 0;
  let total = 0;
  for await (const { found, line } of pass.slices()) {
    total += found.total;
    const textAt = unpackTexts(found);
    for (let i = 0; i < found.lines.length && lines.length < limit && units < maxBytes; i++) {
      const text = textAt(i);
      lines.push({ line: line + found.lines[i]!, text });
      units += text.length;
    }
    pass.countOnly = lines.length >= limit || units >= maxBytes;
  }
  const ms = performance.now() - started;
  return { lines, total, truncated: total > lines.length, ms, error: pass.tooLong?.message ?? null };
}

/** The first changed lines, before and after, and how much the whole file would change. */
export async function replacePreview(
  path: string,
  query: QueryLike,
  replacement: string,
  { limit = 500, encoding = DEFAULT_ENCODING, ...options }: SearchOptions & { readonly limit?: number } = {},
): Promise<ReplacePreviewResult> {
  const started = performance.now();
  const compiled = compileQuery(query, encoding);
  const nothing = { samples: [], lines: 0, occurrences: 0, truncated: false, ms: 0 };
  if (!compiled.ok) return { ...nothing, error: compiled.error ?? null };

  const pass = new Pass(
    path,
    { kind: 'changes', query: normalizeQuery(query), encoding, replacement, limit },
    options,
  );
  const samples: ReplaceSample[] = [];
  let lines = 0;
  let occurrences = 0;
  for await (const slice of pass.slices()) {
    lines += slice.found.total;
    occurrences += slice.found.occurrences;
    const taken = Math.min(slice.found.lines.length, limit - samples.length);
    samples.push(...samplesOf(slice, 0, taken));
    pass.countOnly = samples.length >= limit;
  }
  const ms = performance.now() - started;
  return {
    samples,
    lines,
    occurrences,
    truncated: lines > samples.length,
    ms,
    error: pass.tooLong?.message ?? null,
  };
}
