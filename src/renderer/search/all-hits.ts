/**
 * Collects every hit that follows the first page of a search, while the person goes on reading. One run at a time. Its
 * reply, its batches, the memory's reading and a new query may come in any order: what belongs to a run that is no longer
 * the current one changes nothing, and a count ends as complete only when every hit that was reported is held.
 */

import type { KoviReader } from '../../bridge/api.ts';
import type { HitBatch, OfScan, ResumePoint, ScanSummary, SearchHit } from '../../bridge/families/lines.ts';
import { mayFail, messageOf } from '../../core/app/faults.ts';
import type { RowsName } from '../../core/app/reading.ts';
import { queryIdOf } from '../../core/search/keywords.ts';
import type { QuerySpec } from '../../core/text/query.ts';
import type { Memory, MemoryWatch } from './free-memory.ts';

/** The list and the marks beside the text follow a scan four times a second. */
const REPAINT_MS = 250;
/** How long batches that come after the reply are waited for. */
const LATE_BATCHES_MS = 1500;

export type ScanEnd =
  | { readonly state: 'done'; readonly reached: ResumePoint }
  | { readonly state: 'stopped'; readonly reason?: string | undefined }
  /** The window's memory is full. `resume` goes on with the next hit. */
  | { readonly state: 'gated'; readonly usedKB: number; readonly resume: () => void };

export interface ScanHost {
  readonly koviReader: {
    readonly on: KoviReader['on'];
    readonly bigfile: Pick<KoviReader['bigfile'], 'scanAll' | 'scanAllCancel'>;
  };
  readonly memory: Pick<Memory, 'excess'>;
  /** The text that shows; null without one. */
  path(): string | null;
  rowsName(): RowsName | undefined;
  /** What the field says now: hits for another query are no longer wanted. */
  queryId(): string;
  /** How many hits are held, those of the first page among them. */
  held(): number;
  add(hits: readonly SearchHit[]): void;
  started(): void;
  /** After every batch. */
  progressed(scanned: number, total: number): void;
  repaint(): void;
  ended(end: ScanEnd): void;
  /** Calls back later; returns what calls it off. */
  after(ms: number, act: () => void): () => void;
}

export interface FullScan {
  start(query: QuerySpec, from: ResumePoint): void;
  /** Ends the scan without a word: `ended` is not called. */
  stop(): void;
}

interface Run extends MemoryWatch {
  readonly jobId: string;
  readonly path: string;
  readonly query: QuerySpec;
  /** Hits that were held when it began. */
  readonly baseCount: number;
  /** Set when the memory has ended it. */
  usedKB: number | null;
  /** Set once the reply is there. */
  outcome: { readonly expected: number; readonly end: ScanEnd } | null;
  waiting: () => void;
}

export function createFullScan(host: ScanHost): FullScan {
  const { koviReader, memory } = host;
  const { bigfile } = koviReader;
  let fullScan: Run | null = null;
  let runs = 0;
  let repainting: (() => void) | null = null;

  const cancel = ({ jobId }: Run) => void bigfile.scanAllCancel(jobId).catch(mayFail);

  function forget(): void {
    fullScan?.waiting();
    fullScan = null;
    repainting?.();
    repainting = null;
  }

  function end(how: ScanEnd): void {
    forget();
    host.ended(how);
  }

  function repaintSoon(): void {
    repainting ??= host.after(REPAINT_MS, () => {
      repainting = null;
      host.repaint();
    });
  }

  function finish(run: Run, { matched = 0, nextByte = 0, nextLine = 0, aborted, error }: ScanSummary): void {
    // A run that the memory has ended is aborted too: this comes first.
    const isGated = run.usedKB !== null && !error;
    if (!isGated && (error || aborted)) {
      end({ state: 'stopped', reason: error ?? undefined });
      return;
    }
    run.outcome = {
      expected: run.baseCount + matched,
      end: isGated
        ? { state: 'gated', usedKB: run.usedKB!, resume: () => start(run.query, { nextByte, nextLine }) }
        : { state: 'done', reached: { nextByte, nextLine } },
    };
    if (!endWhenComplete(run.outcome)) {
      run.waiting = host.after(LATE_BATCHES_MS, () => {
        const { end: planned } = run.outcome!;
        end(planned.state === 'gated' ? planned : { state: 'stopped' });
      });
    }
  }

  function endWhenComplete({ expected, end: planned }: NonNullable<Run['outcome']>): boolean {
    if (host.held() < expected) return false;
    end(planned);
    return true;
  }

  async function guardMemory(run: Run): Promise<void> {
    const usedKB = await memory.excess(run);
    if (usedKB === null || run !== fullScan || run.outcome) return;
    run.usedKB = usedKB;
    cancel(run);
  }

  koviReader.on('bigfile:scan-all-progress', (batch: OfScan & HitBatch) => {
    const run = fullScan;
    if (batch.jobId !== run?.jobId || batch.path !== host.path() || queryIdOf(run.query) !== host.queryId())
      return;
    host.add(batch.hits);
    if (run.outcome && endWhenComplete(run.outcome)) return;
    host.progressed(batch.scanned, batch.totalBytes);
    if (run.outcome) return;
    repaintSoon();
    void guardMemory(run);
  });

  function start(query: QuerySpec, { nextByte: fromByte, nextLine: fromLine }: ResumePoint): void {
    const path = host.path();
    if (path === null) return;
    const run: Run = {
      jobId: `scan-${++runs}-${Date.now()}`,
      path,
      query,
      baseCount: host.held(),
      lastMemCheck: 0,
      usedKB: null,
      outcome: null,
      waiting() {},
    };
    forget();
    fullScan = run;
    host.started();
    bigfile.scanAll(path, query, { jobId: run.jobId, fromByte, fromLine }, host.rowsName()).then(
      (summary) => {
        if (run === fullScan) finish(run, summary);
      },
      (error) => {
        if (run !== fullScan) return;
        console.error(`[search] 续扫失败：${messageOf(error)}`);
        end({ state: 'stopped' });
      },
    );
  }

  return {
    start,
    stop() {
      if (fullScan) cancel(fullScan);
      forget();
    },
  };
}
