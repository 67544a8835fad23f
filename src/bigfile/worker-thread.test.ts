/*
 * Runs real worker threads from a script written to a temporary folder and watches what a job and
 * the pool's `onGone` hear. The first thread survives two requests that can't be sent, then dies
 * of an error; the second is ended while it hangs.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { temporaryFolder } from './test-support.ts';
import { WorkerThread } from './worker-thread.ts';

/** Answers what it is sent, fails for "fail", and hangs for "hang". */
const WORKER = `
  import { parentPort } from 'node:worker_threads';
  parentPort.on('message', (request) => {
    if (request === 'fail') throw new Error('failed');
    while (request === 'hang');
    parentPort.postMessage(request);
  });
`;

it('tells a job alone what becomes of it', async () => {
  const script = join(temporaryFolder(), 'echo.mjs');
  writeFileSync(script, WORKER);
  const startThread = () => {
    let end = () => {};
    const gone = new Promise<void>((resolve) => {
      end = resolve;
    });
    const thread = new WorkerThread<unknown, unknown>(script, { onGone: end });
    const ask = (request: unknown) =>
      new Promise((resolve, reject) => {
        thread.start(request, {
          onReply(reply) {
            // Resting comes before resolving, so the thread is already free when the awaiting test
            // goes on.
            thread.rest();
            resolve(reply);
          },
          onFailure: reject,
        });
      });
    return { thread, ask, gone };
  };

  const { thread, ask, gone } = startThread();
  let deep: unknown = 1;
  for (let depth = 0; depth < 100_000; depth++) deep = [deep];
  // A function can't be cloned, and the nesting is too deep to be; both fail in `postMessage`,
  // before the job is taken on.
  for (const request of [() => 1, deep]) {
    await expect(ask(request)).rejects.toThrow();
    expect(thread.isFree).toBe(true);
    expect(await ask('next')).toBe('next');
  }
  await expect(ask('fail')).rejects.toThrow('failed');
  await gone;
  expect(thread.isFree).toBe(false);

  const other = startThread();
  let heard = false;
  void other.ask('hang').finally(() => {
    heard = true;
  });
  // `end` drops the job before it terminates the worker, so `ask` stays unsettled while `gone`
  // still resolves.
  await other.thread.end();
  await other.gone;
  expect(heard).toBe(false);
});
