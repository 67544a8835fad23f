/*
 * Runs real threads on small scripts written to a temporary folder, to see that a piece of work
 * that dies or hangs is reported to its caller and does not keep the others from being done.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { startWorkThreads } from './work-threads.ts';

/** A worker that answers what it is sent, once it has come through `first`. */
function scriptOf(first: string): string {
  const folder = mkdtempSync(path.join(tmpdir(), 'kovi-threads-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const script = path.join(folder, 'work.mjs');
  writeFileSync(
    script,
    `import { parentPort } from 'node:worker_threads';
    parentPort.on('message', ({ name, args }) => {
      ${first}
      parentPort.postMessage({ result: args[0] });
    });`,
  );
  return script;
}

it('tells the one whose thread has died, and does what comes next in another', async () => {
  const run = startWorkThreads<{ die(): void; echo(text: string): string }>(
    scriptOf("if (name === 'die') process.exit(1);"),
  );
  // The three that die fill the three places, so both echoes wait in the queue until a thread is
  // gone. In a worker, process.exit ends that thread alone.
  const works = [run('die'), run('die'), run('die'), run('echo', 'a'), run('echo', 'b')];
  expect(
    (await Promise.allSettled(works)).map((end) => (end.status === 'fulfilled' ? end.value : 'told')),
  ).toEqual(['told', 'told', 'told', 'a', 'b']);
});

it('gives up what hangs, and lets nobody wait for it', async () => {
  const run = startWorkThreads<{ hang(): void; echo(text: string): string }>(
    scriptOf("if (name === 'hang') for (;;);"),
    { slowMs: 100, longestMs: 3000 },
  );
  // After 100 ms the first three count as slow, which makes room for the fourth and the echo. The
  // hanging ones end at 3000 ms, long after the echo.
  const hanging = Array.from({ length: 4 }, () => run('hang').catch((error: Error) => error.message));
  const first = await Promise.race([run('echo', 'a'), ...hanging]);
  expect(first).toBe('a');
  expect(new Set(await Promise.all(hanging))).toEqual(new Set(['这一步用时过长，已经停止，请稍后再试']));
});
