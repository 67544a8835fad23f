/**
 * A job for a worker of its own, which ends with it: a hostile file could keep the page busy for ever, and a worker can be
 * given up.
 */

import { isFault, messageOf } from '../core/app/faults.ts';

type WorkerAnswer<Result> = 'ready' | { readonly result: Result } | { readonly error: string | Error };

export interface JobLimits {
  readonly longestMs: number;
  /** Told when the job takes longer, or more memory than there is. */
  readonly gaveUp: string;
  /** Ends the job; the promise is then rejected with the signal's reason. */
  readonly signal?: AbortSignal;
}

/** `script`: the built worker. Fails with a sentence to show. */
export function runInWorker<Result>(
  script: `${string}.worker.js`,
  request: unknown,
  { longestMs, gaveUp, signal }: JobLimits,
): Promise<Result> {
  const worker = new Worker(new URL(script, import.meta.url), { type: 'module' });
  let limit: ReturnType<typeof setTimeout> | undefined;
  return new Promise<Result>((resolve, reject) => {
    signal?.throwIfAborted();
    signal?.addEventListener('abort', () => reject(signal.reason));
    const giveUp = () => reject(new Error(gaveUp));
    worker.addEventListener('error', giveUp);
    worker.addEventListener('messageerror', giveUp);
    worker.addEventListener('message', ({ data }: MessageEvent<WorkerAnswer<Result>>) => {
      if (data === 'ready') {
        // From now on: that a busy machine starts it slowly is no fault of the file.
        limit = setTimeout(giveUp, longestMs);
        worker.postMessage(request);
      } else if ('error' in data) reject(data.error instanceof Error ? data.error : new Error(data.error));
      else resolve(data.result);
    });
  }).finally(() => {
    clearTimeout(limit);
    worker.terminate();
  });
}

/** The worker's side. What `work` throws is the sentence that the page shows; a fault goes there whole, for the page to tell it. */
export function serveJob<Request, Result>(work: (request: Request) => Result): void {
  const answer = (data: WorkerAnswer<Awaited<Result>>) => postMessage(data);
  addEventListener('message', async ({ data }: MessageEvent<Request>) => {
    try {
      answer({ result: await work(data) });
    } catch (error) {
      answer({ error: isFault(error) ? error : messageOf(error) });
    }
  });
  answer('ready');
}
