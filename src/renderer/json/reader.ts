/**
 * Reads whole JSON texts for the page without holding it up: a short text at once, a long one in a worker of its own,
 * which ends with the job and gives its memory back.
 */

import type { DetectOptions } from '../../core/json/detect.ts';
import { lintWhole } from '../../core/json/folded-view.ts';
import type { JsonIssue, JsonLintResult, SourceRow } from '../../core/json/lint.ts';
import type { JsonProjection } from '../../core/json/view-lines.ts';
import { readWholeText, type WholeText } from '../../core/json/whole.ts';
import {
  type FromJsonWorker,
  type JobResults,
  type JsonJob,
  PIECE_CHARS,
  piecesOf,
  type ToJsonWorker,
} from './worker-messages.ts';

/** Up to this length reading takes less time than a worker needs to start. */
const SHORT_TEXT_CHARS = 100_000;

export interface WholeTextOptions extends DetectOptions {
  /** Ends the work; the promise is then rejected with the signal's reason. */
  readonly signal?: AbortSignal;
}

/** `rows` are all rows of the file, on consecutive lines. Hand the expansion to `acceptExpansion`. */
export async function readWhole(
  rows: readonly SourceRow[],
  { signal, ...options }: WholeTextOptions = {},
): Promise<WholeText> {
  if (isShort(rows)) return readWholeText(rows, options);
  const { result, ...lists } = await runInWorker(
    rows,
    { kind: 'read', firstLine: rows[0]!.line, options },
    signal,
  );
  const { detect, expansion } = result;
  if (!expansion) return result;
  return { detect, expansion: { ...expansion, projection: { ...expansion.projection, ...lists } } };
}

export async function lintWholeText(
  rows: readonly SourceRow[],
  { strict = true, signal }: { readonly strict?: boolean; readonly signal?: AbortSignal } = {},
): Promise<JsonLintResult> {
  if (isShort(rows)) return lintWhole(rows, { strict });
  const { result, notes } = await runInWorker(
    rows,
    { kind: 'lint', firstLine: rows[0]!.line, strict },
    signal,
  );
  return { ...result, notes };
}

function isShort(rows: readonly SourceRow[]): boolean {
  let chars = 0;
  return rows.every((row) => (chars += row.text.length + 1) <= SHORT_TEXT_CHARS);
}

interface Answer<Result> extends Pick<JsonProjection, 'lines' | 'originalLineNumbers' | 'depths' | 'notes'> {
  readonly result: Result;
}

function runInWorker<Kind extends keyof JobResults>(
  rows: readonly SourceRow[],
  job: JsonJob & { readonly kind: Kind },
  signal?: AbortSignal,
): Promise<Answer<JobResults[Kind]>> {
  const worker = new Worker(new URL('./json.worker.js', import.meta.url), { type: 'module' });
  const lines: string[] = [];
  const originalLineNumbers: number[] = [];
  const depths: number[] = [];
  const notes: JsonIssue[] = [];

  return new Promise<Answer<JobResults[Kind]>>((resolve, reject) => {
    signal?.throwIfAborted();
    signal?.addEventListener('abort', () => reject(signal.reason));
    worker.addEventListener('error', () => reject(new Error('这个文件太大或太复杂，JSON 没有读完')));
    worker.addEventListener('message', ({ data }: MessageEvent<FromJsonWorker>) => {
      if (data.kind === 'lines') {
        for (const line of data.lines.text.split('\n')) lines.push(line);
        for (const line of data.lines.originalLineNumbers) originalLineNumbers.push(line);
        for (const depth of data.lines.depths) depths.push(depth);
      } else if (data.kind === 'notes') {
        for (const note of data.notes) notes.push(note);
      } else {
        const result = data.result as JobResults[Kind];
        resolve({ result, lines, originalLineNumbers, depths, notes });
      }
    });
    sendText(worker, rows, job, signal).catch(reject);
  }).finally(() => worker.terminate());
}

/** A piece a task: joining and copying tens of megabytes in one go would be felt, also when they are one row. */
async function sendText(
  worker: Worker,
  rows: readonly SourceRow[],
  job: JsonJob,
  signal?: AbortSignal,
): Promise<void> {
  const send = (message: ToJsonWorker) => worker.postMessage(message);
  for (const [from, to] of piecesOf(rows.length, (i) => rows[i]!.text.length)) {
    const texts = rows.slice(from, to).map((row) => row.text);
    const text = `${from > 0 ? '\n' : ''}${texts.join('\n')}`;
    for (let at = 0; at < text.length; at += 2 * PIECE_CHARS) {
      send(text.slice(at, at + 2 * PIECE_CHARS));
      await new Promise((resolve) => setTimeout(resolve));
      if (signal?.aborted) return;
    }
  }
  send(job);
}
