/*
 * Runs the project channels end to end, from the object a page uses down to real files in a
 * temporary folder. Each test gets new handlers, workspaces and folders; a page's call goes
 * through its reader object to the captured request handler, together with the page's id. Two page
 * ids play two windows that share the same workspaces, which is how conflicts, closing windows and
 * tokens are tried out. The clock is a variable that tests move by hand, and the folder dialog is
 * a mock that must be given its answer before a call that opens it.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { hasLinks } from '../../bigfile/test-system.ts';
import { createKoviReader, type KoviReader } from '../../bridge/api.ts';
import { createHandlers } from '../../bridge/handlers.ts';
import type { MainTransport, PageId } from '../../bridge/transport.ts';
import { deserializeFog } from '../../core/fog/blob.ts';
import { fogChangeSince, NO_FOG_LAYERS } from '../../core/fog/change.ts';
import { asInPage, fileWorkHere } from '../files/test-support.ts';
import { projectWritesSettled } from '../stored/write-queue.ts';
import { type ProjectContext, registerProjectChannels } from './channels.ts';
import { createWorkspaces } from './workspaces.ts';

const facts = { platform: 'linux', channel: 'dev', appVersion: '1.0.0', testMode: false };
const [one, two] = [1, 2] as PageId[] as [PageId, PageId];

let folder: string;
let books: string;
let ctx: ProjectContext;
/**
 * Makes the reader object of one window. Calling it twice for the same page gives two objects over
 * the same window state, since that state lives in ctx.
 */
let open: (page: PageId) => KoviReader;
let time: number;
/**
 * Made once for the whole file, unlike ctx, so an answer set with mockResolvedValue stays in force
 * after the test that set it.
 */
const pickFolder = vi.fn<ProjectContext['pickFolder']>();

/** The handlers behind the page's own object, without a window between them. */
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'kovi-channels-'));
  books = join(folder, 'books');
  time = 1_000;
  await mkdir(books);
  let answer: Parameters<MainTransport['handleRequests']>[0];
  // The transport is reduced to its request side: the handler that createHandlers registers is
  // kept in answer, and pushes and subscriptions do nothing.
  const handlers = createHandlers({
    handleRequests: (handler) => {
      answer = handler;
    },
    push: () => {},
  });
  const userDataDir = join(folder, 'user');
  ctx = {
    handlers,
    userDataDir,
    // Reads the variable at each call, so a test that raises time also moves the clock of handlers
    // that are already registered.
    now: () => time,
    logError: vi.fn(),
    workspaces: createWorkspaces({ userDataDir }),
    windowActiveFile: new Map(),
    pickFolder,
    files: { cancelOpen: vi.fn(), releaseFilesOf: vi.fn() },
    fileWork: fileWorkHere,
    recordWindowActivity: vi.fn(async () => {}),
  };
  registerProjectChannels(ctx);
  open = (page) =>
    createKoviReader({
      facts,
      request: async (channel, args) => asInPage(await answer(page, channel, args)),
      subscribe: () => () => {},
      pathForFile: () => '',
    });
});
afterEach(() => rm(folder, { recursive: true }));

/**
 * A function and not a constant, because ctx is replaced before each test.
 */
const roots = () => ctx.workspaces.windowProjectRoot;

it('tells the next window what one that closes is still saving', async () => {
  const file = join(books, 'a.txt');
  const place = { kind: 'text', line: 7 } as const;
  // Not awaited on purpose: the window's stores are released while the save is still under way,
  // and the second window must get the new position all the same.
  open(one).project.savePosition(file, place);
  ctx.workspaces.releaseWindowStores(one);
  expect(await open(two).project.loadPosition(file)).toMatchObject(place);
});

it('drops what a window has cleared in the fog before it heard that the lines have moved', async () => {
  const file = join(books, 'a.txt');
  const { project } = open(one);
  await project.saveFog(file, [[3, 0, 4]]);
  // The change is built against no layers at all, so it stands for one new layer beside the stored
  // one.
  const later = fogChangeSince(NO_FOG_LAYERS, deserializeFog([[9, 0, 4]]));
  // From here on the window's fog counts as old. The next changeFog is dropped and the stored
  // layer stays alone; loadFog then brings the window up to date, so the same change is accepted
  // the second time and two layers are stored.
  ctx.workspaces.moveFog(file);
  await project.changeFog(file, later);
  expect(await project.loadFog(file)).toEqual([[3, 0, 4]]);
  await project.changeFog(file, later);
  expect(await project.loadFog(file)).toHaveLength(2);
});

it('keeps the positions of two windows on one folder that close at once', async () => {
  for (const [page, name] of [
    [one, 'a.txt'],
    [two, 'b.txt'],
  ] as const) {
    // The page id doubles as the line number, so the stored file shows which window wrote which
    // entry. Neither save is awaited before its window is released.
    open(page).project.savePosition(join(books, name), { kind: 'text', line: page });
    ctx.workspaces.releaseWindowStores(page);
  }
  // The file may be read only after the queued writes have ended; before that, one or both entries
  // could be absent.
  await projectWritesSettled();
  const store = ctx.workspaces.projectStoreForWindow(one, join(books, 'a.txt'));
  expect(JSON.parse(await readFile(join(store.stateDir(), 'positions.json'), 'utf8')).positions).toEqual({
    'a.txt': { kind: 'text', line: 1 },
    'b.txt': { kind: 'text', line: 2 },
  });
  // An exact listing, so that a file left over from writing would fail the test as well.
  expect(await readdir(store.stateDir())).toEqual(['positions.json', 'root.json']);
});

describe('the workspace of a window', () => {
  it('is the folder that was picked', async () => {
    pickFolder.mockResolvedValueOnce(books);
    expect(await open(one).openFolder()).toEqual({ root: books, name: 'books', files: [] });
    expect(ctx.recordWindowActivity).toHaveBeenCalledWith(one);

    // A dialog that fails and one that is cancelled must both leave the root from the first pick
    // in place.
    pickFolder.mockRejectedValueOnce(new Error('no dialog'));
    await expect(open(one).openFolder()).rejects.toThrow('no dialog');
    pickFolder.mockResolvedValueOnce(null);
    expect(await open(one).openFolder()).toBeNull();
    expect(roots().get(one)).toBe(books);
  });

  it('can be a recent folder that still exists', async () => {
    const { project } = open(one);
    await writeFile(join(books, 'a.txt'), '');
    // Two dots anywhere in the text are refused, even inside a name, and this comes before the
    // disk is looked at: the folder 'a..b' doesn't exist, yet the answer is not 'not-found'.
    expect(await project.openRecent(join(books, 'a..b'))).toEqual({ ok: false, error: 'invalid-root' });
    expect(await project.openRecent(join(books, 'gone'))).toEqual({ ok: false, error: 'not-found' });
    expect(await project.openRecent(join(books, 'a.txt'))).toEqual({ ok: false, error: 'not-directory' });
    expect(await project.info()).toEqual({ root: null });
    // With a separator at the end the last part is empty, so the whole root serves as the name.
    expect(await project.openRecent(`${books}/`)).toMatchObject({ ok: true, name: `${books}/` });
    expect(await project.info()).toMatchObject({ root: `${books}/`, project: { version: 1, style: null } });
    expect(await project.listDir(null, '')).toMatchObject({ status: 'ok', entries: [{ name: 'a.txt' }] });
  });

  it('outlives its file and ends when it is closed', async () => {
    const { project } = open(one);
    roots().set(one, books);
    ctx.windowActiveFile.set(one, join(books, 'a.txt'));
    expect(await project.closeFile()).toEqual({ ok: true });
    expect(ctx.files.releaseFilesOf).toHaveBeenCalledWith(one);
    // Closing the file clears the window's active file and keeps its root; it takes closeRoot to
    // make the listings answer as if there were no project.
    expect([roots().get(one), ctx.windowActiveFile.size]).toEqual([books, 0]);
    expect(await project.closeRoot()).toEqual({ ok: true });
    expect(await project.listDir(null, '')).toEqual({ status: 'no-project', entries: [] });
    expect(await project.listFiles()).toEqual({ root: null, files: [] });
  });
});

it('lets a page know that another one changed the display entries', async () => {
  const path = join(books, 'a.txt');
  await writeFile(path, '');
  const [first, second] = [open(one).project, open(two).project];
  // Both windows load first, so both hold the revision from before any save.
  expect([await first.loadView(path), await second.loadView(path)]).toEqual([null, null]);
  expect(await first.saveView(path, { preset: 'read', diff: {} })).toMatchObject({ ok: true });
  // The first save has raised the revision, so this one is refused. The same call then succeeds
  // without a load in between, which shows that the refusal brought the second window up to date.
  expect(await second.saveView(path, { preset: 'plain', diff: {} })).toMatchObject({ conflict: true });
  expect(await second.saveView(path, { preset: 'plain', diff: {} })).toMatchObject({ ok: true });
  expect(await first.loadView(path)).toEqual({ preset: 'plain', diff: {} });
});

it('answers a request without a file with its empty value', async () => {
  const { project } = open(one);
  expect(await project.loadAnnotations('')).toEqual({ list: [], state: 'none' });
  expect(await project.addAnnotation('', { id: 'a' })).toEqual({ ok: false, error: 'invalid-args' });
  expect(await project.savePosition('', null)).toEqual({ ok: false });
  // A position without its line is refused with a plain reply; the call must not reject.
  expect(await project.savePosition(join(books, 'a.txt'), { kind: 'text' } as never)).toEqual({ ok: false });
  expect([await project.loadView(''), await project.loadFog(''), await project.saveFog('', [])]).toEqual([
    null,
    null,
    false,
  ]);
});

describe('importing from another folder', () => {
  let source: string;
  beforeEach(async () => {
    source = join(folder, 'source');
    await mkdir(source);
    // Of these files the target folder has a.epub alone, so notes for old.epub have no document
    // there yet.
    for (const name of ['old.epub', 'a.epub', 'damaged.epub']) await writeFile(join(source, name), '');
    await writeFile(join(books, 'a.epub'), '');
    // The window works in the source folder for a moment, so that its data is written by the same
    // channels; the root goes back to books at the end of the setup.
    roots().set(one, source);
    const { project } = open(one);
    await project.addAnnotation(join(source, 'a.epub'), { id: 'x', note: 'theirs' });
    await project.saveView(join(source, 'a.epub'), { preset: 'read', diff: {} });
    // An entry that is no object, to be counted as skipped by the import.
    await project.saveView(join(source, 'damaged.epub'), 7 as never);
    const notes = join(source, '.kovi-reader', 'annotations');
    const { annotationFileName } = await import('../../core/project/file-keys.ts');
    // Three files written by hand: a bare list under the file name that belongs to old.epub, a
    // bare list whose name leads to no document, and one that names a document outside the folder.
    await writeFile(join(notes, annotationFileName('old.epub')), '[{"id":"o"}]');
    await writeFile(join(notes, 'lost.json'), '[{"id":"l"}]');
    await writeFile(join(notes, 'evil.json'), '{"__rel":"../evil.epub","annotations":[{"id":"e"}]}');
    roots().set(one, books);
  });

  // Picks and imports in one go for the first window. A refused pick yields an empty token, and
  // the token is returned so that a test can try it again.
  async function importSource() {
    pickFolder.mockResolvedValueOnce(source);
    const picked = await open(one).project.pickSourceFolder();
    const token = picked.ok ? picked.token : '';
    return { token, reply: await open(one).project.importData(token) };
  }

  it('brings what is new, once, and reports the rest', async () => {
    const { project } = open(one);
    const path = join(books, 'a.epub');
    await project.addAnnotation(path, { id: 'x', note: 'mine' });
    const errors = expect.arrayContaining([
      { rel: '__legacy__lost.json', error: 'legacy' },
      { rel: '../evil.epub', error: 'out-of-target' },
    ]);
    // The two imported are 'x' of a.epub, which meets a different note of the same id and is kept
    // beside it as a conflict, and 'o' of old.epub, which is stored although its document is
    // missing.
    expect((await importSource()).reply).toEqual({
      ok: true,
      report: {
        annotations: { imported: 2, skipped: 0, conflicts: 1, missing: 1, errors },
        views: { imported: 1, skipped: 1, errors: [] },
      },
    });
    expect((await project.loadAnnotations(path)).list).toMatchObject([
      { note: 'mine' },
      { _conflictOf: 'x' },
    ]);
    // Once the document appears, the notes imported earlier are found under its name.
    await writeFile(join(books, 'old.epub'), '');
    expect((await project.loadAnnotations(join(books, 'old.epub'))).list).toEqual([{ id: 'o' }]);
    expect(await project.loadView(path)).toEqual({ preset: 'read', diff: {} });
    // A second run over the same source finds everything in place: nothing is imported twice, and
    // no further conflict copy arises.
    expect((await importSource()).reply).toMatchObject({
      report: { annotations: { imported: 0, skipped: 2 }, views: { imported: 0, skipped: 2 } },
    });
  });

  // The same file has a different key under each root: lib/inner/a.epub is a.epub within lib/inner
  // and inner/a.epub within lib. The import has to translate one into the other, in both
  // directions.
  it.each([
    ['inside this one', 'lib/inner', 'lib', 'lib/inner/a.epub'],
    ['around this one', 'lib', 'lib/inner', 'lib/inner/a.epub'],
  ])('takes the notes of a folder %s for the files they were written in', async (_, from, to, name) => {
    const at = (name: string) => join(folder, name);
    await mkdir(at('lib/inner'), { recursive: true });
    for (const each of [name, 'lib/b.epub']) await writeFile(at(each), '');
    const { project } = open(one);
    roots().set(one, at(from));
    await project.addAnnotation(at(name), { id: 'x' });
    roots().set(one, at(to));
    // Replaces the folder from the setup, because importSource picks whatever source holds at that
    // time.
    source = at(from);
    expect((await importSource()).reply).toMatchObject({
      report: { annotations: { imported: 1, missing: 0, errors: [] } },
    });
    // Checked twice: in the store of the target root itself, and through the page.
    const store = ctx.workspaces.storeOfRoot(one, at(to));
    expect(await store.readAnnotations(at(name))).toMatchObject({ list: [{ id: 'x' }] });
    expect((await project.loadAnnotations(at(name))).list).toEqual([{ id: 'x' }]);
  });

  it('takes a token once, from the window that got it, within a minute', async () => {
    const { token } = await importSource();
    // The import inside importSource has used the token up.
    expect(await open(one).project.importData(token)).toEqual({ ok: false, error: 'invalid-token' });

    pickFolder.mockResolvedValue(source);
    const pick = async () => ((await open(one).project.pickSourceFolder()) as { token: string }).token;
    const late = await pick();
    // The second window has no root yet, and that is answered before the token is compared. With a
    // root it gets as far as the mismatch.
    expect(await open(two).project.importData(late)).toEqual({ ok: false, error: 'no-current-project' });
    roots().set(two, books);
    expect(await open(two).project.importData(late)).toEqual({ ok: false, error: 'token-mismatch' });
    const old = await pick();
    // One millisecond more than a minute after the pick.
    time += 60_001;
    expect(await open(one).project.importData(old)).toEqual({ ok: false, error: 'token-expired' });

    // Where links can be made, the root is another path to the source folder, so comparing the two
    // paths as text would not find them equal.
    const sameFolder = hasLinks ? join(folder, 'link') : source;
    if (hasLinks) await symlink(source, sameFolder);
    roots().set(one, sameFolder);
    expect(await open(one).project.importData(await pick())).toEqual({ ok: false, error: 'same-project' });
  });
});

it('secures conflicts beside earlier ones and never replaces a damaged backup', async () => {
  const { project } = open(one);
  const conflict = { originalId: 'a', local: { id: 'a' }, remote: { id: 'a', note: 'n' } };
  expect(await project.saveConflictBackup('/books/a.epub', [])).toEqual({ ok: false });
  // The backup's name comes from the first 16 bytes of the path, here '/some/long/folde' for both,
  // so the two backups share a file. They are started together, and neither record may be lost.
  const names = ['/some/long/folder/a.epub', '/some/long/folder/b.epub'];
  const replies = await Promise.all(names.map((path) => project.saveConflictBackup(path, [conflict])));
  const { file } = replies[0] as { file: string };
  expect(replies).toEqual([
    { ok: true, file },
    { ok: true, file },
  ]);
  expect(JSON.parse(await readFile(file, 'utf8'))).toMatchObject(names.map((path) => ({ path })));
  // A file that is no longer valid JSON makes the next backup fail, and its content must be the
  // same afterwards.
  await writeFile(file, '{"damaged":');
  expect(await project.saveConflictBackup(names[0]!, [conflict])).toMatchObject({
    ok: false,
    error: expect.any(String),
  });
  expect(await readFile(file, 'utf8')).toBe('{"damaged":');
});
