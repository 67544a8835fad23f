/*
 * Runs the store in real child processes to check what it promises when a process dies or competes
 * with another. Each script above is bundled into a module of its own and started with the folders
 * it shall use as arguments. One test kills an endless writer in the middle of a write and reads
 * its files afterwards; the other lets two writers add notes to the same document and compares
 * what they were told with what is stored. All data lies below one temporary folder, which is
 * removed at the end.
 */
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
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

/** Adds notes to one file, as the page does: after a conflict with the revision it was told. Prints those confirmed. */
const ANNOTATOR = `
  import { openProject } from './store.ts';
  const [root, userDataDir, name] = process.argv.slice(2);
  const store = openProject(root, { userDataDir });
  const confirmed = [];
  for (let rev = 0; confirmed.length < 60; ) {
    const id = name + confirmed.length;
    const reply = await store.addAnnotation(root + '/a.txt', { id }, rev);
    if (reply.ok) confirmed.push(id);
    rev = reply.ok ? reply.rev : reply.currentRev;
  }
  console.log(JSON.stringify(confirmed));
`;

let folder: string;

/**
 * Node gets one plain module to run: esbuild takes the text as TypeScript and resolves its
 * `./store.ts` from the folder of this test. The format has to be ESM because the scripts await at
 * the top level.
 */
async function bundle(contents: string): Promise<string> {
  const script = join(await mkdtemp(join(folder, 'script-')), 'writer.mjs');
  await build({
    stdin: { contents, resolveDir: import.meta.dirname, loader: 'ts' },
    bundle: true,
    platform: 'node',
    format: 'esm',
    outfile: script,
    logLevel: 'error',
  });
  return script;
}

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'kovi-killed-'));
});
afterAll(() => rm(folder, { recursive: true }));

/**
 * Searches user data as well as configuration, since both lie below `folder`.
 */
async function unfinishedFiles(): Promise<string[]> {
  const names = await readdir(folder, { recursive: true });
  return names.filter((name) => name.endsWith('.tmp'));
}

it('leaves each file whole when the process is killed while it writes', async () => {
  const script = await bundle(WRITER);
  const userDataDir = join(folder, 'user');
  const store = openProject(folder, { userDataDir });
  // One file of reading state and one of configuration. The state folder's name is made from the
  // root, so this store and the writer's agree on it.
  const files = [join(store.stateDir(), 'fog.json'), join(folder, '.kovi-reader/views.json')];
  // Only rounds in which the kill left a temporary file behind count. If the writer had just
  // finished its write, the files are checked but the round is repeated, until three were truly
  // interrupted.
  for (let interrupted = 0; interrupted < 3; ) {
    const writer = spawn(process.execPath, [script, folder, userDataDir], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    // The writer never ends by itself, so a failed expectation or a timeout would leave it
    // running.
    onTestFinished(() => void writer.kill('SIGKILL'));
    // Listened for before the kill, so that the exit can't be missed.
    const ended = once(writer, 'exit');
    // The first output means that both files have been written once: they exist to be read, and a
    // temporary file seen from here on belongs to a later write.
    await once(writer.stdout, 'data');
    // The writer may remove a folder while it is read.
    while ((await unfinishedFiles().catch(() => [])).length === 0);
    writer.kill('SIGKILL');
    await ended;
    for (const file of files) {
      const text = await readFile(file, 'utf8');
      // A file cut short would lack this end, and parsing finds damage further up.
      expect(text.endsWith('}\n')).toBe(true);
      JSON.parse(text);
    }
    if ((await unfinishedFiles()).length > 0) interrupted++;
  }

  // What a killed process left behind is in nobody's way.
  expect(await store.writeFog(join(folder, 'a.txt'), [])).toBe(true);
  // One write to each file is enough to clear away the leftovers, as the next line checks.
  expect(await store.writeView(join(folder, 'a.txt'), {})).toMatchObject({ ok: true });
  expect(await unfinishedFiles()).toEqual([]);
});

it('loses no note that two applications with data of their own were told is kept', async () => {
  const script = await bundle(ANNOTATOR);
  const root = await mkdtemp(join(folder, 'shared-'));
  const run = promisify(execFile);
  // They share the root but not the user data, so nothing but the files in the root can keep them
  // from overwriting each other.
  const writers = ['one', 'two'].map((name) =>
    run(process.execPath, [script, root, join(folder, name), name]),
  );
  const confirmed = (await Promise.all(writers)).flatMap(({ stdout }) => JSON.parse(stdout) as string[]);
  const { list } = await openProject(root, { userDataDir: join(folder, 'one') }).readAnnotations(
    join(root, 'a.txt'),
  );
  // Sorted because the two take turns in no fixed order. Equality also rules out a note stored
  // twice after a retry: 60 from each make exactly 120.
  expect(list.map(({ id }) => id).sort()).toEqual(confirmed.sort());
});
