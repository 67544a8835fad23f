/**
 * Comparisons in threads, one each. Ending its thread is how a comparison is cancelled, whatever it is doing. One that has
 * done its work waits some time for the next: a person who changes a setting gets the new result at once.
 */

import { Worker } from 'node:worker_threads';
import type { DiffProgress } from '../../bridge/families/diff.ts';
import type { DiffJob, DiffMessage, DiffResult } from './work/job.ts';

export interface DiffThread {
  /** Never settles once the thread was ended. */
  readonly result: Promise<DiffResult>;
  end(): void;
}

export type StartDiff = (job: DiffJob, onProgress: (progress: DiffProgress) => void) => DiffThread;

const IDLE_MS = 30_000;

interface Task {
  onProgress(progress: DiffProgress): void;
  resolve(result: DiffResult): void;
  reject(error: Error): void;
}

interface Thread {
  readonly worker: Worker;
  task: Task | null;
}

/** `script`: the built worker, `dist/diff.worker.js`. */
export function diffThreads(script: string): StartDiff {
  let idle: Thread | null = null;

  function startThread(): Thread {
    const worker = new Worker(script);
    const thread: Thread = { worker, task: null };
    worker.on('message', (message: DiffMessage) => {
      const { task } = thread;
      if ('progress' in message) return task?.onProgress(message.progress);
      rest(thread);
      if ('result' in message) task?.resolve(message.result);
      else task?.reject(new Error(message.error));
    });
    // What the work itself meets comes as a message.
    worker.on('error', () => thread.task?.reject(new Error(OUT_OF_MEMORY)));
    // The application may end while files are compared.
    worker.unref();
    return thread;
  }

  function rest(thread: Thread): void {
    thread.task = null;
    if (idle) return void thread.worker.terminate();
    idle = thread;
    setTimeout(() => {
      if (idle !== thread) return;
      idle = null;
      void thread.worker.terminate();
    }, IDLE_MS).unref();
  }

  return (job, onProgress) => {
    const thread = idle ?? startThread();
    idle = null;
    let task: Task;
    const result = new Promise<DiffResult>((resolve, reject) => {
      task = { onProgress, resolve, reject };
    });
    thread.task = task!;
    thread.worker.postMessage(job);
    return {
      result,
      end() {
        if (thread.task !== task) return;
        thread.task = null;
        void thread.worker.terminate();
      },
    };
  };
}

const OUT_OF_MEMORY = '内存不足，无法对比这两个文件；请关闭一些窗口后再试';
