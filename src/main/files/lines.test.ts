/** Reading open files through the page's own object: what is on the disk is what every window gets, each its own way. */
import fs, {
  appendFileSync,
  closeSync,
  openSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { readAsync } from '../../bigfile/reads.ts';
import { isWindows, replaceAsOthersDo } from '../../bigfile/test-system.ts';
import type { KoviReader } from '../../bridge/api.ts';
import type { IndexedOpen } from '../../bridge/families/files.ts';
import type { ExtendReply } from '../../bridge/families/lines.ts';
import { nameOf } from '../../core/app/reading.ts';
import { testFiles } from './test-support.ts';

/**
 * Each line ends with a line feed, so the text has exactly `count` lines. With `from` left at 0
 * the number in a line's text is also its original line number, which the filter tests below rely
 * on.
 */
const numbered = (count: number, from = 0) =>
  Array.from({ length: count }, (_, i) => `line ${from + i}\n`).join('');

it('answers an open with the first screen, after the index pushes of a small file', async () => {
  const test = testFiles();
  const page = test.window();
  // 14 bytes: 甲 and 乙 take three each, so the first line has 9 with its comma, carriage return and
  // line feed, and the second has 5. Lines are split at the line feed alone, which is why the
  // carriage returns stay in `firstLines`.
  const path = test.write('a.csv', '甲,乙\r\n1,2\r\n');
  const open = (await page.reopen(path)) as IndexedOpen;
  expect(open).toMatchObject({
    channel: 'indexed',
    kind: 'table',
    bytes: 14,
    firstLines: ['甲,乙\r', '1,2\r'],
  });
  expect(open.encoding).toMatchObject({ id: 'utf8', confidence: 'content' });
  const progress = { path, indexedBytes: 14, totalBytes: 14, lines: 2 };
  // The array must match in length too: one progress push and one done push, both there by the
  // time the open is answered, and nothing besides.
  expect(test.pushes).toMatchObject([
    { page: page.page, channel: 'bigfile:index-progress', payload: progress },
    { page: page.page, channel: 'bigfile:index-done', payload: { path, lines: 2 } },
  ]);
  expect(await page.bigfile.lineCount(path)).toEqual({ count: 2, exact: true, filtered: false });
});

describe('a file that is opened again after another one', () => {
  it('is counted anew where the file system tells nothing of a change but the time of the text', async () => {
    const { fstatSync } = fs;
    // The time of the status is made equal to that of the text. Otherwise the write below would
    // show in `ctimeNs`, even after `utimesSync` has put the old `mtime` back.
    fs.fstatSync = ((file: number, options: { bigint: true }) => {
      const status = fstatSync(file, options);
      return Object.assign(status, { ctimeNs: status.mtimeNs });
    }) as unknown as typeof fstatSync;
    // Modules that import `fstatSync` by name hold a live binding of the built-in module. It takes
    // up the replaced function only with this call, and again needs one when the original is put
    // back.
    syncBuiltinESMExports();
    onTestFinished(() => {
      fs.fstatSync = fstatSync;
      syncBuiltinESMExports();
    });
    const test = testFiles();
    const page = test.window();
    // Both texts have six bytes and get the same time. A space becomes a line feed, so the count
    // goes from 2 to 3, and a count kept from the first open would be wrong.
    const path = test.write('a.txt', 'a b\nc\n');
    utimesSync(path, 1e9, 1e9);
    await page.reopen(path);
    await page.reopen(test.write('b.txt', ''));
    writeFileSync(path, 'a\nb\nc\n');
    utimesSync(path, 1e9, 1e9);
    await page.reopen(path);
    expect(await page.bigfile.lineCount(path)).toMatchObject({ count: 3, exact: true });
  });

  /** 「春天」 in GBK, and more lines than an open counts at once. */
  const spring = Buffer.concat([Buffer.from('b4baccec0a', 'hex'), Buffer.from('a line\n'.repeat(2_500_000))]);
  // The GBK line and 2,500,000 others of seven bytes each.
  const lines = 2_500_001;
  const chosen = { confidence: 'user', id: 'latin1' };
  /** Far from what a version looks at, a thousand lines become one, and nothing else tells of it. */
  function join(path: string): void {
    // Taken before the write, which moves the time of the text.
    const { atime, mtime } = statSync(path);
    // `r+` writes over bytes in place and cuts nothing off, so the size stays as it was.
    const file = openSync(path, 'r+');
    // 7000 bytes cover a thousand whole periods of the seven-byte line, so they hold exactly 1000
    // line ends wherever in a line they begin. That many are lost: 2,500,001 lines become
    // 2,499,001, or 2,499,002 once another is appended.
    writeSync(file, 'x'.repeat(7 * 1000), 1024 * 1024);
    closeSync(file);
    utimesSync(path, atime, mtime);
  }

  // Name, change, what the second open answers, and the count that is reached later. Where the
  // count is left out, the answer to the open is all that is checked. The encoding tells whether
  // the file was recognised: `user` is the choice made before it was closed, `guess` and `content`
  // come from a fresh look.
  it.each<[string, (path: string) => void, object, number?]>([
    ['is known', () => {}, { estimatedLines: lines, encoding: chosen }],
    [
      'is counted anew when lines have moved and the old time was put back',
      join,
      { encoding: chosen },
      lines - 1000,
    ],
    [
      'is counted anew when lines have moved and others were appended',
      (path) => {
        join(path);
        appendFileSync(path, 'one more\n');
      },
      { encoding: chosen },
      lines - 999,
    ],
    [
      'is read afresh when it is another one',
      (path) => writeFileSync(path, 'a\n'),
      { estimatedLines: 1, encoding: { confidence: 'content', id: 'utf8' } },
    ],
    [
      'is read afresh when it was written over in the same size',
      (path) => writeFileSync(path, Buffer.from(spring).fill('b\n', spring.length - 100)),
      { encoding: { confidence: 'guess', id: 'gbk' } },
    ],
  ])('%s', async (_, change, expected, count) => {
    const test = testFiles();
    const page = test.window();
    const path = test.write('a.log', spring);
    // Whole seconds come back as they were.
    utimesSync(path, 1e9, 1e9);
    await page.reopen(path);
    await page.encoding.set(path, 'latin1');
    // The file has more lines than an open counts at once. The count has to be complete before the
    // next open closes the file, or there would be no exact number to remember.
    await expect.poll(() => page.bigfile.lineCount(path)).toMatchObject({ exact: true });
    await page.reopen(test.write('b.txt', ''));
    expect(test.files.registry.isOpen(path)).toBe(false);
    change(path);
    expect(await page.reopen(path)).toMatchObject(expected);
    if (count === undefined) return;
    await expect.poll(() => page.bigfile.lineCount(path)).toMatchObject({ count, exact: true });
  });
});

describe('a file that changes while it is open', () => {
  const old = 'error 1\nfine\nerror 2\n';

  // Name, change, all lines afterwards, and the answer to `extend`. `truncated` stands for every
  // case in which the old lines no longer hold, even when the file has become longer. Cutting at 8
  // bytes leaves exactly `error 1` and its line feed; an appended line counts without one.
  it.each<[string, (path: string) => void, string[], ExtendReply]>([
    [
      'appended to',
      (path) => appendFileSync(path, 'error 3'),
      ['error 1', 'fine', 'error 2', 'error 3'],
      { grew: true, truncated: false, addedLines: 1, lineCount: 4 },
    ],
    ['truncated', (path) => truncateSync(path, 8), ['error 1'], { grew: false, truncated: true }],
    [
      'rewritten in place, longer',
      (path) => writeFileSync(path, `new\n${old}`),
      ['new', 'error 1', 'fine', 'error 2'],
      { grew: false, truncated: true },
    ],
    [
      'rotated',
      (path) => {
        renameSync(path, `${path}.1`);
        writeFileSync(path, `${old}and more\n`);
      },
      ['error 1', 'fine', 'error 2', 'and more'],
      { grew: false, truncated: true },
    ],
    [
      'saved by another program under its name',
      (path) => {
        // FINE is as long as fine, so the new file has the same 21 bytes and its size gives
        // nothing away.
        writeFileSync(`${path}~`, old.replace('fine', 'FINE'));
        replaceAsOthersDo(`${path}~`, path);
      },
      ['error 1', 'FINE', 'error 2'],
      { grew: false, truncated: true },
    ],
  ])('%s', async (_, change, lines, extension) => {
    const test = testFiles();
    const page = test.window();
    const path = test.write('a.log', old);
    await page.reopen(path);
    await page.bigfile.filter(path, 'error');
    change(path);
    expect(await page.bigfile.extend(path)).toMatchObject(extension);
    // The filter outlives growth, since the line numbers it found still hold. When the file is
    // another one they mean nothing, so the window is back at the whole file and is told with
    // `bigfile:replaced`.
    expect((await page.bigfile.lineCount(path)).filtered).toBe(!extension.truncated);
    expect(test.pushes.some(({ channel }) => channel === 'bigfile:replaced')).toBe(extension.truncated);

    await page.reopen(path);
    // An empty query shows the whole file, so that the next read gives every line and not just the
    // matches.
    await page.bigfile.filter(path, '');
    expect((await page.bigfile.readLines(path, 0, 10)).lines).toEqual(lines);
    expect((await page.bigfile.search(path, lines.at(-1)!)).hits).toHaveLength(1);
    expect(test.pushes.at(-1)).toMatchObject({
      channel: 'bigfile:index-done',
      payload: { lines: lines.length },
    });
  });

  it('never shows what a scan found in one file on the lines of another', async () => {
    const test = testFiles();
    const page = test.window();
    const path = test.write('a.log', old);
    await page.reopen(path);
    writeFileSync(`${path}~`, `error 0\n${old}`);
    replaceAsOthersDo(`${path}~`, path);
    expect((await page.bigfile.readLines(path, 0, 1)).lines).toEqual(['error 1']);
    expect(await page.bigfile.filter(path, 'error')).toMatchObject({ active: false, error: /重新读取/ });
    expect((await page.bigfile.search(path, 'error')).error).toMatch(/重新读取/);
  });

  it.each<[string, (page: KoviReader, path: string) => Promise<unknown>]>([
    ['filter', ({ bigfile }, path) => bigfile.filter(path, 'error')],
    ['search', ({ bigfile }, path) => bigfile.search(path, 'error')],
    ['scan', ({ bigfile }, path) => bigfile.scanAll(path, 'error', { jobId: '1' })],
    ['extract', ({ bigfile }, path) => bigfile.extract(path, 'error')],
    ['sort', ({ table }, path) => table.sort(path, 0, 'asc', ' ', 0)],
  ])('is known to every window as far as a %s has read it', async (_, work) => {
    const test = testFiles();
    const [one, two] = [test.window(), test.window()];
    // The file ends in the middle of a line. What is appended makes `err` into `error 3` and adds
    // `error 4`: still four lines before, five after, and 16 bytes more than `old`.
    const path = test.write('a.log', `${old}err`);
    for (const page of [one, two]) await page.reopen(path);
    // The pushes of the two opens would otherwise be counted among those that the work causes.
    test.pushes.length = 0;
    appendFileSync(path, 'or 3\nerror 4\n');
    expect(JSON.stringify(await work(one, path))).toMatch(/"(matched|total)":[45]|"line":4/);
    const told = test.pushes.filter(({ channel }) => channel === 'bigfile:index-done');
    const news = { lines: 5, bytes: old.length + 16 };
    // Exactly one push for each window, including the one that asked for nothing.
    expect(told).toMatchObject([one, two].map(({ page }) => ({ page, payload: news })));
    expect(await two.bigfile.readLines(path, 3, 9)).toMatchObject({ lines: ['error 3', 'error 4'] });
  });

  it('is no other one while a line is being appended, which moves its time before its size', async () => {
    const test = testFiles();
    const page = test.window();
    const path = test.write('a.log', old);
    await page.reopen(path);
    // The time moves at once and the text follows 4 ms later. Work that starts in between sees a
    // new time with the old size and must not take the file for another one.
    const append = () => {
      const soon = new Date(Date.now() + 1000);
      utimesSync(path, soon, soon);
      setTimeout(() => appendFileSync(path, 'error 3\n'), 4);
    };
    append();
    expect(await page.bigfile.search(path, 'error')).toMatchObject({ hits: { length: 3 }, error: null });
    // Takes up the first appended line if the search has not, so that the next `extend` has
    // exactly one to report.
    await page.bigfile.extend(path);
    append();
    expect(await page.bigfile.extend(path)).toMatchObject({ grew: true, addedLines: 1 });
  });

  it('is no other one for whoever is about to write, whenever something is appended', async () => {
    const test = testFiles();
    const path = test.write('a.log', old);
    await test.window().reopen(path);
    const session = test.files.registry.sessionFor(path);
    for (let n = 0; n < 600; n++) {
      const fate = session.fateToWrite();
      // The check is already running. Waiting 0 to 29 turns of the event loop, 20 rounds for each
      // number, lets the append fall at different points of it. Whether the check still sees the
      // new line decides between `same` and `grown`; both are right.
      for (let turns = n % 30; turns > 0; turns--) await nextTurn();
      appendFileSync(path, 'error 3\n');
      expect(['same', 'grown']).toContain(await fate);
      session.extend();
    }
  });

  it('stays another one, whatever comes to stand there later', async () => {
    const test = testFiles();
    const page = test.window();
    const path = test.write('a.log', `one\ntwo\n${'-'.repeat(5000)}\n`);
    await page.reopen(path);
    // The same size and the same long tail, but a line feed has become a space. The append further
    // down then makes the file longer, which looks like plain growth. The session has to remember
    // that it was replaced until the file is opened again.
    writeFileSync(path, `one two\n${'-'.repeat(5000)}\n`);
    expect(await page.bigfile.extend(path)).toMatchObject({ truncated: true });
    appendFileSync(path, 'more\n');
    expect(await page.bigfile.extend(path)).toMatchObject({ truncated: true });
    await page.reopen(path);
    expect(await page.bigfile.lineCount(path)).toMatchObject({ count: 3 });
  });

  // On Windows it is gone once it is closed.
  it.skipIf(isWindows)('can still be read when it is gone, and can not be reloaded', async () => {
    const test = testFiles();
    const page = test.window();
    const path = test.write('a.log', old);
    await page.reopen(path);
    // The name is gone, but the system keeps the content for as long as the file is open. A reload
    // needs the name and fails, and this failure must leave the open file in place.
    rmSync(path);
    expect(await page.reload(path)).toEqual({ error: '文件已不在原位置' });
    expect((await page.bigfile.readLines(path, 1, 1)).lines).toEqual(['fine']);
  });
});

describe('windows on one file', () => {
  it('filter it each for itself and read through their own rows', async () => {
    const test = testFiles();
    const [one, two] = [test.window(), test.window()];
    const path = test.write('a.log', numbered(50));
    await one.reopen(path);
    await two.reopen(path);
    // Five lines end in 3, and with 10 and 42 the rows are 3, 10, 13, 23, 33, 42 and 43. Each
    // takes four bytes in a `Uint32Array`, hence 28.
    expect(
      await one.bigfile.filter(path, { text: '3$|10$|42$', mode: 'regex', ignoreCase: false }),
    ).toMatchObject({
      active: true,
      matched: 7,
      total: 50,
      memoryBytes: 28,
    });
    await two.bigfile.filter(path, 'line 7');
    expect(await one.bigfile.readLines(path, 1, 3)).toEqual({
      lines: ['line 10', 'line 13', 'line 23'],
      originalLineNumbers: [10, 13, 23],
    });
    const rowOf = async (line: number) => (await one.bigfile.toFilteredIndex(path, line)).filteredIndex;
    expect([await rowOf(10), await rowOf(11), await rowOf(0), await rowOf(49)]).toEqual([1, 2, 0, 7]);
    expect(await one.bigfile.toOriginalLine(path, 7)).toEqual({ originalLine: -1 });
    expect(await two.bigfile.lineCount(path)).toEqual({ count: 1, exact: true, filtered: true, total: 50 });

    // A query that can't be compiled leaves the seven rows in force; total 0 comes with the error.
    const refused = await one.bigfile.filter(path, { text: '[a-', mode: 'regex', ignoreCase: false });
    expect(refused).toMatchObject({ active: true, matched: 7, total: 0, error: expect.any(String) });
    await one.bigfile.filter(path, '');
    expect(await one.bigfile.toFilteredIndex(path, 11)).toEqual({ filteredIndex: 11 });
    expect((await two.bigfile.lineCount(path)).count).toBe(1);
  });

  it('get the last filter that was asked for, and old rows until then', async () => {
    const test = testFiles();
    const page = test.window();
    const path = test.write('a.log', numbered(100_000));
    await page.reopen(path);
    await page.bigfile.filter(path, 'line 99999');
    // Would match 10,000 lines by itself. It is overtaken before it ends, so it waits for the
    // later filter and answers with that one's 11 rows: 1234 and 12340 to 12349.
    const slow = page.bigfile.filter(path, { text: '.*7$', mode: 'regex', ignoreCase: false });
    const last = page.bigfile.filter(path, 'line 1234');
    // Read while both filters are under way, so the rows of the first one still serve.
    expect((await page.bigfile.readLines(path, 0, 5)).lines).toEqual(['line 99999']);
    expect((await last).matched).toBe(11);
    expect((await slow).matched).toBe(11);
    expect((await page.bigfile.lineCount(path)).count).toBe(11);
  });

  it('share its encoding, and hear of a change', async () => {
    const test = testFiles();
    const [one, two] = [test.window(), test.window()];
    const path = test.write('a.txt', Buffer.from('b4baccec0a', 'hex'));
    await one.reopen(path);
    await two.reopen(path);
    test.pushes.length = 0;
    // GBK is what was guessed already. Choosing it changes nothing, not even the confidence, and
    // no window is told.
    expect(await one.encoding.set(path, 'gbk')).toMatchObject({
      changed: false,
      encoding: { confidence: 'guess' },
    });
    expect(await one.encoding.set(path, 'utf-16le')).toEqual({
      error: 'UTF-16 LE：换行为双字节，现有行索引按单字节换行建立，对它不成立',
    });
    expect(test.pushes).toEqual([]);
    // A line feed is the same single byte in both encodings, so the index stays valid and just the
    // texts are read otherwise.
    expect(await one.encoding.set(path, 'latin1')).toMatchObject({ changed: true, indexRebuilt: false });
    expect(test.pushes.map(({ page, payload }) => [page, payload.encoding.confidence])).toEqual([
      [one.page, 'user'],
      [two.page, 'user'],
    ]);
    expect((await two.bigfile.readLines(path, 0, 1)).lines).toEqual(['´ºÌì']);

    // The first screen is read as the rows behind it, whatever comes between its reading and the answer.
    const opening = one.reopen(path);
    void two.encoding.set(path, 'gbk');
    expect(await opening).toMatchObject({ firstLines: ['春天'], rows: { reading: { encoding: 'gbk' } } });
    await two.encoding.set(path, 'latin1');

    test.files.registry.rebuildSession(path, { keepEncoding: true });
    expect(await two.encoding.info(path)).toMatchObject({ id: 'latin1', confidence: 'user' });
    // A reload drops the encoding that was chosen and guesses anew, for the other window as well,
    // while `keepEncoding` above has kept it.
    await one.reload(path);
    expect(await two.encoding.info(path)).toMatchObject({ id: 'gbk', confidence: 'guess' });
  });

  it('hold a file open between them, each what it shows and what is on its way there', async () => {
    const test = testFiles();
    const { registry, releaseFilesOf } = test.files;
    const [one, two] = [test.window(), test.window()];
    const [a, b, c, picture] = ['a.txt', 'b.txt', 'c.txt', 'a.png'].map((name) => test.write(name, 'text'));
    const open = () => [a, b, c].filter((path) => registry.isOpen(path!));
    const show = async (page: typeof one, path: string | undefined) => {
      await page.reopen(path!);
      await page.fileShown(path!);
    };
    await show(one, a);
    test.pick(b!);
    await one.openFile();
    // This was on its way when the other one was chosen in the dialog.
    await one.fileShown(a!);
    // A window holds what it shows and the latest file on its way. Opening c lets go of b, which
    // was never shown, and a stays until c is reported as shown.
    expect(open()).toEqual([a, b]);
    // Chosen before the other one was there.
    await one.reopen(c!);
    expect(open()).toEqual([a, c]);
    await one.fileShown(c!);
    expect(open()).toEqual([c]);
    expect(await one.bigfile.readLines(a!, 0, 1)).toMatchObject({ error: '文件尚未打开或已关闭' });

    await show(two, c);
    await show(one, picture);
    expect(open(), 'in the other window').toEqual([c]);
    // A hold that belongs to no window. It keeps c open after the second window has let go of
    // everything, until it is released itself.
    const comparison = registry.hold(c!, () => {});
    await two.reopen(b!);
    releaseFilesOf(two.page);
    expect(open(), 'in a comparison').toEqual([c]);
    comparison.release();
    await show(one, a);
    await one.fileShown(null);
    expect(open(), 'under a text without a path').toEqual([]);
    await show(one, a);
    // An open that is answered after its window has ended must not leave a file held, since nobody
    // would release it.
    test.dead.add(one.page);
    test.ctx.records.end(one.page);
    await one.reopen(b!);
    expect(open(), 'after the windows').toEqual([]);
  });

  // Name, change, what the others are told, and whether the lines are other ones. The window that
  // reloads gets its news as the answer, so the push goes to the second window and the same
  // payload to the comparison.
  it.each<[string, (path: string) => void, object[], boolean?]>([
    ['the same file', () => {}, []],
    ['a file that has grown', (path) => appendFileSync(path, 'error 3\n'), []],
    ['a file that was only touched', (path) => utimesSync(path, 1, 1), [{ linesMoved: false }]],
    ['another file', (path) => writeFileSync(path, 'all is fine\nerror 9\n'), [{ linesMoved: true }], true],
  ])('when one of them reloads %s', async (_, change, news, isAnother = false) => {
    const test = testFiles();
    const [one, two] = [test.window(), test.window()];
    const path = test.write('a.log', 'error 1\nfine\nerror 2\n');
    for (const page of [one, two]) {
      await page.reopen(path);
      await page.bigfile.filter(path, 'error');
    }
    const onReplaced = vi.fn();
    const comparison = test.files.registry.hold(path, onReplaced);
    change(path);
    await one.reload(path);
    const told = test.pushes.filter(({ channel }) => channel === 'bigfile:replaced');
    expect(told).toMatchObject(news.map((payload) => ({ page: two.page, payload })));
    expect(onReplaced.mock.calls).toEqual(news.map((each) => [each]));
    expect((await two.bigfile.lineCount(path)).filtered).toBe(!isAnother);
    expect((await two.bigfile.readLines(path, 1, 1)).lines).toEqual([isAnother ? 'error 9' : 'error 2']);
    expect(comparison.session.readLine(0)).toBe(isAnother ? 'all is fine' : 'error 1');
  });

  // On Windows it is gone once it is closed.
  it.skipIf(isWindows)('go on with it when it goes just while one of them reads it again', async () => {
    let goes = false;
    const test = testFiles({
      read: (async (...args: Parameters<typeof readAsync>) => {
        // `path` is declared further down. This line may touch it because `goes` stays false until
        // the file has been written and opened.
        if (goes) rmSync(path);
        return readAsync(...args);
      }) as typeof readAsync,
    });
    const [one, two] = [test.window(), test.window()];
    const path = test.write('a.txt', 'old\n');
    const [{ rows }] = (await Promise.all([one.reopen(path), two.reopen(path)])) as [IndexedOpen, unknown];
    goes = true;
    expect(await two.reload(path)).toEqual({ error: '文件已不在原位置' });
    goes = false;
    // Asks by the name of the rows from the first open: the failed reload must not have made them
    // other rows.
    expect(await one.bigfile.readLines(path, 0, 9, nameOf(rows))).toMatchObject({ lines: ['old'] });
    test.write('a.txt', 'new\nlines\n');
    expect(await two.reload(path)).toMatchObject({ firstLines: ['new', 'lines'] });
    expect(await one.bigfile.lineCount(path)).toMatchObject({ count: 2, exact: true });
  });

  it('when one of them reloads a file whose lines have moved between the parts that are compared', async () => {
    const test = testFiles();
    const [one, two] = [test.window(), test.window()];
    const lines = Array.from({ length: 100_000 }, (_, n) => `line ${n % 10}`);
    const path = test.write('a.log', lines.join('\n'));
    for (const page of [one, two]) await page.reopen(path);
    await two.bigfile.filter(path, 'line 9');
    // A space has become a line end.
    writeFileSync(path, lines.with(8000, 'line\n0').join('\n'));
    await one.reload(path);
    const told = () =>
      test.pushes.findLast(({ channel, page }) => channel === 'bigfile:replaced' && page === two.page);
    await expect.poll(told).toMatchObject({ payload: { linesMoved: true, rows: { query: null } } });
    expect((await two.bigfile.readLines(path, 8001, 1)).lines).toEqual(['0']);
  });
});

it('reads any line of a large file at once or as soon as the index knows it', async () => {
  const test = testFiles();
  const page = test.window();
  const line = 'x'.repeat(99);
  const count = 400_000;
  const path = test.write('big.log', `${`${line}\n`.repeat(count - 1)}the end`);
  // The precision of −2 allows the estimate to be off by less than 50 lines.
  expect(((await page.reopen(path)) as IndexedOpen).estimatedLines).toBeCloseTo(count, -2);
  expect(test.pushes.some(({ channel }) => channel === 'bigfile:index-done')).toBe(false);
  expect((await page.bigfile.readLines(path, count - 1, 5)).lines).toEqual(['the end']);
  // 5000 of these lines are about 500 kB and would fit into a reply by size. It is the limit on
  // the number of lines that ends it at 2000.
  expect((await page.bigfile.readLines(path, 0, 5000)).lines).toHaveLength(2000);
  expect(await page.bigfile.lineCount(path)).toMatchObject({ count, exact: true });

  // The last line had no line feed. The first character appended ends it, so that exactly 200,000
  // lines are added.
  appendFileSync(path, `\n${`${line}\n`.repeat(200_000)}`);
  const extension = { grew: true, addedLines: 200_000, lineCount: count + 200_000 };
  expect(await page.bigfile.extend(path)).toMatchObject(extension);
});

it('cuts an answer that is too long, and never between the halves of a line that can be sent', async () => {
  const test = testFiles();
  const page = test.window();
  const lines = [1, 1, 5, 1, 1].map((megabytes, i) => `${i}`.repeat(megabytes * 1024 * 1024));
  const path = test.write('long.json', lines.join('\n'));
  await page.reopen(path);
  // The pattern matches every line. The rows are the same in both rounds, but the first reads a
  // stretch of the file and the second a list of single lines.
  for (const filter of ['', { text: '^\\d', mode: 'regex', ignoreCase: false } as const]) {
    await page.bigfile.filter(path, filter);
    const read: string[] = [];
    // Each reply must bring at least one line, or the loop would stand still. A reply is made from
    // 1 MiB, so the line of 5 MiB comes alone and whole, and `cut` is set as long as lines are
    // left after it.
    for (let at = 0; at < lines.length; ) {
      const reply = await page.bigfile.readLines(path, at, lines.length - at);
      expect(reply.cut ?? false).toBe(at + reply.lines.length < lines.length);
      at += reply.lines.length;
      read.push(...reply.lines);
    }
    expect(read.map((text) => text.length)).toEqual(lines.map((text) => text.length));
  }
});
