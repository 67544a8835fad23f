/** Does the work of one comparison, from the files to its result. It runs in a thread that may be ended at any moment. */

import { compareCharacters } from '../../../core/diff/characters.ts';
import { type DiffJob, type DiffResult, resultOf } from './job.ts';
import { compareLineFiles } from './lines.ts';
import type { Report } from './report.ts';
import { compareTableFiles } from './tables.ts';
import { compareBooks, compareJson } from './texts.ts';

export async function compare(job: DiffJob, report: Report): Promise<DiffResult> {
  switch (job.mode) {
    case 'text':
      return compareLineFiles(job.files, job.ignore, report);
    case 'json':
      return compareJson(job.files, job.ignore, report);
    case 'doc':
      return compareBooks(job.paths, job.ignore, report);
    case 'line':
      return resultOf('text', compareCharacters(...job.lines));
    case 'table':
      return compareTableFiles(job, report);
  }
}
