/**
 * The threads in which tables are read: a folder may take seconds, and no window waits for it. They come with the work, at
 * most a few, and go when there is none.
 */

import { WorkerThread } from '../../bigfile/worker-thread.ts';
import type { RunTableWork, WorkReply, WorkRequest } from './work.ts';

const MOST_THREADS = 3;

interface Job {
  readonly request: WorkRequest;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** `script`: the built worker, `dist/table.worker.js`. */
export function startTableThreads(script: string): RunTableWork {
  const queue: Job[] = [];
  const threads = new Set<WorkerThread<WorkRequest, WorkReply>>();

  function startThread(): WorkerThread<WorkRequest, WorkReply> {
    const thread: WorkerThread<WorkRequest, WorkReply> = new WorkerThread(script, {
      onGone() {
        threads.delete(thread);
        dispatch();
      },
    });
    threads.add(thread);
    return thread;
  }

  function dispatch(): void {
    while (queue.length > 0) {
      const free = [...threads].find(({ isFree }) => isFree);
      if (!free && threads.size >= MOST_THREADS) return;
      const thread = free ?? startThread();
      const { request, resolve, reject } = queue.shift()!;
      thread.start(request, {
        onReply(reply) {
          thread.rest();
          if ('error' in reply) reject(new Error(reply.error));
          else resolve(reply.result);
          dispatch();
        },
        onFailure: reject,
      });
    }
  }

  return (name, ...args) =>
    new Promise((resolve, reject) => {
      queue.push({ request: { name, args }, resolve: resolve as Job['resolve'], reject });
      dispatch();
    });
}
