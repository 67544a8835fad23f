/** What is kept about a file is asked for as windows do, and lies in real folders. */
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { hasLinks } from '../../bigfile/test-system.ts';
import type { PageId } from '../../bridge/transport.ts';
import { setColumn } from '../../table/profile.ts';
import { fileIdentityKey } from '../file-identity.ts';
import { defaultIO, type StoreIo } from '../stored/io.ts';
import type { ProjectStore } from './store.ts';
import { createWorkspaces, type Workspaces } from './workspaces.ts';

let folder: string;
let spaces: Workspaces;
let nextPage: number;

beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'kovi-records-')));
  for (const name of ['lib/deep/a.csv', 'lib/deep/b.csv']) {
    mkdirSync(dirname(at(name)), { recursive: true });
    writeFileSync(at(name), 'x,y\n1,2\n');
  }
  nextPage = 1;
  restart();
});
afterEach(() => rmSync(folder, { recursive: true }));

const at = (name: string) => join(folder, name);

function restart(io?: StoreIo): void {
  spaces = createWorkspaces({ userDataDir: at('user'), io, logError() {} });
}

/** A window on a folder that opens a file; without a folder, as by a double click. */
function open(name: string, root?: string) {
  const page = nextPage++ as PageId;
  if (root !== undefined) spaces.windowProjectRoot.set(page, at(root));
  spaces.ensureWorkspaceRootFor(page, at(name));
  return { page, records: spaces.recordsOf(page, at(name)) };
}
type Records = ReturnType<typeof open>['records'];

/** One record of each kind. */
async function write(records: Records): Promise<void> {
  await records('annotations', (store, path) => store.addAnnotation(path, { id: 'm' }));
  await records('views', (store, path) => store.writeView(path, { preset: 'read' }));
  await records('tables', (store, path) =>
    store.patchCsvProfile((profile) => ({
      profile: setColumn(profile, store.viewKeyFor(path)!, 'x', { display: 'X' }, 'confirmed').profile,
    })),
  );
  await records('positions', (store, path) => store.writePosition(path, { kind: 'text', line: 1 }));
  await records('fog', (store, path) => store.writeFog(path, []));
  await records('narration', (store, path) => store.writeNarration(path, { domain: 'text', line: 1 }));
}

const marksOf = (records: Records) =>
  records('annotations', async (store, path) => (await store.readAnnotations(path)).list.map(({ id }) => id));

/** The kinds of which there is a record. */
async function found(records: Records): Promise<string> {
  const kinds = {
    marks: (await marksOf(records)).length > 0,
    look: await records('views', (store, path) => store.readView(path)),
    table: await records(
      'tables',
      async (store) => Object.keys((await store.readCsvProfile()).profile.columns)[0],
    ),
    place: await records('positions', (store, path) => store.readPosition(path)),
    fog: await records('fog', (store, path) => store.readFog(path)),
    voice: await records('narration', (store, path) => store.readNarration(path)),
  };
  return Object.entries(kinds)
    .flatMap(([name, record]) => (record ? [name] : []))
    .join(' ');
}

const ALL = 'marks look table place fog voice';

/** First opened on a folder, then this file on another one. */
type Way = readonly [root: string, name: string, otherRoot: string | undefined];

const LINKED: readonly Way[] = [
  ['lib', 'links/to-file.csv', undefined],
  ['lib', 'links/to-folder/a.csv', 'links/to-folder'],
  ['lib/deep', 'lib/deep/link.csv', 'lib/deep'],
];

describe('what was kept from one folder', () => {
  it.each<Way>([
    ['lib', 'lib/deep/a.csv', undefined],
    ['lib', 'lib/deep/a.csv', 'lib/deep'],
    ['lib/deep', 'lib/deep/a.csv', 'lib'],
    ['lib/deep', 'lib/deep/a.csv', ''],
    ...(hasLinks ? LINKED : []),
  ])('on %s is there when %s is opened on %s', async (root, name, otherRoot) => {
    if (hasLinks) {
      mkdirSync(at('links'));
      symlinkSync(at('lib/deep/a.csv'), at('links/to-file.csv'));
      symlinkSync(at('lib/deep'), at('links/to-folder'));
      symlinkSync(at('lib/deep/a.csv'), at('lib/deep/link.csv'));
    }
    const first = open('lib/deep/a.csv', root);
    await write(first.records);
    spaces.releaseWindowStores(first.page);
    expect(await found(open(name, otherRoot).records)).toBe(ALL);
    restart();
    expect(await found(open(name, otherRoot).records)).toBe(ALL);
    expect(await found(open('lib/deep/b.csv', root).records)).toBe('table');
  });

  it('is there after the folder was renamed, and not in a new folder of the old name', async () => {
    await write(open('lib/deep/a.csv', 'lib').records);
    renameSync(at('lib'), at('library'));
    for (const isNewStart of [false, true]) {
      if (isNewStart) restart();
      expect(await found(open('library/deep/a.csv').records)).toBe(ALL);
    }
    mkdirSync(at('lib/deep'), { recursive: true });
    writeFileSync(at('lib/deep/a.csv'), '');
    expect(await found(open('lib/deep/a.csv', 'lib').records)).toBe('');
  });

  it.runIf(process.platform !== 'win32')('is not taken from where anybody may put it', async () => {
    await write(open('lib/deep/a.csv', 'lib').records);
    chmodSync(at('lib'), 0o777);
    restart();
    expect(await found(open('lib/deep/a.csv').records)).toBe('place fog voice');
    restart();
    expect(await found(open('lib/deep/a.csv', 'lib').records)).toBe(ALL);
  });
});

it('shares what is new between windows on different folders', async () => {
  const [one, two] = [open('lib/deep/a.csv', 'lib'), open('lib/deep/a.csv', 'lib/deep')];
  expect(await found(two.records)).toBe('');
  await write(one.records);
  expect(await found(two.records)).toBe(ALL);
});

it.runIf(hasLinks)('keeps a link apart from the file to which it has led before', async () => {
  const [link, old, now] = [at('lib/deep/latest.csv'), at('lib/deep/a.csv'), at('lib/deep/b.csv')];
  const placeOf = (records: Records) => records('positions', (store, path) => store.readPosition(path));
  const goTo = (page: PageId, file: string, line: number) =>
    spaces.recordsOf(page, file)('positions', (store, path) =>
      store.writePosition(path, { kind: 'text', line }),
    );
  symlinkSync(old, link);
  const [linked, other] = [open('lib/deep/latest.csv'), open('lib/deep/a.csv')];
  await goTo(linked.page, link, 10);
  expect(await placeOf(other.records)).toMatchObject({ line: 10 });

  rmSync(link);
  symlinkSync(now, link);
  spaces.readAgain(link);
  await expect.poll(() => spaces.identityOf(link)).toBe(fileIdentityKey(now));
  expect(spaces.identityOf(old)).toBe(fileIdentityKey(old));
  await goTo(other.page, old, 20);
  await goTo(linked.page, link, 30);
  restart();
  expect(await placeOf(open('lib/deep/a.csv').records)).toMatchObject({ line: 20 });
  expect(await placeOf(open('lib/deep/latest.csv').records)).toMatchObject({ line: 30 });
});

it('joins marks that lie in two stores, and leaves them in one', async () => {
  const alone = async (root: string, id: string, note: string) => {
    const store = spaces.storeOfRoot(0 as PageId, at(root));
    await store.addAnnotation(at('lib/deep/a.csv'), { id, note });
  };
  await alone('lib', 'both', 'one');
  await alone('lib/deep', 'both', 'other');
  await spaces.storeOfRoot(0 as PageId, at('lib')).addAnnotation(at('lib/deep/a.csv'), { id: 'upper' }, 1);

  const { records, page } = open('lib/deep/a.csv');
  const copy = expect.stringMatching(/^both_imported_conflict_/);
  expect(await marksOf(records)).toEqual(['both', copy, 'upper']);
  const { rev, list } = await records('annotations', (store, path) => store.readAnnotations(path));
  const reply = await records('annotations', (store, path) => store.deleteAnnotation(path, list[1]!.id, rev));
  expect(reply).toMatchObject({ ok: true });
  expect(await marksOf(records)).toEqual(['both', 'upper']);
  spaces.releaseWindowStores(page);
  expect(await marksOf(open('lib/deep/a.csv', 'lib').records)).toEqual(['both', 'upper']);
  const upper = await spaces.storeOfRoot(page, at('lib')).readAnnotations(at('lib/deep/a.csv'));
  expect(upper).toMatchObject({ state: 'empty' });
});

type Change = (store: ProjectStore, path: string, seen?: number) => Promise<unknown>;

it.each<readonly [what: string, othersRead: boolean, Change]>([
  ['a deletion', false, (store, path, seen) => store.deleteAnnotation(path, 'upper', seen)],
  ['a deletion', true, (store, path, seen) => store.deleteAnnotation(path, 'upper', seen)],
  [
    'another note',
    true,
    (store, path, seen) => store.updateAnnotation(path, 'upper', { note: 'mine' }, seen),
  ],
  ['a new list', true, (store, path, seen) => store.writeAnnotations(path, [], seen)],
])(
  'refuses %s where the window has not seen the note in another store, and others have: %s',
  async (...given) => {
    const [, othersRead, change] = given;
    const book = at('lib/deep/a.csv');
    const alone = (root: string) => spaces.storeOfRoot(0 as PageId, at(root));
    await alone('lib').addAnnotation(book, { id: 'upper', note: '' });
    await alone('lib/deep').addAnnotation(book, { id: 'own' });
    const [one, other] = [open('lib/deep/a.csv').records, open('lib/deep/a.csv').records];
    const read = (records: Records) =>
      records('annotations', async (store, path) => (await store.readAnnotations(path)).rev);
    const attempt = (seen?: number) => one('annotations', (store, path) => change(store, path, seen));

    const seen = await read(one);
    await alone('lib').updateAnnotation(book, 'upper', { note: 'theirs' }, 1);
    if (othersRead) await read(other);
    const currentList = [{ id: 'own' }, { id: 'upper', note: 'theirs' }];
    expect(await attempt(seen)).toMatchObject({ conflict: true, currentList });
    expect(await attempt(await read(one))).toMatchObject({ ok: true });
  },
);

it('brings back no deleted mark out of a store that can only be read', async () => {
  const addAlone = (root: string, id: string, rev = 0) =>
    spaces.storeOfRoot(0 as PageId, at(root)).addAnnotation(at('lib/deep/a.csv'), { id }, rev);
  await addAlone('lib', 'old');
  await addAlone('lib/deep', 'm');
  const disk = defaultIO();
  const writeFile: StoreIo['writeFile'] = (path, content) =>
    path.startsWith(at('lib/.kovi-reader'))
      ? Promise.reject(new Error('read-only'))
      : disk.writeFile(path, content);
  const change = async (use: (store: ProjectStore, path: string, rev?: number) => Promise<unknown>) => {
    restart({ ...disk, writeFile });
    const { records } = open('lib/deep/a.csv');
    await records('annotations', async (store, path) => {
      expect(await use(store, path, (await store.readAnnotations(path)).rev)).toMatchObject({ ok: true });
    });
    restart({ ...disk, writeFile });
    return marksOf(open('lib/deep/a.csv').records);
  };
  expect(await change((store, path, rev) => store.addAnnotation(path, { id: 'new' }, rev))).toEqual([
    'm',
    'old',
    'new',
  ]);
  expect(await change((store, path, rev) => store.deleteAnnotation(path, 'old', rev))).toEqual(['m', 'new']);
  expect(await change((store, path, rev) => store.deleteAnnotation(path, 'new', rev))).toEqual(['m']);

  restart();
  await addAlone('lib', 'later', 1);
  expect(await marksOf(open('lib/deep/a.csv').records)).toEqual(['m', 'later']);
});

it('leaves out a store with more marks than a list can hold, says so, and never empties it', async () => {
  const book = at('lib/deep/a.csv');
  const alone = (root: string) => spaces.storeOfRoot(0 as PageId, at(root));
  const many = Array.from({ length: 20_000 }, (_, id) => ({ id: String(id) }));
  await alone('lib').writeAnnotations(book, many);
  await alone('').writeAnnotations(book, [{ id: 'upper' }]);
  await alone('lib/deep').writeAnnotations(book, [{ id: 'own' }]);

  const { records } = open('lib/deep/a.csv');
  const read = () => records('annotations', (store, path) => store.readAnnotations(path));
  expect(await read()).toMatchObject({ list: [{ id: 'own' }, { id: 'upper' }], leftOut: 1 });
  await records('annotations', (store, path) => store.addAnnotation(path, { id: 'new' }, 1));
  expect(await marksOf(records)).toEqual(['own', 'upper', 'new']);
  expect((await alone('lib').readAnnotations(book)).list).toHaveLength(20_000);
  expect((await alone('').readAnnotations(book)).state).toBe('empty');
});
