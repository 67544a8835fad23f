import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { setPlatformCaseInsensitive } from '../../core/project/paths.ts';
import { fileText } from '../../core/project/stored-json.ts';
import { defaultIO, type StoreIo } from '../stored/io.ts';
import { workspaceStateId } from './frame.ts';
import { openProject, type ProjectStore } from './store.ts';

let folder: string;
let root: string;
let userDataDir: string;
let store: ProjectStore;
let time = 0;
const logError = vi.fn();
const now = () => ++time;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'kovi-store-'));
  root = join(folder, 'books');
  userDataDir = join(folder, 'user');
  await mkdir(root);
  store = openProject(root, { userDataDir, now, logError });
  logError.mockClear();
});
afterEach(() => rm(folder, { recursive: true }));

const book = (name = 'a.txt') => join(root, name);
const line = (n: number) => ({ kind: 'text', line: n });
const stateFile = (name: string) => join(store.stateDir(), name);
const configFile = (name: string) => join(root, '.kovi-reader', name);

const storedPositions = async () => JSON.parse(await readFile(stateFile('positions.json'), 'utf8')).positions;

async function put(path: string, text: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
}

async function allFiles(): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries.filter((entry) => entry.isFile()).map((entry) => entry.name);
}

/** Everything that reading a document asks and everything that changes nothing. */
async function readEverything(of: ProjectStore): Promise<void> {
  await Promise.all([of.readProject(), of.readAnnotations(book()), of.readView(book()), of.readFog(book())]);
  await Promise.all([of.readPosition(book()), of.readNarration(book()), of.readAllAnnotationsWithState()]);
}

describe('reading', () => {
  it('creates nothing, nor does a request that changes nothing', async () => {
    await readEverything(store);
    expect(await store.writeAnnotations(book(), [])).toEqual({ ok: true, rev: 0 });
    expect(await store.writeView(book(), null, 'f62')).toEqual({ ok: true, rev: 'f62' });
    expect(await store.writePosition(book(), null)).toEqual({ ok: true, unchanged: true });
    expect(await store.writeFog(book(), null)).toBe(true);
    expect(await store.writeNarration(book(), null)).toBe(true);
    expect(await readdir(folder, { recursive: true })).toEqual(['books']);
  });

  it('and saving reading state needs no right to write into the folder', async () => {
    const disk = defaultIO();
    const refused = (path: string) => path.startsWith(root) && Promise.reject(new Error('read-only'));
    const io: StoreIo = {
      ...disk,
      mkdir: (path) => refused(path) || disk.mkdir(path),
      writeFile: (path, text) => refused(path) || disk.writeFile(path, text),
    };
    const readOnly = openProject(root, { userDataDir, io, now, logError });
    await readEverything(readOnly);
    expect(await readOnly.writePosition(book(), line(3))).toEqual({ ok: true });
    expect(await readOnly.writeFog(book(), [[1, 0, 2]])).toBe(true);
    expect(logError).not.toHaveBeenCalled();

    expect(await readOnly.writeView(book(), { preset: 'read' })).toBe(false);
    expect(logError).toHaveBeenCalledWith('[views.json] 写入失败：read-only');
    expect(await readOnly.writePosition(book(), line(4))).toEqual({ ok: true });
  });
});

describe('writing', () => {
  it('loses nothing when two stores of one folder write at once', async () => {
    const other = openProject(`${root}/`, { userDataDir, now, logError });
    const names = Array.from({ length: 20 }, (_, i) => `${i}.txt`);
    const saved = names.map((name, i) => (i % 2 ? store : other).writePosition(book(name), line(i)));
    expect(await Promise.all(saved)).toEqual(names.map(() => ({ ok: true })));
    expect(Object.keys(await storedPositions()).sort()).toEqual(names.sort());
    expect(await allFiles()).toEqual(['positions.json']);
  });

  it('goes on after a failed step and leaves the old file whole', async () => {
    let broken = false;
    const io: StoreIo = {
      ...defaultIO(),
      rename: (from, to) => (broken ? Promise.reject(new Error('held')) : defaultIO().rename(from, to)),
    };
    const held = openProject(root, { userDataDir, io, now, logError });
    await held.writePosition(book(), line(1));
    broken = true;
    expect(await held.writePosition(book(), line(2))).toBe(false);
    expect(await held.readPosition(book())).toEqual(line(1));
    broken = false;
    expect(await held.writePosition(book(), line(3))).toEqual({ ok: true });
    expect(await allFiles()).toEqual(['positions.json']);
  });

  it.each([
    ['positions.json', '{"positions":[]}', () => store.writePosition(book(), line(1))],
    ['fog.json', '[]', () => store.writeFog(book(), [])],
    ['narration.json', '{}', () => store.writeNarration(book(), { domain: 'text', line: 1 })],
    ['views.json', '\ufeff{}', () => store.writeView(book(), {})],
  ])('never overwrites a damaged %s', async (name, text, write) => {
    const path = name === 'views.json' ? configFile(name) : stateFile(name);
    await put(path, text);
    expect(await write()).toBe(false);
    expect(await readFile(path, 'utf8')).toBe(text);
    expect(logError.mock.calls.flat().join()).toBe(
      `[${name}] 写入失败：${name} 已损坏，拒绝覆写以保留原始数据`,
    );
  });

  it('keeps a copy of a newer format before the first write', async () => {
    const newer = '{"version":2,"more":1,"positions":{"a.txt":{"kind":"text","line":1}}}';
    await put(stateFile('positions.json'), newer);
    await put(stateFile('narration.json'), '{"version":2,"positions":{}}');
    await store.writePosition(book(), line(1));
    expect(await readdir(store.stateDir())).toHaveLength(2);

    await store.writePosition(book('b.txt'), line(2));
    await store.writeNarration(book(), { domain: 'text', line: 1 });
    const copies = (await readdir(store.stateDir())).filter((name) => !name.endsWith('.json'));
    expect(copies.map((name) => name.replace(/-[0-9a-f]{8}$/, ''))).toEqual([
      'narration.json.newer',
      'positions.json.newer',
    ]);
    expect(await readFile(stateFile(copies[1]!), 'utf8')).toBe(newer);
    expect(await storedPositions()).toEqual({ 'a.txt': line(1), 'b.txt': line(2) });
  });

  it('brings a file that others have written into order, without what is no position', async () => {
    const positions = {
      'b.txt': line(1.5),
      'a.txt': line(3),
      2024: line(2),
      'x//y': line(4),
      c: { kind: 'text' },
    };
    await put(stateFile('positions.json'), fileText({ version: 1, positions }));
    expect(await store.readPosition(book('b.txt'))).toEqual(line(1));
    await store.writePosition(book('a.txt'), line(7));
    const ordered = { 2024: line(2), 'a.txt': line(7), 'b.txt': line(1) };
    expect(await readFile(stateFile('positions.json'), 'utf8')).toBe(
      fileText({ version: 1, positions: ordered }),
    );
  });

  it('refuses what lies outside the folder and the folder itself', async () => {
    for (const path of [root, join(folder, 'else.txt')]) {
      expect(await store.writePosition(path, line(1))).toEqual({ ok: false, error: 'out-of-project' });
      expect(await store.addAnnotation(path, {})).toEqual({ ok: false, error: 'out-of-project' });
      expect([await store.writeView(path, {}), await store.writeFog(path, [])]).toEqual([false, false]);
      expect(await store.readAnnotations(path)).toEqual({ list: [], state: 'none' });
    }
    expect(await allFiles()).toEqual([]);
  });
});

describe('annotations', () => {
  it('are written for the longest Chinese name', async () => {
    const path = book(`${'书'.repeat(82)}.txt`);
    expect(await store.addAnnotation(path, { note: '一' })).toMatchObject({ ok: true, rev: 1 });
    expect(await store.readAnnotations(path)).toMatchObject({ state: 'ok', rev: 1, list: [{ note: '一' }] });
    expect(await allFiles()).toHaveLength(1);
  });

  it('are all found by a scan, usable or not', async () => {
    await put(configFile('annotations/1.json'), '{"__rel":"a.txt","__rev":2,"annotations":[{"id":"x"}]}');
    await put(configFile('annotations/2.json'), '[{"id":"y"}]');
    await put(configFile('annotations/3.json'), '{');
    await put(configFile('annotations/4.json'), '{"__rel":"b.txt","version":2,"annotations":[{"id":"z"}]}');
    await put(configFile('annotations/5.json.tmp'), '{');
    await put(configFile('annotations/6.json'), '{"__rel":"a.txt","annotations":[{"id":"w"}]}');
    const found = [...(await store.readAllAnnotationsWithState())];
    const states = found.map(([key, { state }]) => [key.replace(/[16]\.json/, '_'), state]);
    expect(Object.fromEntries(states)).toEqual({
      'a.txt': 'ok',
      '__legacy__2.json': 'legacy',
      '__corrupted__3.json': 'corrupted',
      '__unsupported__4.json': 'unsupported',
      __duplicate___: 'collision',
    });
  });
});

describe('display entries', () => {
  it('are saved only over the state that the writer has seen', async () => {
    expect(await store.writeView(book(), { preset: 'read' }, 'f62')).toMatchObject({ ok: true });
    const seen = (await store.readViews()).rev;
    await store.writeView(book('__proto__'), { preset: 'plain' });
    const currentRev = (await store.readViews()).rev;
    const conflict = { ok: false, conflict: true, currentRev, error: 'stale-base' };
    expect(await store.writeView(book(), null, seen)).toEqual(conflict);
    expect(await store.readView(book('__proto__'))).toEqual({ preset: 'plain' });
    expect(await readFile(configFile('views.json'), 'utf8')).toBe(
      '{\n  "a.txt": {\n    "preset": "read"\n  },\n  "__proto__": {\n    "preset": "plain"\n  }\n}\n',
    );
  });
});

describe('fog progress', () => {
  it('is parsed again only when the file changed', async () => {
    const io = defaultIO();
    const reads = vi.spyOn(io, 'readFile');
    const fogs = openProject(root, { userDataDir, io, now, logError });
    await fogs.writeFog(book(), [[1, 0, 2]]);
    reads.mockClear();
    await fogs.writeFog(book('b.txt'), [[2, 0, 2]]);
    await fogs.writeFog(book('b.txt'), [[2, 0, 2]]);
    expect(await fogs.readFog(book())).toEqual([[1, 0, 2]]);
    expect(reads).not.toHaveBeenCalled();

    await store.writeFog(book(), []);
    expect(await fogs.readFog(book())).toEqual([]);
    expect(await fogs.writeFog(book('b.txt'), null)).toBe(true);
    expect(await readFile(stateFile('fog.json'), 'utf8')).toBe(
      '{\n  "version": 1,\n  "fogs": {\n    "a.txt": []\n  }\n}\n',
    );
  });
});

describe('narration', () => {
  it('is not written again for its time alone', async () => {
    const at = { domain: 'text', line: 7 };
    expect(await store.writeNarration(book(), at)).toBe(true);
    const text = await readFile(stateFile('narration.json'), 'utf8');
    expect(await store.writeNarration(book(), at)).toBe(true);
    expect(await readFile(stateFile('narration.json'), 'utf8')).toBe(text);
    expect(await store.writeNarration(book(), { domain: 'doc' })).toBe(false);
    expect(await store.readNarration(book())).toMatchObject(at);
  });
});

it('names the state folder of a workspace', () => {
  onTestFinished(() => setPlatformCaseInsensitive(process.platform));
  setPlatformCaseInsensitive('linux');
  expect(workspaceStateId(null)).toBe('_loose');
  expect(workspaceStateId('/home/reader/books/')).toBe('4536547f1fcb');
  expect(workspaceStateId('/home/reader/Books')).not.toBe('4536547f1fcb');
  setPlatformCaseInsensitive('win32');
  expect(workspaceStateId('C:\\Books')).toBe('925dcf34dea7');
  expect(workspaceStateId('c:\\BOOKS')).toBe('925dcf34dea7');
});
