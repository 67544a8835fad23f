import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, it } from 'vitest';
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

it('leaves each file whole when the process is killed while it writes', async () => {
  const userDataDir = join(folder, 'user');
  const store = openProject(folder, { userDataDir });
  const files = [join(store.stateDir(), 'fog.json'), join(folder, '.kovi-reader/views.json')];
  let interrupted = 0;
  for (let round = 0; round < 30 && interrupted < 3; round++) {
    const writer = spawn(process.execPath, [script, folder, userDataDir], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    const ended = once(writer, 'exit');
    await once(writer.stdout, 'data');
    await delay(round * 7);
    writer.kill('SIGKILL');
    await ended;
    for (const file of files) {
      const text = await readFile(file, 'utf8');
      expect(text.endsWith('}\n')).toBe(true);
      JSON.parse(text);
    }
    const left = await readdir(folder, { recursive: true });
    if (left.some((name) => name.endsWith('.tmp'))) interrupted++;
  }
  expect(interrupted).toBe(3);

  // What a killed process left behind is in nobody's way.
  expect(await store.writeFog(join(folder, 'a.txt'), [])).toBe(true);
  expect(await store.writeView(join(folder, 'a.txt'), {})).toMatchObject({ ok: true });
  const left = await readdir(folder, { recursive: true });
  expect(left.filter((name) => name.endsWith('.tmp'))).toEqual([]);
}, 30_000);
