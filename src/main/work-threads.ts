/**
 * Threads for pieces of work that have a name: a folder of tables, a book's archive. What the input can make long is done
 * there, and no window waits for it. The threads come with the work, at most a few, and go when there is none.
 */

import { parentPort } from 'node:worker_threads';
import { ownBuffers } from '../bigfile/scan/tasks.ts';
import { WorkerThread } from '../bigfile/worker-thread.ts';
import { sentenceOf } from '../core/app/system-errors.ts';

// biome-ignore lint/suspicious/noExplicitAny: each piece of work has arguments of its own
type Works = Readonly<Record<string, (...args: any[]) => unknown>>;

/** Has a piece of work done. Arguments and answers travel between threads as copies, large buffers change hands. */
export type RunWork<Work extends Works> = <Name extends keyof Work>(
  name: Name,
  ...args: Parameters<Work[Name]>
) => Promise<Awaited<ReturnType<Work[Name]>>>;

interface WorkRequest {
  readonly name: PropertyKey;
  readonly args: readonly unknown[];
}

type WorkReply = { readonly result: unknown } | { readonly error: string };

interface Job {
  readonly request: WorkRequest;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

const MOST_THREADS = 3;

/** `script`: the built worker, which calls `serveWork`. */
export function startWorkThreads<Work extends Works>(script: string): RunWork<Work> {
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

/** The worker's side: one piece of work at a time. */
export function serveWork(works: Works): void {
  const port = parentPort!;
  port.on('message', async ({ name, args }: WorkRequest) => {
    let reply: WorkReply;
    try {
      reply = { result: await works[name as string]!(...args) };
    } catch (error) {
      reply = { error: sentenceOf(error) };
    }
    const buffers = 'result' in reply ? ownBuffers(reply.result) : [];
    port.postMessage(
      reply,
      // What threads share stays with them all.
      buffers.filter((buffer) => buffer instanceof ArrayBuffer),
    );
  });
}
