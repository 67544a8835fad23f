/** The queue of a window against the project's real store, with a second window beside it. */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createAnnotation } from '../../core/book/annotation.ts';
import { openProject } from '../../main/project/store.ts';
import { defaultIO } from '../../main/stored/io.ts';
import { askAboutConflict } from './conflicts.ts';
import type { NoteEdit } from './edits.ts';
import { SavedAnnotations, type SavingContext } from './saving.ts';
import { type AnnotationBridge, projectStore } from './store.ts';

/**
 * Made anew for each test. The windows of one test meet in it, as each opens its own store over
 * the same folders.
 */
let folder: string;
/** The file system refuses to write. */
let readOnly: boolean;
/** Runs before each write. */
let before: () => unknown;
/**
 * These three are shared by the windows of a test, so their call counts add up over all of them
 * until `beforeEach` clears them.
 */
const unreadable = vi.fn();
const failed = vi.fn();
const stays = vi.fn();

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kovi-notes-'));
  mkdirSync(join(folder, 'books'));
  readOnly = false;
  before = () => {};
  vi.clearAllMocks();
});
afterEach(() => rmSync(folder, { recursive: true }));

function bridge(): AnnotationBridge {
  const disk = defaultIO();
  // Only `writeFile` differs from the real disk. It looks at `readOnly` on each call, so a test
  // can switch it while a window is open.
  const io = {
    ...disk,
    writeFile: (path: string, text: string) =>
      readOnly ? Promise.reject(new Error('read-only')) : disk.writeFile(path, text),
  };
  const userDataDir = join(folder, 'user');
  const store = openProject(join(folder, 'books'), { userDataDir, io, now: Date.now, logError() {} });
  // Looks up `before` at each write, so a hook may replace or remove itself while it runs. Reads
  // don't pass through here.
  const first = async <T>(write: () => Promise<T>): Promise<T> => {
    await before();
    return write();
  };
  return {
    loadAnnotations: store.readAnnotations,
    saveAnnotations: (...request) => first(() => store.writeAnnotations(...request)),
    addAnnotation: (...request) => first(() => store.addAnnotation(...request)),
    updateAnnotation: (...request) => first(() => store.updateAnnotation(...request)),
    deleteAnnotation: (...request) => first(() => store.deleteAnnotation(...request)),
    saveConflictBackup: async () => ({ ok: true, file: '' }),
  };
}

/**
 * A function, because `folder` has no value until `beforeEach` has run.
 */
const BOOK = () => join(folder, 'books', 'a.epub');

async function openWindow(context: Partial<SavingContext> = {}): Promise<SavedAnnotations> {
  const saved = new SavedAnnotations({
    store: projectStore(bridge(), BOOK()),
    legacy: () => [],
    changed() {},
    unreadable,
    conflict() {},
    failed,
    settled() {},
    leftOut() {},
    stays,
    ...context,
  });
  // Resolves once the list is read. Old annotations that `load()` has put into the queue may still
  // be on their way to the disk then, so tests that need them stored call `save()` first.
  await saved.load();
  return saved;
}

/**
 * Never goes back to 0, so no two marks start at the same place: if one of two characters starts
 * at 5, it ends at 7, and the next starts at 6.
 */
let starts = 0;
function mark(text: string) {
  const start = ++starts;
  return createAnnotation({ chapter: 0, paragraph: 0, start, end: start + text.length, type: 'note', text });
}
/**
 * Makes a new mark on each call. A test that changes or deletes the mark later has to hold on to
 * its `annotation`.
 */
const add = (text: string) => ({ type: 'add', annotation: mark(text) }) as const;
/**
 * Text and note run together: the mark 甲 with the note 记 reads 甲记, and without a note just 甲.
 */
const texts = ({ list }: Pick<SavedAnnotations, 'list'>) => list.map(({ text, note }) => `${text}${note}`);

/** What a window opened afterwards finds. */
const stored = async () => texts(await openWindow());

it('keeps what two windows mark at the same time', async () => {
  const [one, other] = await Promise.all([openWindow(), openWindow()]);
  for (const text of ['甲', '乙', '丙']) {
    one.edit(add(text));
    other.edit(add(`${text}二`));
  }
  // Nothing was awaited since the edits, so each window can show only its own marks here, stored
  // or not.
  expect(texts(one)).toEqual(['甲', '乙', '丙']);
  // An attempt that loses twice against the other window waits for the next.
  for (let round = 0; round < 5; round += 1) await Promise.all([one.save(), other.save()]);
  // Sorted, since the order depends on which window wins each round.
  expect((await stored()).toSorted()).toEqual(['丙', '丙二', '乙', '乙二', '甲', '甲二'].toSorted());
  expect([one.state, other.state]).toEqual(['idle', 'idle']);
});

it('sends first what failed before', async () => {
  const saved = await openWindow();
  readOnly = true;
  saved.edit(add('甲'));
  // `edit()` has begun to send already. `save()` waits for that attempt, finds it failed and sends
  // once more, so false means that two writes were refused.
  expect(await saved.save()).toBe(false);
  expect([saved.state, ...texts(saved)]).toEqual(['failed', '甲']);
  expect(failed).toHaveBeenCalledWith('write-failed');
  readOnly = false;
  saved.edit(add('乙'));
  // The failed 甲 is still at the head of the queue, so it is written before 乙.
  expect(await saved.save()).toBe(true);
  expect(await stored()).toEqual(['甲', '乙']);
});

it('stores once what was stored before its answer was lost', async () => {
  const real = bridge();
  let loses = true;
  const losing: AnnotationBridge = {
    ...real,
    async addAnnotation(...request) {
      // The mark is on the disk before the error is thrown. The window counts that as a failed
      // write and keeps the entry with its `operationId`, by which the store knows the operation
      // again when it is repeated.
      const reply = await real.addAnnotation(...request);
      if (loses) throw new Error('lost');
      return reply;
    },
  };
  const saved = await openWindow({ store: projectStore(losing, BOOK()) });
  saved.edit(add('甲'));
  expect(await saved.save()).toBe(false);
  loses = false;
  expect(await saved.save()).toBe(true);
  expect(await stored()).toEqual(['甲']);
});

it('keeps a note written on a mark that another window has deleted', async () => {
  const one = await openWindow();
  const { type, annotation } = add('甲');
  one.edit({ type, annotation });
  await one.save();
  const other = await openWindow();
  other.edit({ type: 'delete', id: annotation.id, seen: '' });
  await other.save();
  // This window hasn't loaded since the deletion. The edit carries the whole annotation beside the
  // patch, so the mark can be added again when there is nothing left to update.
  one.edit({ type: 'update', annotation: { ...annotation, note: '记' }, patch: { note: '记' }, from: '' });
  expect(await one.save()).toBe(true);
  expect(await stored()).toEqual(['甲记']);
});

it.each(['before', 'after'])('keeps a note written elsewhere %s its mark is deleted here', async (known) => {
  const one = await openWindow();
  const { type, annotation } = add('甲');
  one.edit({ type, annotation });
  await one.save();
  const other = await openWindow();
  const written = { ...annotation, note: '记' };
  other.edit({ type: 'update', annotation: written, patch: { note: '记' }, from: '' });
  await other.save();
  // With "before", the window knows the new note, and `edit()` turns the deletion down at once.
  // With "after", the deletion is queued and sent, and `#take` drops it when the conflict brings
  // the newer list. Both ways `stays` is called once.
  if (known === 'before') await one.load();
  one.edit({ type: 'delete', id: annotation.id, seen: '' });
  expect(await one.save()).toBe(true);
  expect([texts(one), await stored()]).toEqual([['甲记'], ['甲记']]);
  expect(stays).toHaveBeenCalledOnce();
  // Now `seen` is the note that is really there, so the deletion goes through.
  one.edit({ type: 'delete', id: annotation.id, seen: '记' });
  await one.save();
  expect(await stored()).toEqual([]);
});

it('keeps both texts when a note was changed elsewhere while it was being changed here', async () => {
  const one = await openWindow();
  const { type, annotation } = add('甲');
  one.edit({ type, annotation });
  await one.save();
  const other = await openWindow();
  const change = (from: string, note: string) =>
    ({ type: 'update', annotation: { ...annotation, note }, patch: { note }, from }) as const;
  other.edit(change('', '他'));
  await other.save();
  // This window doesn't know yet, and goes on with its own text.
  one.edit(change('', '我'));
  // Builds on 我, which was never stored. `#take` settles the queue in order, each edit on the
  // outcome of the one before, so both changes end in a single copy with 我们, beside the mark that
  // has 他.
  one.edit(change('我', '我们'));
  expect(await one.save()).toBe(true);
  expect(await stored()).toEqual(['甲他', '甲我们']);
  expect(one.list[1]).toMatchObject({ _conflictOf: annotation.id });
});

it('writes a list that somebody has removed again, with the next change', async () => {
  const saved = await openWindow();
  saved.edit(add('甲'));
  await saved.save();
  const kept = join(folder, 'books', '.kovi-reader');
  // First the window learns of the loss by loading, then only from the answer to its next write.
  // Both ways the list it still holds goes back in front of the new mark, so the second round adds
  // another 乙 to 甲 and 乙.
  for (const follows of [true, false]) {
    rmSync(kept, { recursive: true });
    if (follows) await saved.load();
    // Loading alone must not write the list again; only an edit does.
    expect(existsSync(kept)).toBe(false);
    saved.edit(add('乙'));
    expect(await saved.save()).toBe(true);
  }
  expect(await stored()).toEqual(['甲', '乙', '乙']);
  rmSync(kept, { recursive: true });
  // Unlike `load()`, `reload()` accepts that nothing is stored and lets go of the list the window
  // held.
  await saved.reload();
  expect(texts(saved)).toEqual([]);
});

describe('when another window writes between two attempts', () => {
  const ask = vi.fn();
  const backup = vi.fn<AnnotationBridge['saveConflictBackup']>();
  const { signal: closed } = new AbortController();
  const first = mark('甲');
  let one: SavedAnnotations;

  const message = () => ask.mock.lastCall![0];
  // Answers the question asked last, by calling the callback that was handed over with it.
  const choose = (action: 'onReload' | 'onKeep') => ask.mock.lastCall![1][action]();
  const note = (note: string, from = ''): NoteEdit => ({
    type: 'update',
    annotation: { ...first, note },
    patch: { note },
    from,
  });

  beforeEach(async () => {
    backup.mockResolvedValue({ ok: true, file: '' });
    const project = { ...bridge(), saveConflictBackup: backup };
    one = await openWindow({
      // `one` is read only when a conflict comes up. By then `openWindow` has returned and it is
      // assigned.
      conflict: (found) => askAboutConflict({ path: BOOK(), project, ask, saved: one, closed }, found),
    });
    one.edit({ type: 'add', annotation: first });
    await one.save();
  });

  // Makes `one` lose both attempts of a sending. The hook lets `other` write just before each of
  // them, so the revision sent is out of date twice and the question is asked. It needs two edits
  // in `others`: with one, the second attempt would succeed.
  async function lose(mine: readonly NoteEdit[], others: readonly NoteEdit[]): Promise<void> {
    const other = await openWindow();
    const waiting = [...others];
    const write = async () => {
      // The hook is taken away first, or the write of `other` would run into it again. After the
      // last edit it stays away, so what follows the answer is written undisturbed.
      before = () => {};
      // Two changes of one mark in the same millisecond count as one operation.
      await sleep(2);
      other.edit(waiting.shift()!);
      await other.save();
      if (waiting.length > 0) before = write;
    };
    before = write;
    for (const edit of mine) one.edit(edit);
    await expect.poll(() => ask).toHaveBeenCalledOnce();
  }

  it('asks, and keeps what both have without what was deleted', async () => {
    await lose([add('丁'), { type: 'delete', id: first.id, seen: '' }], [add('乙'), add('丙')]);
    // 甲 made revision 1, 乙 2 and 丙 3. Here are 乙 and 丁, stored are 甲, 乙 and 丙. 丙 came with the
    // second refusal, which isn't taken into the list before the person decides.
    expect(message()).toBe('批注在其他窗口被修改（版本 3），本地 2 条 vs 远端 3 条');
    expect([one.state, ...texts(one)]).toEqual(['failed', '乙', '丁']);
    choose('onKeep');
    await expect.poll(stored).toEqual(['乙', '丙', '丁']);
    expect(one.state).toBe('idle');
  });

  it('keeps both notes of one mark, once they are backed up', async () => {
    await lose([note('我')], [note('他'), note('他们', '他')]);
    backup.mockResolvedValueOnce({ ok: false, error: '磁盘已满' });
    // Held on to, because the failed backup asks anew and `lastCall` is then that other question.
    const [, { onKeep }] = ask.mock.lastCall!;
    onKeep();
    await expect.poll(message).toBe('冲突备份写入失败（磁盘已满），未合并项目数据，请重试或导出本地批注');
    // Without a backup nothing is merged: the stored list is as the other window left it.
    expect(await stored()).toEqual(['甲他们']);
    onKeep();
    await expect.poll(stored).toEqual(['甲他们', '甲我']);
    expect(backup.mock.lastCall![1]).toMatchObject([{ local: { note: '我' }, remote: { note: '他们' } }]);
  });

  it('takes what is stored when the person says so', async () => {
    await lose([note('我')], [note('他'), note('他们', '他')]);
    choose('onReload');
    await expect.poll(() => texts(one)).toEqual(['甲他们']);
    expect(one.state).toBe('idle');
  });
});

it('brings annotations kept elsewhere only into a project that has none', async () => {
  const legacy = vi.fn(() => [mark('旧')]);
  readOnly = true;
  const refused = await openWindow({ legacy });
  await refused.save();
  // A refused write of old annotations alone isn't reported as failed. They stay in the list, and
  // the next window finds the project still without any and asks for them again.
  expect([refused.state, ...texts(refused)]).toEqual(['idle', '旧']);
  readOnly = false;
  const saved = await openWindow({ legacy });
  await saved.save();
  saved.edit({ type: 'delete', id: saved.list[0]!.id, seen: '' });
  await saved.save();
  expect(texts(await openWindow({ legacy }))).toEqual([]);
  // The third window finds a stored list, though an empty one, and doesn't ask. Otherwise the
  // deleted mark would come back.
  expect(legacy).toHaveBeenCalledTimes(2);
});

// The last column is what a window opened after the damage shows. A list of an unsupported version
// is reported, yet still shown.
it.each([
  ['corrupted', (text: string) => text.slice(0, -9), []],
  ['collision', (text: string) => text.replace('a.epub', 'b.epub'), []],
  ['unsupported', (text: string) => text.replace('"version": 1', '"version": 9'), ['甲']],
])('says that the stored list is %s', async (state, damage, list) => {
  const saved = await openWindow();
  saved.edit(add('甲'));
  await saved.save();
  const annotations = join(folder, 'books', '.kovi-reader', 'annotations');
  const file = join(annotations, readdirSync(annotations)[0]!);
  writeFileSync(file, damage(readFileSync(file, 'utf8')));
  expect(texts(await openWindow())).toEqual(list);
  expect(unreadable).toHaveBeenCalledExactlyOnceWith(state);
  // A window that had read it before loses nothing.
  await saved.load();
  // A corrupted answer leaves the list in memory alone, an unsupported one still brings 甲, and a
  // collision empties the list.
  expect(texts(saved)).toEqual(state === 'collision' ? [] : ['甲']);
});
