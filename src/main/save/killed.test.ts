import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest';
import { watForBundler } from '../../../scripts/wat.mjs';

const LINES = 100_000;
const INTERRUPTIONS = 3;

/** Saves the file again and again, each time with its number in the same line. */
const WRITER = `
  import { createFileRegistry } from '../files/open-files.ts';
  import { createSaves } from './in-place.ts';
  const registry = createFileRegistry({ handlers: { push() {} }, logError() {}, isPageAlive: () => false });
  const [path, times] = process.argv.slice(2);
  const { session } = registry.hold(path, () => {});
  await session.buildIndex();
  const workspaces = { moveFog() {}, recordsOf() { throw new Error('No data'); } };
  const saves = createSaves({ registry, workspaces, rebaseWatch() {}, writerOf: async () => null });
  for (let n = 1; n <= times; n++) {
    const ops = [{ kind: 'replace', base: 100, text: 'saved ' + n }];
    const answer = await saves.save(0, { path, ops, expectStamp: null, baseLineCount: ${LINES} });
    if (!answer.ok) throw new Error(answer.error);
    if (n === 1) console.log('ready');
  }
`;

let folder: string;
let script: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'kovi-killed-'));
  script = join(folder, 'writer.mjs');
  await build({
    stdin: { contents: WRITER, resolveDir: import.meta.dirname, loader: 'ts' },
    bundle: true,
    platform: 'node',
    format: 'esm',
    outfile: script,
    plugins: [watForBundler],
    banner: {
      js: "import { createRequire as __createRequire } from 'node:module'; const require = __createRequire(import.meta.url);",
    },
    logLevel: 'error',
  });
});
afterAll(() => rm(folder, { recursive: true }));

it('leaves the old file or the new one when the process is killed while it saves', async () => {
  const file = join(folder, 'a.txt');
  const line = 'x'.repeat(50);
  const lines = Array.from({ length: LINES }, () => line);
  await writeFile(file, `${lines.join('\n')}\n`);
  const copies = async () => (await readdir(folder)).filter((name) => name.endsWith('.tmp'));
  function start(times: number) {
    const writer = spawn(process.execPath, [script, file, `${times}`], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    onTestFinished(() => void writer.kill('SIGKILL'));
    return { writer, ended: once(writer, 'exit') };
  }

  let interrupted = 0;
  for (let round = 0; interrupted < INTERRUPTIONS; round++) {
    const { writer, ended } = start(1e9);
    await Promise.race([once(writer.stdout, 'data'), ended]);
    expect(writer.exitCode).toBe(null);
    await pause((round * 7) % 60);
    writer.kill('SIGKILL');
    await ended;
    if ((await copies()).length > 0) interrupted++;
    const text = await readFile(file, 'utf8');
    const saved = /\nsaved \d+\n/.exec(text)![0].trim();
    expect(text === `${lines.with(100, saved).join('\n')}\n`).toBe(true);
  }

  expect(await start(1).ended).toEqual([0, null]);
  expect(await copies()).toEqual([]);
});
