/**
 * The threads in which tables are read: a folder may take seconds, and no window waits for it. They come with the work, at
 * most a few, and go when there is none.
 */

import { Worker } from 'node:worker_threads';
import type { RunTableWork, WorkReply, WorkRequest } from './work.ts';

const MOST_THREADS = 3;
const IDLE_MS = 30_000;

interface Job {
  readonly request: WorkRequest;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** `script`: the built worker, `dist/table.worker.js`. */
export function startTableThreads(script: string): RunTableWork {
  const queue: Job[] = [];
  const idle: { readonly take: (job: Job) => void }[] = [];
  let threads = 0;

  function startThread(): void {
    const worker = new Worker(script);
    let job: Job | undefined;
    let idleTimer: NodeJS.Timeout | undefined;
    const thread = {
      take(next: Job) {
        clearTimeout(idleTimer);
        job = next;
        worker.ref();
        worker.postMessage(next.request);
      },
    };
    const rest = () => {
      job = undefined;
      worker.unref();
      const next = queue.shift();
      if (next) return thread.take(next);
      idle.push(thread);
      idleTimer = setTimeout(() => {
        idle.splice(idle.indexOf(thread), 1);
        void worker.terminate();
      }, IDLE_MS).unref();
    };
    worker.on('message', (reply: WorkReply) => {
      const done = job!;
      rest();
      if ('error' in reply) done.reject(new Error(reply.error));
      else done.resolve(reply.result);
    });
    // A folder that fills its memory ends the thread, and nothing else.
    worker.on('error', (error) => job?.reject(error));
    worker.on('exit', () => {
      threads--;
      if (queue.length > 0) startThread();
    });
    threads++;
    rest();
  }

  return (name, ...args) =>
    new Promise((resolve, reject) => {
      queue.push({ request: { name, args }, resolve: resolve as Job['resolve'], reject });
      const thread = idle.pop();
      if (thread) thread.take(queue.shift()!);
      else if (threads < MOST_THREADS) startThread();
    });
}
