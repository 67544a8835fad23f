/**
 * Node.js waits at its end for every thread that asks a disk, and hears no signal any more. While a share hangs, a terminal from which the
 * application was started would stay taken, and a log-out would wait.
 */

import { setTimeout as sleep } from 'node:timers/promises';

/** What a disk hasn't answered by then is not waited for. */
const LONGEST_ANSWER_MS = 1000;

const isDiskAsked = () => process.getActiveResourcesInfo().some((name) => name.startsWith('FSReq'));

/** Ends the process also while a disk hangs. Then it has no exit code, but the signal that ended it. */
export async function endProcess(code: number): Promise<never> {
  for (const deadline = Date.now() + LONGEST_ANSWER_MS; isDiskAsked() && Date.now() < deadline; ) {
    await sleep(10);
  }
  if (isDiskAsked()) process.once('exit', () => process.kill(process.pid, 'SIGKILL'));
  process.exit(code);
}
