/**
 * Threads for pieces of work that have a name: a folder of tables, a book's archive. What the input can make long is done
 * there, and no window waits for it. The threads come with the work, at most a few, and go when there is none. Work that
 * takes long leaves its place to what waits, and every piece has an end: one that hangs is given up with its thread.
 */

import { parentPort } from 'node:worker_threads';
import { ownBuffers } from '../bigfile/scan/tasks.ts';
import { WorkerThread } from '../bigfile/worker-thread.ts';
import { isFault } from '../core/app/faults.ts';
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

/** Threads at work, without those that have been at one piece for long, and with them. */
const MOST_THREADS = 3;
const MOST_WITH_SLOW = 8;

export interface WorkLimits {
  /** After this time a piece of work keeps no other waiting. */
  readonly slowMs: number;
  /** The largest folder of tables takes a tenth of it. */
  readonly longestMs: number;
}

const LIMITS: WorkLimits = { slowMs: 2000, longestMs: 60_000 };

const TOOK_TOO_LONG = '这一步用时过长，已经停止，请稍后再试';
const OUT_OF_MEMORY = '内存不足，这一步没有完成；请关闭一些窗口后再试';

/** `script`: the built worker, which calls `serveWork`. */
export function startWorkThreads<Work extends Works>(script: string, limits = LIMITS): RunWork<Work> {
  const queue: Job[] = [];
  const threads = new Set<WorkerThread<WorkRequest, WorkReply>>();
  const slow = new Set<WorkerThread<WorkRequest, WorkReply>>();

  function startThread(): WorkerThread<WorkRequest, WorkReply> {
    const thread: WorkerThread<WorkRequest, WorkReply> = new WorkerThread(script, {
      onGone: () => forget(thread),
    });
    threads.add(thread);
    return thread;
  }

  function forget(thread: WorkerThread<WorkRequest, WorkReply>): void {
    threads.delete(thread);
    slow.delete(thread);
    dispatch();
  }

  function dispatch(): void {
    while (queue.length > 0) {
      const free = [...threads].find(({ isFree }) => isFree);
      const isFull = threads.size - slow.size >= MOST_THREADS || threads.size >= MOST_WITH_SLOW;
      if (!free && isFull) return;
      assign(free ?? startThread(), queue.shift()!);
    }
  }

  function assign(thread: WorkerThread<WorkRequest, WorkReply>, { request, resolve, reject }: Job): void {
    const slowTimer = setTimeout(() => {
      slow.add(thread);
      dispatch();
    }, limits.slowMs);
    const lastTimer = setTimeout(() => {
      void thread.end();
      reject(new Error(TOOK_TOO_LONG));
      // What the system holds up, such as a disk that is gone, may outlive the thread's end.
      forget(thread);
    }, limits.longestMs);
    const stopTimers = () => {
      clearTimeout(slowTimer);
      clearTimeout(lastTimer);
    };
    thread.start(request, {
      onReply(reply) {
        stopTimers();
        slow.delete(thread);
        thread.rest(threads.size > MOST_THREADS ? 0 : undefined);
        if ('error' in reply) reject(new Error(reply.error));
        else resolve(reply.result);
        dispatch();
      },
      onFailure(error) {
        stopTimers();
        reject(isFault(error) ? error : new Error(OUT_OF_MEMORY));
      },
    });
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
