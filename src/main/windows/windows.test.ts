/*
 * Runs window creation, launches, extracts and the reload after a crash against a fake desktop,
 * with plain maps in place of the services that know what a window shows. One real folder is made
 * before the tests and shared by them, since the identity of a wanted file is asked of the disk.
 * The tests of createWindow get a new desktop and new intents but share their maps, of which one
 * alone is emptied beforehand: what a test puts into the others stays for the next unless it takes
 * it out.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { hasLinks } from '../../bigfile/test-system.ts';
import { createKoviReader } from '../../bridge/api.ts';
import type { WindowIntent } from '../../bridge/families/app.ts';
import type { DiffPair } from '../../bridge/families/diff.ts';
import { createHandlers } from '../../bridge/handlers.ts';
import type { MainTransport, PageId } from '../../bridge/transport.ts';
import { fileIdentityKey } from '../file-identity.ts';
import { createFakeDesktop } from '../test-support.ts';
import { registerWindowChannels } from './channels.ts';
import { type CrashContext, createRevival } from './crashes.ts';
import { createIntents } from './intents.ts';
import { intentOfLaunch, type LaunchContext, openLaunch } from './launches.ts';
import { type CreateWindow, createWindowFactory, type WindowsContext } from './windows.ts';

let folder: string;
let notes: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-windows-'));
  mkdirSync(path.join(folder, 'books'));
  // Where links cannot be made, the table below goes through the plain folder instead and still
  // checks the odd slashes.
  if (hasLinks) symlinkSync(path.join(folder, 'books'), path.join(folder, 'link'));
  notes = path.join(folder, 'books', 'notes.txt');
  for (const name of ['notes.txt', 'b.csv', 'access']) writeFileSync(path.join(folder, 'books', name), '');
});
afterAll(() => rmSync(folder, { recursive: true }));

/** What a window asks ahead for its page, which none of these has. */
const unanswered = () => new Promise<never>(() => {});

describe('createWindow', () => {
  const windowActiveFile = new Map<PageId, string>();
  const openingFile = new Map<PageId, string>();
  const pairs = new Map<PageId, DiffPair[]>();
  const lastFocused: { page: PageId | null } = { page: null };
  const windowProjectRoot = new Map<PageId, string>();
  // From a path to the identity that the workspaces already know for it; a path that is not in
  // here is compared as it is written.
  const identities = new Map<string, string>();
  let ctx: WindowsContext;
  let createWindow: CreateWindow;
  beforeEach(() => {
    windowActiveFile.clear();
    // The first question of answerStart gets no answer here, so it never comes to take the intent:
    // a window counts as opening until a test takes the intent itself.
    ctx = {
      desktop: createFakeDesktop(),
      handlers: { answer: unanswered },
      intents: createIntents(),
      windowActiveFile,
      lastFocused,
      workspaces: { windowProjectRoot, identityOf: (path: string) => identities.get(path) },
      files: { openingFileOf: (page: PageId) => openingFile.get(page) },
      comparisons: { pairsOf: (page: PageId) => pairs.get(page) ?? [] },
    } as unknown as WindowsContext;
    createWindow = createWindowFactory(ctx);
  });

  const restore = (): WindowIntent => ({ kind: 'restore', root: folder, filePath: notes, position: null });
  const file = (name = notes): WindowIntent => ({ kind: 'file', path: name });
  const diff = (pathA: string, pathB: string): WindowIntent => ({ kind: 'diff', pathA, pathB });

  // The intents are functions because the table is read while tests are collected, before
  // beforeAll has set `folder` and `notes`.
  it.each<[string, () => WindowIntent, () => WindowIntent, boolean]>([
    [
      'a file that is opening, by another name',
      file,
      () => file(`${folder}/${hasLinks ? 'link' : 'books'}//./notes.txt`),
      true,
    ],
    ['a file that is being restored', restore, file, true],
    ['a comparison that is opening', () => diff(notes, folder), () => diff(notes, folder), true],
    ['a comparison the other way round', () => diff(notes, folder), () => diff(folder, notes), false],
    ['a comparison of a file that is open alone', file, () => diff(notes, folder), false],
    ['a file that is gone, by the same name', () => file('/gone/a.txt'), () => file('/gone/a.txt'), true],
    ['an intent without its file', () => file(''), () => file(''), false],
    ['nothing in particular', () => ({ kind: 'empty' }), () => ({ kind: 'empty' }), false],
  ])('for %s', (_, first, second, isShared) => {
    // No page has opened anything yet, so the first window is known by its unclaimed intent alone.
    // In the first row the two paths differ as written, and match once the wanted one has been
    // followed through the link.
    const window = createWindow(first());
    expect(createWindow(second()) === window).toBe(isShared);
  });

  it('finds the window of a comparison for as long as its page loads', async () => {
    const intent = () => diff(notes, folder);
    // Taking the intent works as in earnest, everything else gets an empty answer. If answerStart
    // took the intent of a comparison, the window would be unknown until its page had registered
    // the pair, and the second call would open another.
    const answer = vi.fn(async (page: PageId, channel: string) =>
      channel === 'window:take-intent' ? ctx.intents.take(ctx.desktop.windowOf(page)!.id) : {},
    );
    // This works after the factory is made because it reads `handlers` from the context at each
    // call; a new `desktop` or `intents` would go unnoticed.
    Object.assign(ctx, { handlers: { answer } });
    const window = createWindow(intent());
    await expect.poll(() => answer).toHaveBeenCalled();
    // Lets the promises that are already settled run on, so that answerStart is past its last step
    // when the window is looked for.
    await new Promise(setImmediate);
    expect(createWindow(intent())).toBe(window);
  });

  it('knows a window by what it shows now, not by what it was made for', () => {
    const first = createWindow(file());
    // Once taken, the intent no longer speaks for the window, and what the maps say decides.
    ctx.intents.take(first.id);
    const other = path.join(folder, 'books', 'b.csv');
    openingFile.set(first.page, other);
    expect(createWindow(file(other))).toBe(first);
    openingFile.clear();
    windowActiveFile.set(first.page, other);
    expect(createWindow(file(other))).toBe(first);
    windowActiveFile.delete(first.page);
    // Nothing is opening or active in the first window now, and its intent is spent, so the file
    // it was made for gets a window of its own.
    expect(createWindow(file())).not.toBe(first);
    pairs.set(first.page, [{ pathA: notes, pathB: other }]);
    expect(createWindow(diff(notes, other))).toBe(first);
    pairs.clear();
  });

  it('asks no disk which file a window shows, as one that hangs would hold up all windows', () => {
    const first = createWindow(file('/hangs/link'));
    ctx.intents.take(first.id);
    windowActiveFile.set(first.page, '/hangs/link');
    // The key of the link as written differs from both keys of the wanted file. The match comes
    // from this entry alone, without a look at the disk.
    identities.set('/hangs/link', fileIdentityKey(notes));
    expect(createWindow(file())).toBe(first);
  });

  it('prefers the window used last of two that show the file', () => {
    // Empty intents match no window, so these are two.
    const windows = [createWindow(), createWindow()];
    for (const { page } of windows) windowActiveFile.set(page, notes);
    // The search sorts the windows anew each time and puts the page named here first, so its
    // window is found before the other.
    lastFocused.page = windows[1]!.page;
    expect(createWindow(file())).toBe(windows[1]);
  });

  it('gives a restored window its workspace at once, and forgets the intent of a closed one', () => {
    const window = createWindow(restore());
    expect(windowProjectRoot.get(window.page)).toBe(folder);
    // Taking an intent claims it but does not remove it: the same page can ask twice and get the
    // same answer. Closing the window is what removes it.
    expect(ctx.intents.take(window.id)).toEqual(restore());
    expect(ctx.intents.take(window.id)).toEqual(restore());
    void window.close();
    expect(ctx.intents.take(window.id)).toBeNull();
  });
});

it('hands the rows of extracts on to their windows, in messages that hold up no one', async () => {
  const desktop = createFakeDesktop();
  let answer: Parameters<MainTransport['handleRequests']>[0];
  const handlers = createHandlers({
    handleRequests: (handler) => {
      answer = handler;
    },
    push: () => undefined,
  });
  // Holds answerStart at its first question, so the intents are left for the pages below to take.
  handlers.handle('prefs:load', unanswered);
  const files = { openingFileOf: () => undefined };
  // There is no `lastFocused` for the factory: it is read when windows are searched or get the
  // focus, and an extract is not searched for.
  const ctx = {
    desktop,
    handlers,
    files,
    intents: createIntents(),
    workspaces: {},
  } as unknown as WindowsContext;
  registerWindowChannels({ ...ctx, lastFocused: { page: null } }, createWindowFactory(ctx));
  const messages: number[] = [];
  const windowOf = (page: PageId) =>
    createKoviReader({
      facts: { platform: 'linux', channel: 'dev', appVersion: '1.0.0', testMode: false },
      async request(channel, args) {
        const reply = await answer(page, channel, args);
        // Counts the characters of both directions. A reply of undefined would throw here, as it
        // has no JSON.
        messages.push(JSON.stringify(args).length, JSON.stringify(reply).length);
        return reply;
      },
      subscribe: () => () => {},
      pathForFile: () => '',
    }).window;

  const extract = (text: string, count: number): WindowIntent => ({
    kind: 'extract',
    rows: Array.from({ length: count }, (_, line) => ({ line, text })),
    query: { text: 'x', mode: 'plain', ignoreCase: false },
    source: notes,
    total: count,
    truncated: false,
  });
  const asking = windowOf(desktop.openWindow().page);
  // The first has 2,400,000 characters of text alone, more than the limit below, so it has to
  // travel in parts. The second has as many rows but stays near 300,000, and the last has no rows
  // at all.
  const extracts = [extract('x'.repeat(200), 12_000), extract('x', 12_000), extract('', 0)];
  await Promise.all(extracts.map(asking.open));
  // Leaves out the window that asks. The rest have to stand in the order of the extracts, although
  // all were opened at once.
  const opened = desktop.windows().slice(1);
  expect(await Promise.all(opened.map(({ page }) => windowOf(page).takeIntent()))).toEqual(extracts);
  expect(Math.max(...messages)).toBeLessThan(1_500_000);
});

it('opens another window for a launch whose window was closing', async () => {
  const desktop = createFakeDesktop();
  const createWindow = () => desktop.openWindow();
  const closing = createWindow();
  const ctx = {
    desktop,
    recentFolders: { getMostRecent: async () => null },
    startMark: { unshownFile: async () => null },
  } as unknown as LaunchContext;
  await openLaunch(ctx, createWindow, { argv: ['node'], cwd: folder });
  expect(desktop.windows()).toEqual([closing]);
  closing.end();
  await expect.poll(() => desktop.windows()).toHaveLength(1);
});

it('loads a crashed page again with the file it showed, once more without it, and then no more', () => {
  const desktop = createFakeDesktop();
  const window = Object.assign(desktop.openWindow(), { reload: vi.fn() });
  const intents = createIntents();
  const recordWindowActivity = vi.fn();
  // The clock of the test: it stands still during the first three crashes.
  let now = 0;
  const revive = createRevival({
    desktop,
    intents,
    now: () => now,
    windowActiveFile: new Map([[window.page, notes]]),
    files: { openingFileOf: () => undefined },
    workspaces: { effectiveRootFor: () => folder },
    recordWindowActivity,
  } as unknown as CrashContext);
  const crash = () => {
    revive(window.page);
    return [window.reload.mock.calls.length, intents.of(window.id)];
  };
  const shown = { kind: 'restore', root: folder, position: null, filePath: notes };
  const bare = { ...shown, filePath: null, unshown: notes };
  // The calls run from left to right. The third crash adds no reload and leaves the intent as the
  // second one set it.
  expect([crash(), crash(), crash()]).toEqual([
    [1, shown],
    [2, bare],
    [2, bare],
  ]);
  expect(recordWindowActivity.mock.calls).toEqual([[window.page]]);
  // After this long the earlier crashes no longer count, and the file gets another try.
  now = 60_000;
  expect(crash()).toEqual([3, shown]);
});

// The paths are relative here and are joined to the folder in the test. A link stays as written,
// and a file that does not exist is still taken. In the last row the folder and a `--diff` without
// two files after it change nothing.
it.each([
  [['books/notes.txt'], { kind: 'file', path: 'books/notes.txt' }],
  [['books//access'], { kind: 'file', path: 'books/access' }],
  [
    ['--diff', './books/b.csv', 'link/notes.txt'],
    { kind: 'diff', pathA: 'books/b.csv', pathB: 'link/notes.txt' },
  ],
  [['gone.txt', 'books', '--diff'], { kind: 'file', path: 'gone.txt' }],
])('reads %j from the folder of the launch', (args, intent) => {
  const absolute = Object.entries(intent).map(([key, value]) => [
    key,
    key === 'kind' ? value : path.join(folder, value),
  ]);
  expect(intentOfLaunch({ argv: ['node', ...args], cwd: folder })).toEqual(Object.fromEntries(absolute));
});
