import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { startWorkThreads } from './work-threads.ts';

it('tells the one whose thread has died, and does what comes next in another', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'kovi-threads-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const script = path.join(folder, 'work.mjs');
  writeFileSync(
    script,
    `import { parentPort } from 'node:worker_threads';
    parentPort.on('message', ({ name, args }) => {
      if (name === 'die') process.exit(1);
      parentPort.postMessage({ result: args[0] });
    });`,
  );
  const run = startWorkThreads<{ die(): void; echo(text: string): string }>(script);
  const works = [run('die'), run('die'), run('die'), run('echo', 'a'), run('echo', 'b')];
  expect(
    (await Promise.allSettled(works)).map((end) => (end.status === 'fulfilled' ? end.value : 'told')),
  ).toEqual(['told', 'told', 'told', 'a', 'b']);
});
