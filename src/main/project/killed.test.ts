import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest';
import { openProject } from './store.ts';

/** Writes without end, each time another large content, until it is killed. */
const WRITER = `
  import { openProject } from './store.ts';
  const [root, userDataDir] = process.argv.slice(2);
  const store = openProject(root, { userDataDir });
  const path = root + '/a.txt';
  const long = 'x'.repeat(1_000_000);
  for (let n = 1; ; n++) {
    await Promise.all([store.writeFog(path, [long, n]), store.writeView(path, { preset: 'x'.repeat(n) })]);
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
    logLevel: 'error',
  });
});
afterAll(() => rm(folder, { recursive: true }));

async function unfinishedFiles(): Promise<string[]> {
  const names = await readdir(folder, { recursive: true });
  return names.filter((name) => name.endsWith('.tmp'));
}

it('leaves each file whole when the process is killed while it writes', async () => {
  const userDataDir = join(folder, 'user');
  const store = openProject(folder, { userDataDir });
  const files = [join(store.stateDir(), 'fog.json'), join(folder, '.kovi-reader/views.json')];
  for (let interrupted = 0; interrupted < 3; ) {
    const writer = spawn(process.execPath, [script, folder, userDataDir], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    onTestFinished(() => void writer.kill('SIGKILL'));
    const ended = once(writer, 'exit');
    await once(writer.stdout, 'data');
    while ((await unfinishedFiles()).length === 0);
    writer.kill('SIGKILL');
    await ended;
    for (const file of files) {
      const text = await readFile(file, 'utf8');
      expect(text.endsWith('}\n')).toBe(true);
      JSON.parse(text);
    }
    if ((await unfinishedFiles()).length > 0) interrupted++;
  }

  // What a killed process left behind is in nobody's way.
  expect(await store.writeFog(join(folder, 'a.txt'), [])).toBe(true);
  expect(await store.writeView(join(folder, 'a.txt'), {})).toMatchObject({ ok: true });
  expect(await unfinishedFiles()).toEqual([]);
}, 60_000);
