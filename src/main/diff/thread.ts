/**
 * Comparisons in threads, one each. Ending its thread is how a comparison is cancelled, whatever it is doing. One that has
 * done its work waits some time for the next: a person who changes a setting gets the new result at once.
 */

import { WorkerThread } from '../../bigfile/worker-thread.ts';
import type { DiffProgress } from '../../bridge/families/diff.ts';
import { isFault } from '../../core/app/faults.ts';
import type { DiffJob, DiffMessage, DiffResult } from './work/job.ts';

export interface DiffThread {
  /** Never settles once the thread was ended. */
  readonly result: Promise<DiffResult>;
  end(): void;
}

export type StartDiff = (job: DiffJob, onProgress: (progress: DiffProgress) => void) => DiffThread;

/** `script`: the built worker, `dist/diff.worker.js`. */
export function diffThreads(script: string): StartDiff {
  const threads = new Set<WorkerThread<DiffJob, DiffMessage>>();

  function startThread(): WorkerThread<DiffJob, DiffMessage> {
    const thread: WorkerThread<DiffJob, DiffMessage> = new WorkerThread(script, {
      onGone: () => void threads.delete(thread),
    });
    threads.add(thread);
    return thread;
  }

  const restingThread = () => [...threads].find(({ isFree }) => isFree);

  return (job, onProgress) => {
    const thread = restingThread() ?? startThread();
    let isDone = false;
    const result = new Promise<DiffResult>((resolve, reject) => {
      thread.start(job, {
        onReply(message) {
          if ('progress' in message) return onProgress(message.progress);
          isDone = true;
          if (restingThread()) void thread.end();
          else thread.rest();
          if ('result' in message) resolve(message.result);
          else reject(new Error(message.error));
        },
        // What the work itself meets comes as a message.
        onFailure(error) {
          isDone = true;
          reject(isFault(error) ? error : new Error(OUT_OF_MEMORY));
        },
      });
    });
    return {
      result,
      end() {
        if (!isDone) void thread.end();
      },
    };
  };
}

const OUT_OF_MEMORY = '内存不足，无法对比这两个文件；请关闭一些窗口后再试';
