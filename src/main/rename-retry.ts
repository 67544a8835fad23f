/** Renames a file also where another program (a virus scanner, a backup) holds the target for a moment. */

import { setTimeout as delay } from 'node:timers/promises';

/** Milliseconds before each retry of a refused rename. */
const RENAME_RETRY_DELAYS_MS: readonly number[] = [20, 40, 80, 160];

const RETRYABLE_RENAME_CODES: ReadonlySet<string> = new Set(['EPERM', 'EACCES', 'EBUSY']);

export interface RenameRetryOptions {
  readonly delays?: readonly number[];
  /** A caller that must let no other event run between its steps passes one that doesn't wait. */
  readonly sleep?: (ms: number) => unknown;
  readonly onRetrySuccess?: (retries: number) => void;
}

function isRetryableRenameError(error: unknown): boolean {
  const code = (error as { code?: unknown } | null | undefined)?.code;
  return typeof code === 'string' && RETRYABLE_RENAME_CODES.has(code);
}

/** Answers the number of retries that were needed; throws the last error once none remain. */
export async function withRenameRetry(
  attempt: () => unknown,
  { delays = RENAME_RETRY_DELAYS_MS, sleep = delay, onRetrySuccess }: RenameRetryOptions = {},
): Promise<number> {
  for (let retries = 0; ; retries++) {
    try {
      await attempt();
      if (retries > 0) onRetrySuccess?.(retries);
      return retries;
    } catch (error) {
      const wait = delays[retries];
      if (wait === undefined || !isRetryableRenameError(error)) throw error;
      await sleep(wait);
    }
  }
}
