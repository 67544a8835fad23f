/**
 * Works on the slices of passes in worker threads, several at once. A thread that hangs in a person's expression is
 * ended, and so is one that still does when nobody wants its result any more; no other pass notices.
 */

import { availableParallelism } from 'node:os';
import type { FileSource } from '../reads.ts';
import { WorkerThread } from '../worker-thread.ts';
import { ScanAborted, type ScanJob, type ScanRunner } from './pass.ts';
import type { SliceReply, SliceRequest, WorkerStart } from './protocol.ts';
import { HEARTBEAT_LENGTH } from './slices.ts';
import type { FoundBy, Slice, SliceResult, Task, TaskKind } from './tasks.ts';

export interface ThreadOptions {
  /** The built worker, `dist/scan.worker.js`. */
  readonly script: string | URL;
  /** How many threads work at once; by default one core is left to the rest of the application. */
  readonly threads?: number;
  /** How long one line may keep an expression busy. */
  readonly stallMs?: number;
}

export interface ScanThreads extends ScanRunner {
  /** Ends all threads. Slices under way fail. */
  close(): Promise<void>;
}

class RunawayExpressionError extends Error {
  constructor() {
    super('这个正则表达式运算量过大，请改写后再试');
  }
}

const MAX_THREADS = 8;
const LARGEST_SLICE = 16 * 1024 * 1024;
const STALL_MS = 10_000;
/** Every so many characters of a line add `STALL_MS` once more: a long line may hold millions of matches. */
const LENGTH_PER_STALL = 20_000_000;
/** Long enough for any sound expression on a line of usual length. */
const UNWANTED_STALL_MS = 200;
const WATCH_MS = 100;

interface Job {
  readonly task: Task<TaskKind>;
  readonly unwanted: () => boolean;
}

interface Request {
  readonly job: Job;
  readonly source: FileSource;
  readonly slice: Slice;
  resolve(result: SliceResult<unknown> | null): void;
  reject(error: Error): void;
}

interface Thread {
  readonly worker: WorkerThread<SliceRequest, SliceReply>;
  readonly beat: Int32Array;
  request: Request | null;
  /** The job whose task the worker has prepared. */
  job: Job | null;
  lastBeat: number;
  lastBeatAt: number;
}

export function startScanThreads({
  script,
  threads: most = Math.min(MAX_THREADS, Math.max(1, availableParallelism() - 1)),
  stallMs = STALL_MS,
}: ThreadOptions): ScanThreads {
  const threads = new Set<Thread>();
  const queue: Request[] = [];
  let watch: NodeJS.Timeout | undefined;

  const runningOf = (job: Job) => [...threads].filter((thread) => thread.request?.job === job).length;

  /** The next slice of the pass that has the fewest under way, so that no pass waits for another to end. */
  const takeNext = (): Request | undefined => {
    let best = 0;
    for (let i = 1; i < queue.length; i++) {
      if (runningOf(queue[i]!.job) < runningOf(queue[best]!.job)) best = i;
    }
    return queue.splice(best, 1)[0];
  };

  const startThread = (): Thread => {
    const beat = new SharedArrayBuffer(HEARTBEAT_LENGTH * Int32Array.BYTES_PER_ELEMENT);
    const workerData: WorkerStart = { beat };
    const thread: Thread = {
      worker: new WorkerThread(script, { workerData, onGone: () => forget(thread) }),
      beat: new Int32Array(beat),
      request: null,
      job: null,
      lastBeat: 0,
      lastBeatAt: 0,
    };
    threads.add(thread);
    return thread;
  };

  const forget = (thread: Thread) => {
    threads.delete(thread);
    dispatch();
  };

  const assign = (thread: Thread, request: Request) => {
    const { job, source, slice } = request;
    const message: SliceRequest = { task: thread.job === job ? null : job.task, source, slice };
    thread.request = request;
    thread.job = job;
    thread.lastBeatAt = performance.now();
    thread.worker.start(message, {
      onReply: (reply) => finish(thread, reply),
      onFailure(error) {
        thread.request = null;
        thread.job = null;
        request.reject(error);
      },
    });
    watch ??= setInterval(endStalled, WATCH_MS).unref();
  };

  const dispatch = () => {
    while (queue.length > 0) {
      const idle = [...threads].find(({ worker }) => worker.isFree);
      // A pass without any thread gets one beyond the limit: those at work may hang.
      const needed = threads.size < most || queue.some(({ job }) => runningOf(job) === 0);
      if (!idle && !needed) return;
      assign(idle ?? startThread(), takeNext()!);
    }
  };

  const finish = (thread: Thread, { result, error }: SliceReply) => {
    const request = thread.request!;
    thread.request = null;
    thread.worker.rest(threads.size > most ? 0 : undefined);
    if (error === undefined) request.resolve(result);
    else request.reject(new Error(error));
    dispatch();
  };

  /** The request fails only when the thread has surely stopped reading its file. */
  const endThread = async (thread: Thread, reason: Error) => {
    threads.delete(thread);
    await thread.worker.end();
    thread.request?.reject(reason);
  };

  /** How long the thread's line may take. Without an expression every line comes to an end. */
  const patienceWith = ({ beat, job }: Thread): number => {
    const { task } = job!;
    const mayRunAway = 'query' in task && task.query.mode === 'regex';
    return mayRunAway ? stallMs * (1 + Atomics.load(beat, 1) / LENGTH_PER_STALL) : Number.POSITIVE_INFINITY;
  };

  const endStalled = () => {
    const now = performance.now();
    for (const thread of threads) {
      if (!thread.request) continue;
      const beat = Atomics.load(thread.beat, 0);
      const insideExpression = beat % 2 !== 0;
      if (beat !== thread.lastBeat || !insideExpression) {
        thread.lastBeat = beat;
        thread.lastBeatAt = now;
      }
      const stalled = now - thread.lastBeatAt;
      if (stalled >= patienceWith(thread)) void endThread(thread, new RunawayExpressionError());
      else if (stalled >= UNWANTED_STALL_MS && thread.request.job.unwanted())
        void endThread(thread, new ScanAborted());
    }
    if ([...threads].every((thread) => !thread.request)) {
      clearInterval(watch);
      watch = undefined;
    }
  };

  return {
    // A thread that has finished a slice mostly finds the next one waiting.
    ahead: most + 2,
    largestSlice: LARGEST_SLICE,
    begin<Kind extends TaskKind>(task: Task<Kind>, shouldAbort: () => boolean): ScanJob<Kind> {
      let ended = false;
      const job: Job = { task, unwanted: () => ended || shouldAbort() };
      return {
        run: (source, slice) =>
          new Promise<SliceResult<FoundBy<Kind>> | null>((resolve, reject) => {
            queue.push({ job, source, slice, resolve: resolve as Request['resolve'], reject });
            dispatch();
          }),
        end() {
          ended = true;
          const unwanted = queue.filter((request) => request.job === job);
          queue.splice(0, queue.length, ...queue.filter((request) => request.job !== job));
          for (const request of unwanted) request.reject(new ScanAborted());
        },
      };
    },
    async close() {
      for (const request of queue.splice(0)) request.reject(new ScanAborted());
      await Promise.all([...threads].map((thread) => endThread(thread, new ScanAborted())));
    },
  };
}
