/**
 * Small JSON files that are whole at every moment: a write goes to a temporary file beside the target, reaches the
 * disk and replaces the target in one step. A target that is held for a moment (a virus scanner, a backup) is
 * tried again.
 */

import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

/** Milliseconds before each retry of a refused rename. */
export const RENAME_RETRY_DELAYS_MS: readonly number[] = [20, 40, 80, 160];

export const RETRYABLE_RENAME_CODES: ReadonlySet<string> = new Set(['EPERM', 'EACCES', 'EBUSY']);

export interface RenameRetryOptions {
  readonly delays?: readonly number[];
  /** A caller that must let no other event run between its steps passes one that doesn't wait. */
  readonly sleep?: (ms: number) => unknown;
  readonly onRetrySuccess?: (retries: number) => void;
}

export function isRetryableRenameError(error: unknown): boolean {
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

let writes = 0;

/** Replaces the target by the data's JSON text, indented by two spaces. On failure the target stays as it was. */
export async function replaceWithJSON(target: string, data: unknown, tag = 'store'): Promise<void> {
  const temporary = `${target}.${process.pid}.${++writes}.tmp`;
  await mkdir(dirname(target), { recursive: true });
  try {
    await writeFile(temporary, JSON.stringify(data, null, 2), { flush: true });
    await withRenameRetry(() => rename(temporary, target), {
      onRetrySuccess: (n) => console.warn(`[${tag}] rename 重试 ${n} 次后成功（目标曾被占用）`),
    });
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

let saveChain: Promise<unknown> = Promise.resolve();

/**
 * Queues a write behind every earlier one of the process. Settles with true once it has finished, also when it
 * failed: the failure is logged and the queue goes on.
 */
export function writeJSONAtomic(target: string, data: unknown, tag = 'store'): Promise<true> {
  const write = saveChain.then(async (): Promise<true> => {
    try {
      await replaceWithJSON(target, data, tag);
    } catch (error) {
      console.error(`[${tag}] 写入失败：${error instanceof Error ? error.message : error}`);
    }
    return true;
  });
  saveChain = write;
  return write;
}
