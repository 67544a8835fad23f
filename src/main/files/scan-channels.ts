/**
 * Scans of a whole open file for the window that asks. What they find is pushed to it in file order while they run, all
 * of it before the reply; a cancel that follows at once finds its scan.
 */

import type { Asked } from '../../bridge/families/in-force.ts';
import type { OfScan, ResumePoint, ScanOptions } from '../../bridge/families/lines.ts';
import type { Handlers, Pusher } from '../../bridge/handlers.ts';
import type { PageId } from '../../bridge/transport.ts';
import type { FileService } from './service.ts';
import type { BigFileSession } from './session.ts';

export interface ScanContext {
  readonly handlers: Pick<Handlers, 'handle'> & Pusher;
  isPageAlive(page: PageId): boolean;
}

/** What a page asks for, and what of it the scan needs to begin and to end. */
interface ScanRequest extends ScanOptions, Asked {}

interface ScanRun {
  readonly fromByte: number;
  readonly fromLine: number;
  readonly shouldAbort: () => boolean;
}

export function registerScanChannels(ctx: ScanContext, { asked, scanJobs }: FileService): void {
  const { handle, push } = ctx.handlers;

  async function scan<Summary extends object>(
    page: PageId,
    { path, shown, jobId, fromByte = 0, fromLine = 0 }: ScanRequest,
    work: (session: BigFileSession, run: ScanRun, about: OfScan) => Promise<Summary>,
  ) {
    const nowhere: ScanEnd = { nextByte: fromByte, nextLine: fromLine, ...NOTHING_SCANNED };
    return asked.ofLines(page, { path, shown }, nowhere, async (session) => {
      const job = scanJobs.beginScanJob(jobId, page, path);
      const shouldAbort = () => job?.canceled === true || !ctx.isPageAlive(page);
      try {
        return await work(session, { fromByte, fromLine, shouldAbort }, { jobId: jobId ?? '', path });
      } finally {
        scanJobs.endScanJob(jobId, job);
      }
    });
  }

  handle('bigfile:scan-all', async (page, { query, ...request }) => ({
    matched: 0,
    ...(await scan(page, request, (session, run, about) =>
      session.scanAll(query, {
        ...run,
        onBatch: (batch) => push(page, 'bigfile:scan-all-progress', { ...about, ...batch }),
      }),
    )),
  }));

  handle('bigfile:replace-scan-all', async (page, { query, replacement, ...request }) => ({
    lines: 0,
    occurrences: 0,
    sampled: 0,
    ...(await scan(page, request, (session, run, about) =>
      session.scanAllReplace(query, replacement, {
        ...run,
        onBatch: (batch) => push(page, 'bigfile:replace-scan-all-progress', { ...about, ...batch }),
      }),
    )),
  }));

  for (const channel of ['bigfile:scan-all-cancel', 'bigfile:replace-scan-all-cancel'] as const) {
    handle(channel, (_page, { jobId }) => {
      scanJobs.cancelScanJob(jobId);
      return { ok: true };
    });
  }
}

const NOTHING_SCANNED = { scanned: 0, done: false, aborted: false, ms: 0 } as const;

type ScanEnd = ResumePoint & typeof NOTHING_SCANNED;
