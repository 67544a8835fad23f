/** A run that checks for an update, writes what it found to a file, and ends: for scripts, without a window. */

import { writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { messageOf } from '../../core/app/faults.ts';
import { checkForUpdate } from './check.ts';
import type { UpdateSource } from './source.ts';

const REPORT_SWITCH = '--update-report';

/** The file to write to, or null when no report is asked for. */
export function reportFileFromArgv(argv: readonly string[]): string | null {
  const word = argv.find(
    (argument) => argument === REPORT_SWITCH || argument.startsWith(`${REPORT_SWITCH}=`),
  );
  if (word === undefined) return null;
  return word === REPORT_SWITCH
    ? path.join(tmpdir(), 'kovi-update-report.json')
    : word.slice(REPORT_SWITCH.length + 1);
}

/** Answers the exit code: 2 when the check failed, also when the report could be written. */
export async function writeUpdateReport(
  file: string,
  currentVersion: string,
  source: UpdateSource,
): Promise<number> {
  const result = await checkForUpdate(currentVersion, source);
  const report = { checkedAt: new Date().toISOString(), currentVersion, baseUrl: source.base, ...result };
  try {
    writeFileSync(file, `${JSON.stringify(report, null, 2)}\n`);
    console.log(JSON.stringify(report));
  } catch (error) {
    console.error(`[update] 写报告失败：${messageOf(error)}`);
  }
  return result.status === 'error' ? 2 : 0;
}
