/**
 * The whole-file scans under way and who asked for them. Cancelling sets a flag that the scan looks at before each
 * slice; taking a job off the table never stops it.
 */

import type { PageId } from '../../bridge/transport.ts';
import { isSameFilePath } from '../../core/project/identity.ts';

export interface ScanJob {
  /** Once true it stays so. */
  canceled: boolean;
  readonly page: PageId;
  readonly path: string;
}

export interface ScanJobs {
  /** A job of the same id is cancelled and replaced. Without an id there is nothing to cancel by: no job. */
  beginScanJob(jobId: string | undefined, page: PageId, path: string): ScanJob | undefined;
  /** Leaves a newer job of the same id alone. */
  endScanJob(jobId: string | undefined, job: ScanJob | undefined): void;
  cancelScanJob(jobId: string): void;
  /** Ends the scans of a window, and only those of one path when it is given. */
  cancelScanJobs(page: PageId, path?: string): void;
}

export function createScanJobs(): ScanJobs {
  const scanJobs = new Map<string, ScanJob>();

  function cancelScanJob(jobId: string): void {
    const job = scanJobs.get(jobId);
    if (job) job.canceled = true;
  }

  return {
    cancelScanJob,
    beginScanJob(jobId, page, path) {
      if (!jobId) return undefined;
      cancelScanJob(jobId);
      const job: ScanJob = { canceled: false, page, path };
      scanJobs.set(jobId, job);
      return job;
    },
    endScanJob(jobId, job) {
      if (jobId && job && scanJobs.get(jobId) === job) scanJobs.delete(jobId);
    },
    cancelScanJobs(page, path) {
      for (const [jobId, job] of scanJobs) {
        if (job.page !== page || (path !== undefined && !isSameFilePath(job.path, path))) continue;
        job.canceled = true;
        scanJobs.delete(jobId);
      }
    },
  };
}
