/**
 * A worker thread as pools of them use it: one job at a time, a rest between them, and an end after some time without any.
 * Whatever becomes of a job, a request that can't be sent included, only the job hears of it. What comes next, and how
 * many threads there are, is for each pool to say.
 */

import { Worker } from 'node:worker_threads';

export interface ThreadJob<Reply> {
  /** Called for each message until the pool lets the thread rest. */
  onReply(reply: Reply): void;
  /** The request couldn't be sent, and the thread is free for another; or the thread has ended in the midst of the job. */
  onFailure(error: Error): void;
}

export interface ThreadOptions {
  /** Handed to the worker as it starts. */
  readonly workerData?: unknown;
  /** The thread is gone, after its job has heard of it. */
  readonly onGone: () => void;
}

/** A thread keeps some 20 MB. */
const IDLE_MS = 30_000;

export class WorkerThread<Request, Reply> {
  readonly #worker: Worker;
  #job: ThreadJob<Reply> | null = null;
  #idleTimer: NodeJS.Timeout | undefined;
  #failure: Error | null = null;
  #isEnding = false;

  /** `script`: a built worker. */
  constructor(script: string | URL, { workerData, onGone }: ThreadOptions) {
    this.#worker = new Worker(script, { workerData });
    this.#worker.on('message', (reply: Reply) => this.#job?.onReply(reply));
    this.#worker.on('messageerror', (error: Error) => {
      this.#failure = error;
      void this.#worker.terminate();
    });
    // The memory of a thread that has filled its own is given back, and nothing else ends.
    this.#worker.on('error', (error: Error) => {
      this.#failure = error;
    });
    this.#worker.on('exit', () => {
      this.#isEnding = true;
      clearTimeout(this.#idleTimer);
      const job = this.#job;
      this.#job = null;
      job?.onFailure(this.#failure ?? new TypeError('The thread has ended in the midst of its job'));
      onGone();
    });
    this.rest();
  }

  get isFree(): boolean {
    return this.#job === null && !this.#isEnding;
  }

  start(request: Request, job: ThreadJob<Reply>): void {
    try {
      this.#worker.postMessage(request);
    } catch (error) {
      job.onFailure(error as Error);
      return;
    }
    clearTimeout(this.#idleTimer);
    this.#job = job;
    this.#worker.ref();
  }

  /** The job is done. Only a thread at work keeps the process alive. */
  rest(idleMs = IDLE_MS): void {
    this.#job = null;
    this.#worker.unref();
    clearTimeout(this.#idleTimer);
    this.#idleTimer = setTimeout(() => void this.end(), idleMs).unref();
  }

  /** Ends whatever the thread is doing; its job hears nothing any more. Resolves when it has surely stopped. */
  async end(): Promise<void> {
    this.#isEnding = true;
    this.#job = null;
    await this.#worker.terminate();
  }
}
