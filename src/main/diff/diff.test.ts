/*
 * Runs comparisons from end to end: real files are written, a window opens a pair of them, and the
 * answers and pushes that it gets are checked. Opening answers only how a pair is compared; the
 * result or the failure is pushed later, so a test waits for it with `nextEnd`, or with
 * `compared`, which opens the pair and hands back the answer, the summary and the rows together.
 * `startDiff` is a mock around the real comparison, which lets tests count the work, hold it up or
 * change a file in the middle of it. The groups go from plain lines through JSON, differences that
 * count as no change, tables and books to finding text in a result.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { zip } from '../../../test/zip.ts';
import { inFolderTurn } from '../../bigfile/disk-turns.ts';
import { NO_FILE } from '../../bigfile/opened-file.ts';
import { isWindows, replaceAsOthersDo } from '../../bigfile/test-system.ts';
import type { DiffRow, DiffSummary } from '../../bridge/families/diff.ts';
import { MAX_ALIGN_LINES } from '../../core/diff/alignment-limits.ts';
import { compared, nextEnd, testDiffs } from './test-support.ts';

/**
 * Puts a row into one string: status, line in A, line in B, text. B's text is preferred, so A's
 * appears just where B has no line; an equal row of files with different line ends therefore shows
 * B's "\r".
 */
const shown = (rows: readonly DiffRow[]) =>
  rows.map(
    ({ status, aLine, bLine, aText, bText }) => `${status} ${aLine ?? '-'} ${bLine ?? '-'} ${bText ?? aText}`,
  );

describe('comparing two files', () => {
  it('shows every line of both beside each other', async () => {
    const files = testDiffs();
    const window = files.window();
    const a = files.write('a.txt', 'one\ntwo words here\nthree\nfour\n');
    // Differs from A in its line ends too, and has none after its last line. Neither makes a row
    // count as changed: "one" and "four" stay equal.
    const b = files.write('b.txt', 'one\r\ntwo words there\r\nfour\r\nfive');
    const { opened, summary, rows } = await compared(files, window, [a, b]);
    expect(opened).toEqual({ ok: true, pathA: a, pathB: b, mode: 'text', modes: ['text'] });
    expect(shown(rows)).toEqual([
      'equal 1 1 one\r',
      'changed 2 2 two words there\r',
      'removed 3 - three',
      'equal 4 3 four\r',
      'added - 4 five',
    ]);
    expect(summary).toMatchObject({
      mode: 'text',
      stats: { equal: 2, changed: 1, removed: 1, added: 1, changedCells: 0 },
      total: 5,
      truncated: false,
      coarse: false,
      encodingA: { id: 'utf8' },
    });
    // Each hunk is its first and last row, counted from 0 and both included. The changed row 1 and
    // the removed row 2 touch and make one hunk, [1, 2]; the added row 4 stands alone as [4, 4].
    expect((await window.diff.hunks(a, b)).hunks).toEqual([
      [1, 2],
      [4, 4],
    ]);
    expect((await window.diff.statuses(a, b)).statuses).toEqual(rows.map(({ status }) => status));
  });

  it('compares what is on the disk now when it is asked again, and keeps the chosen encoding', async () => {
    const files = testDiffs();
    const window = files.window();
    const a = files.write('a.txt', 'one\ntwo\n');
    const b = files.write('b.txt', 'one\nzwei\n');
    const { summary } = await compared(files, window, [a, b]);
    expect(summary.stats.changed).toBe(1);
    // Nothing has changed on the disk, so the result at hand is told once more. The count of calls
    // below proves that no second comparison ran, and that no trial as JSON was made for these
    // texts either.
    expect((await compared(files, window, [a, b])).summary).toEqual(summary);
    expect(files.startDiff).toHaveBeenCalledTimes(1);

    // Reading a file in another encoding sets off a new comparison by itself, so an end arrives
    // without another `open`.
    await window.encoding.set(b, 'latin1');
    expect(await nextEnd(files, window)).toMatchObject({ encodingB: { id: 'latin1' } });
    // Puts another file in the place of B. It now has the same lines as A, so both rows are equal,
    // and the encoding chosen for the path must outlive the exchange.
    replaceAsOthersDo(files.write('new.txt', 'one\ntwo\n'), b);
    const again = await compared(files, window, [a, b]);
    expect(again.summary).toMatchObject({ stats: { equal: 2, changed: 0 }, encodingB: { id: 'latin1' } });
    // This time the file is written over in place. A has a third line that B lacks, which makes
    // one removed row.
    writeFileSync(a, 'one\ntwo\nthree\n');
    expect((await compared(files, window, [a, b])).summary.stats).toMatchObject({ equal: 2, removed: 1 });
  });

  it('tells of a change until it is compared, and not of one that is being taken up', async () => {
    const test = testDiffs();
    const window = test.window();
    const [pathA, pathB] = [test.write('a.txt', 'one'), test.write('b.txt', 'two')] as const;
    await compared(test, window, [pathA, pathB]);
    // Asks the comparison directly, in place of the timer that polls it, so the test decides when
    // the disk is looked at.
    const changes = () => test.comparisons.comparisonOf(window.page, { pathA, pathB }).changedFiles();
    test.write('b.txt', 'three');
    expect(await changes()).toEqual([{ path: pathB, reason: 'changed' }]);
    test.write('b.txt', 'fourth');
    // Not awaited yet: the question below must fall into the time when the pair is being opened. A
    // change found then is answered with nothing, since the opening takes it up itself.
    const opening = compared(test, window, [pathA, pathB]);
    await Promise.resolve();
    expect(await changes()).toEqual([]);
    expect((await opening).rows[0]).toMatchObject({ bText: 'fourth' });
    // The new comparison has noted the versions that it read, so "fourth" is no news any more.
    expect(await changes()).toEqual([]);
  });

  it('gives no result of a file that is written over while it is compared', async () => {
    const files = testDiffs();
    const window = files.window();
    const [a, b] = [files.write('a.txt', 'one\ntwo\n'), files.write('b.txt', 'one\ntwo\n')];
    // Keeps the real comparison, so the replacement for one call can still run it and only add the
    // write.
    const compare = files.startDiff.getMockImplementation()!;
    files.startDiff.mockImplementationOnce((job, onProgress) => {
      const { result, end } = compare(job, onProgress);
      // `finally` writes before the result is passed on, so the change falls between the end of
      // the work and the check for replaced files. The new text has 8 bytes like the old one, so
      // the size alone would not give it away.
      return { result: result.finally(() => writeFileSync(b, 'six\nten\n')), end };
    });
    await window.diff.open(a, b);
    expect(await nextEnd(files, window)).toMatchObject({ message: '文件在对比时被其他程序改动，请重新对比' });
  });

  it('compares again in every window when one reads a file anew, and outlives the windows of the others', async () => {
    const files = testDiffs();
    const [one, other] = [files.window(), files.window()];
    const a = files.write('a.txt', 'one\n');
    const b = files.write('b.txt', 'two\n');
    await compared(files, one, [a, b]);
    // The second window compares the same files with their sides exchanged, which makes it a
    // comparison of its own.
    await compared(files, other, [b, a]);
    writeFileSync(b, 'one\n');
    // One reading anew is announced to all comparisons that have this path on either side, so both
    // windows get a new end though neither asked for one.
    files.files.registry.rebuildSession(b);
    for (const window of [one, other]) {
      expect(((await nextEnd(files, window)) as DiffSummary).stats.equal).toBe(1);
    }
    await one.diff.close(a, b);
    // Closing has dropped the pair for this window, so the request fails and is answered with no
    // rows and the reason. The other window still gets its row.
    expect(await one.diff.readRows(a, b, 0, 1)).toEqual({
      rows: [],
      total: 0,
      ready: false,
      error: '对比视图不存在，请先发起对比',
    });
    expect((await other.diff.readRows(b, a, 0, 1)).rows).toHaveLength(1);
    files.comparisons.close(other.page);
    // With the last comparison gone nobody holds the file any more. A hold that was left over
    // would keep it open.
    expect(files.files.registry.isOpen(a)).toBe(false);
  });

  it('tells only of what was asked for last, and of a cancel at once', async () => {
    const files = testDiffs();
    const window = files.window();
    const a = files.write('a.txt', 'A b\n');
    const b = files.write('b.txt', 'ab\n');
    await window.diff.open(a, b);
    // Asked before the end of the first comparison is read. Each change of the rule drops the work
    // before it, so of three comparisons just the last, with "case", is told. "A b" and "ab" still
    // differ there by the blank, hence one changed row.
    expect(await window.diff.reconfigure(a, b, { ignore: 'whitespace' })).toEqual({
      ok: true,
      changed: true,
    });
    expect(await window.diff.reconfigure(a, b, { ignore: 'case' })).toEqual({ ok: true, changed: true });
    expect(await nextEnd(files, window)).toMatchObject({ ignore: 'case', stats: { changed: 1 } });
    // The rule is in force already. No comparison starts, and the result stays.
    expect(await window.diff.reconfigure(a, b, { ignore: 'case' })).toEqual({ ok: true, changed: false });
    expect(await window.diff.reconfigure(a, b, { mode: 'json' })).toEqual({
      error: '这一对文件不支持「json」对比',
    });

    // The result is there and nothing is under way, so there is nothing to cancel. After the next
    // change of the rule there is, and the cancel is told as an end of its own.
    expect((await window.diff.cancel(a, b)).ok).toBe(false);
    await window.diff.reconfigure(a, b, { ignore: 'none' });
    expect((await window.diff.cancel(a, b)).ok).toBe(true);
    expect(await nextEnd(files, window)).toMatchObject({ message: '对比已取消', cancelled: true });
    expect(await window.diff.summary(a, b)).toEqual({ ready: false });
    // `nextEnd` has taken the one result for "case" out of the pushes. One that is left here would
    // come from work that was replaced or cancelled.
    expect(files.pushes.filter(({ channel }) => channel === 'diff:done')).toEqual([]);
  });

  it('goes on as it was chosen when its sides are exchanged', async () => {
    const files = testDiffs();
    const window = files.window();
    const a = files.write('a.json', '{"a":"É"}');
    const b = files.write('b.json', '{"a":"é"}');
    await compared(files, window, [a, b]);
    await window.encoding.set(a, 'latin1');
    await nextEnd(files, window);
    await window.diff.reconfigure(a, b, { mode: 'text', ignore: 'whitespace' });
    await nextEnd(files, window);
    // The new pair is opened before the old one is closed, and the order matters: the new
    // comparison takes its settings and encodings from the old one, which must still be there when
    // it is made.
    const opening = window.diff.open(b, a);
    await window.diff.close(a, b);
    expect(await opening).toMatchObject({ ok: true });
    // The encoding belongs to the file and not to the side: latin1 was chosen for `a`, which is B
    // now. The mode and the rule are taken over as they were.
    expect(await nextEnd(files, window)).toMatchObject({
      ...{ mode: 'text', ignore: 'whitespace', encodingA: { id: 'utf8' }, encodingB: { id: 'latin1' } },
    });
  });

  it('can be cancelled while it finds out what the files are', async () => {
    const files = testDiffs();
    const window = files.window();
    const end = vi.fn();
    // Stands in for the trial that finds out whether both files are JSON. Its result never comes,
    // so the opening hangs until it is cancelled.
    files.startDiff.mockReturnValueOnce({ result: new Promise(() => {}), end });
    const [a, b] = [files.write('a.json', '{}'), files.write('b.json', '{}')];
    const opening = window.diff.open(a, b);
    // Waits until the trial runs. A cancel before that would not show that its thread is ended.
    await expect.poll(() => files.startDiff).toHaveBeenCalled();
    expect((await window.diff.cancel(a, b)).ok).toBe(true);
    expect(end).toHaveBeenCalled();
    expect(await nextEnd(files, window)).toMatchObject({ cancelled: true });
    // The page gets two things: the push that the comparison was cancelled, and the failed answer
    // to its `open`. A pair whose first opening fails is dropped, so its files are let go.
    expect(await opening).toEqual({ error: '对比已取消' });
    expect(files.files.registry.isOpen(a)).toBe(false);
  });

  it('can be cancelled while a disk hangs, and holds no file once that is back', async () => {
    const files = testDiffs();
    const window = files.window();
    const [a, b] = [files.write('a.txt', ''), files.write('b.txt', '')];
    let comeBack!: () => void;
    // Takes the turn of the folder and keeps it until `comeBack` is called. Opening the files has
    // to wait behind it, as behind a disk that doesn't answer.
    void inFolderTurn(a, () => new Promise<void>((back) => (comeBack = back)));
    const opening = window.diff.open(a, b);
    // Asked again and again, because a cancel finds nothing to stop until the opening is under
    // way.
    await expect.poll(() => window.diff.cancel(a, b)).toMatchObject({ ok: true });
    expect(await opening).toEqual({ error: '对比已取消' });
    // Set before the disk comes back, so that both calls are seen. Opening the files can't be
    // broken off: it goes on unheard, holds both and must then release them. Waiting for the two
    // calls first keeps the last check from passing before anything was held.
    const hold = vi.spyOn(files.files.registry, 'hold');
    comeBack();
    await expect.poll(() => hold).toHaveBeenCalledTimes(2);
    await expect.poll(() => [a, b].filter(files.files.registry.isOpen)).toEqual([]);
  });

  // The first four pairs are refused by what they are, before a file is opened. In the last one A
  // can be opened and B can't, and A must not stay held.
  it.each([
    ['a.txt', 'a.txt', '两个文件相同，无法对比'],
    ['a.pdf', 'b.txt', 'PDF 是固定版式：没有可逐行对齐的行/段，暂不支持对比'],
    ['a.png', 'b.png', '图片没有可逐行对齐的行/段，暂不支持对比'],
    ['a.epub', 'b.txt', 'EPUB / Word 目前只能与另一份 EPUB / Word 对比'],
    ['a.txt', 'missing.txt', 'a.txt-missing：文件已不在原位置'],
  ])('%s with %s: %s', async (nameA, nameB, error) => {
    const files = testDiffs();
    const a = files.write(nameA, '');
    // Hangs "-missing" on the path of A and writes nothing there, which is why the expected
    // message names "a.txt-missing".
    const b = nameB === 'missing.txt' ? `${a}-missing` : files.write(nameB, '');
    expect(await files.window().diff.open(a, b)).toEqual({ error });
    expect(files.files.registry.isOpen(a)).toBe(false);
  });

  it('sends no more of long lines than can be shown, and the rest when asked for one row', async () => {
    const files = testDiffs();
    const window = files.window();
    const line = 'x'.repeat(60_000);
    // 100 rows of 60,000 characters would be 6 million for A alone. Asked for together, each text
    // is cut to 10,000 and marked as cut; row 0 asked for alone comes whole and without the mark.
    const a = files.write('a.txt', `${line}\n`.repeat(100));
    const b = files.write('b.txt', `${line}\n`.repeat(99));
    const { rows } = await compared(files, window, [a, b]);
    expect(rows).toHaveLength(100);
    expect(rows[0]).toMatchObject({ aText: 'x'.repeat(10_000), aCut: true, bCut: true });
    const { rows: alone } = await window.diff.readRows(a, b, 0, 1);
    expect(alone[0]).toMatchObject({ aText: line });
    expect(alone[0]).not.toHaveProperty('aCut');
  });
});

describe('comparing JSON', () => {
  it('finds one change however both files are written, and folds both sides', async () => {
    const files = testDiffs();
    const window = files.window();
    // Neither name ends in .json: what the files hold decides. They differ in layout and in the
    // order of members, but in one value only, 1.0 against 1.1.
    const a = files.write('a.lock', '{"name":"x","packages":{"b":{"version":"1.0"},"a":[1,2]}}');
    const b = files.write(
      'b.txt',
      JSON.stringify({ packages: { a: [1, 2], b: { version: '1.1' } }, name: 'x' }, null, 4),
    );
    const { opened, summary, rows } = await compared(files, window, [a, b]);
    expect(opened.modes).toEqual(['json', 'text']);
    // The four values are "x", "1.0", 1 and 2; objects and lists don't count as values.
    expect(summary).toMatchObject({ mode: 'json', json: { valuesA: 4, valuesB: 4 }, stats: { changed: 1 } });
    // The rows are laid out anew, with two blanks a level though B is written with four, and in
    // the order of A, where "name" comes first. So "packages" is row 2.
    expect(rows[2]).toMatchObject({
      bText: '  "packages": {',
      jsonNode: { key: '/packages', side: 'a', depth: 1 },
    });
    // "packages" opens in row 2 and closes in row 10. Folding hides what lies between, rows 3 to
    // 9, which are 7 rows with the changed version among them.
    expect(await window.diff.jsonFold(a, b, { key: '/packages', side: 'a' })).toEqual({
      key: '/packages',
      ranges: [[3, 9]],
      hidden: 7,
      changed: 1,
      added: 0,
      removed: 0,
    });
    // The value of "name" is a plain string with nothing inside to hide.
    expect(await window.diff.jsonFold(a, b, { key: '/name', side: 'a' })).toEqual({
      error: '这个节点不能折叠',
    });

    await window.diff.reconfigure(a, b, { mode: 'text', ignore: 'case' });
    // A is a single line and B has twelve. A total of 12 means that A's line shares a row with one
    // of B's.
    expect(await nextEnd(files, window)).toMatchObject({ mode: 'text', modeOverride: 'text', total: 12 });
    // The rule's control is gone with the lines.
    await window.diff.reconfigure(a, b, { mode: 'json' });
    // The rule "case" was set for the lines. Going back to JSON resets it to "none", as it would
    // otherwise act unseen.
    expect(await nextEnd(files, window)).toMatchObject({ mode: 'json', ignore: 'none' });
    writeFileSync(a, 'no JSON');
    await window.diff.reconfigure(a, b, { mode: 'auto' });
    await nextEnd(files, window);
    // The modes are found out anew when a file has changed. A is no JSON now, so that mode is no
    // longer offered.
    expect((await compared(files, window, [a, b])).opened.modes).toEqual(['text']);
  });
});

it('takes no member of JSON for changed since another one stands behind it', async () => {
  const files = testDiffs();
  const pair = [
    files.write('a.json', '{"a":[1],"b":"x"}'),
    files.write('b.json', '{"a":[1,2],"b":"x","c":3}'),
  ] as const;
  const { rows } = await compared(files, files.window(), pair);
  // In A the 1 and the "x" are the last of their kind and have no comma; in B something follows
  // and they have one. The comma alone makes no change, so just the 2 and the member "c" are
  // added.
  expect(shown(rows)).toEqual([
    'equal 1 1 {',
    'equal 2 2   "a": [',
    'equal 3 3     1,',
    'added - 4     2',
    'equal 4 5   ],',
    'equal 5 6   "b": "x",',
    'added - 7   "c": 3',
    'equal 6 8 }',
  ]);
});

describe('what the files differ in beside their changes', () => {
  // Each case gives the name, both contents, what is passed over and the number of changed rows.
  // What is passed over names differences that change no row, such as 2.0 against 2 in a table. In
  // the cases with a changed row that list is empty.
  it.each<[string, string | Buffer, string | Buffer, readonly string[], number]>([
    ['a.txt', 'a\nb\n', 'a\nb\n', [], 0],
    ['a.txt', 'a\nb\n', 'a\r\nb\r\n', ['line-ends'], 0],
    ['a.txt', 'a\nb\n', 'a\nb', ['line-ends'], 0],
    ['a.txt', 'a\nb\nc\n', 'a\r\nb\nc\n', ['line-ends'], 0],
    ['a.txt', 'a\r\nb\n', 'a\nb\r\n', ['line-ends'], 0],
    ['a.txt', 'a\n', '\ufeffa\n', ['encoding'], 0],
    ['a.txt', '错误\n', Buffer.from('b4edcef30a', 'hex'), ['encoding'], 0],
    ['a.txt', 'a\nb\n', 'a\nc\n', [], 1],
    ['a.json', '{"a":1,"b":2}', '{"b":2,\r\n"a":1}', ['line-ends'], 0],
    ['a.csv', 'id,n\n1,a\n2,b\n', 'id,n\n2,b\n1,a\n', ['order'], 0],
    ['a.csv', 'id,n\n1,a\n', 'n,id\na,1\n', ['order'], 0],
    ['a.csv', 'id,n\n1,2.0\n', 'id,n\n1,2\n', ['numbers'], 0],
    ['a.csv', 'id,n\n1,"a"\n', 'id,n\r\n1,a\r\n', ['quotes', 'line-ends'], 0],
    ['a.csv', 'id,n\n1,"12"" rack"\n', 'id,n\n1,12" rack\n', ['quotes'], 0],
    ['a.csv', 'id,n\n1,12" rack\n', 'id,n\n1,12 rack\n', [], 1],
    ['a.csv', 'id,n\n1,a\n', 'id,n\n1,a\n\n', ['blank-lines'], 0],
    ['a.csv', 'id;n\n1;a\n', 'id,n\n1,a\n', ['delimiter'], 0],
    ['a.csv', 'id,n\n1,a\n', 'id,n\n1,a', ['line-ends'], 0],
    // All that is known of such a difference is that there is one.
    [
      ...(['a.csv', 'id,n\n1,a\r\n2,b\n', 'id,n\n1,a\n2,b\r\n'] as const),
      ['order', 'numbers', 'quotes', 'blank-lines', 'line-ends'],
      0,
    ],
    ['a.csv', 'id,n\n1,a\n', 'id,n\n1,a\n', [], 0],
    ['a.csv', 'id,name\n1,a\n', 'id,name,price\n1,a,2\n', [], 1],
    ['a.csv', 'id,name\n1,a\n', 'id,title\n1,a\n', [], 1],
    ['a.csv', '1,N/A\n', '1,pending\n', [], 1],
    ['a.csv', 'id,n\n1,a,x\n', 'id,n\n1,a,y\n', [], 1],
  ])('%s: %j and %j', async (name, a, b, passedOver, changed) => {
    const files = testDiffs();
    // The second name gets a prefix, since a file can't be compared with itself. The ending stays,
    // so both are taken for the same kind of file.
    const pair = [files.write(name, a), files.write(`new ${name}`, b)] as const;
    const { summary } = await compared(files, files.window(), pair);
    expect(summary).toMatchObject({ passedOver, stats: { added: 0, removed: 0, changed } });
  });
});

it('names what a rule ignores where nothing else differs', async () => {
  const files = testDiffs();
  const window = files.window();
  const [a, b] = [files.write('a.txt', 'App\nx\n'), files.write('b.txt', 'APP\nx\n')];
  for (const [ignore, passedOver, changed] of [
    ['case', ['case'], 0],
    ['whitespace', [], 1],
  ] as const) {
    // App and APP differ by case alone. Under "case" no row changes and the summary names the
    // rule; under "whitespace" the rule explains nothing and the row is changed.
    const { summary } = await compared(files, window, [a, b], { ignore });
    expect(summary).toMatchObject({ passedOver, stats: { changed } });
    // Options given to `open` count only when the pair is new. Without closing it the second round
    // would still compare by "case".
    await window.diff.close(a, b);
  }
});

describe('comparing tables', () => {
  it('tells the changed cell, with the numbers of the rows and of the lines', async () => {
    const files = testDiffs();
    const window = files.window();
    const a = files.write('a.csv', 'id,name,price\n1,pen,2.50\n2,ink,4.00\n3,pad,1.00\n');
    // B has its columns the other way round, its rows in another order and CRLF. Row 2 is equal,
    // as 4.0 and 4.00 are the same number; row 1 has another price; row 3 is missing.
    const b = files.write('b.csv', 'price,name,id\r\n4.0,ink,2\r\n2.75,pen,1\r\n');
    const { opened, summary, rows } = await compared(files, window, [a, b]);
    expect(opened.modes).toEqual(['table', 'text']);
    expect(summary).toMatchObject({
      mode: 'table',
      stats: { equal: 1, changed: 1, removed: 1, changedCells: 1 },
      key: { aCol: 0, bCol: 2, name: 'id', reliable: true },
      columns: { matched: 3, overlap: 1, widthsA: [3, 4, 5] },
      degraded: false,
    });
    expect(rows[1]).toMatchObject({
      ...{ status: 'changed', a: 0, aLine: 2, b: 1, bLine: 3 },
      aCells: ['1', 'pen', '2.50'],
      bCells: ['2.75', 'pen', '1'],
      changedCols: [0],
    });
    // Rows follow the order of B, so its first one leads. An equal row comes as text, without
    // cells.
    expect(rows[0]).toMatchObject({ status: 'equal', bText: '4.0,ink,2\r', bCells: null });

    // A person knows better how many lines the header has: here it has a second one, of sums.
    mkdirSync(join(files.folder, '.kovi-reader'));
    const settings = { version: 1, files: { 'a.csv': { headerRows: 2 }, 'b.csv': { headerRows: 2 } } };
    files.write('.kovi-reader/csv.json', JSON.stringify(settings));
    // The settings of a table are read for each comparison, so this change also brings in the two
    // header lines. The first row below the names now belongs to the header and differs in all
    // three cells. What is left is 2 and 3 in A and 1 in B: two removed, one added.
    await window.diff.reconfigure(a, b, { compare: 'exact' });
    expect(await nextEnd(files, window)).toMatchObject({
      stats: { equal: 1, changed: 1, removed: 2, added: 1, changedCells: 3 },
    });
  });

  it('finds the key by the names below a title', async () => {
    const files = testDiffs();
    // The first line is a title with empty cells behind it, so the names stand in the second.
    // Taken for the header, the title would give no column called "id".
    const table = (rows: readonly string[]) => ['Stock,,', 'id,name,price', ...rows, ''].join('\n');
    const a = files.write('a.csv', table(['1,pen,2.50', '2,ink,4.00', '3,pad,1.00']));
    const b = files.write('b.csv', table(['3,pad,1.00', '2,ink,4.50', '1,pen,2.50']));
    const { summary } = await compared(files, files.window(), [a, b]);
    expect(summary).toMatchObject({ key: { name: 'id', reliable: true }, stats: { equal: 2, changed: 1 } });
  });

  it('shows lines where no key tells the rows apart, unless a person wants the table', async () => {
    const files = testDiffs();
    const window = files.window();
    // "ink,4" stands there twice, so neither column tells all rows apart and there is no key.
    const a = files.write('a.csv', 'name,price\npen,2\nink,4\nink,4\n');
    const b = files.write('b.csv', 'name,price\npen,3\nink,4\nink,4\n');
    const { summary, rows } = await compared(files, window, [a, b]);
    expect(summary).toMatchObject({
      ...{ mode: 'text', degraded: true, degradedReason: 'no-key', recommend: null },
      columns: { matched: 2, widthsA: null },
    });
    // Compared as text, the header is a line like the others: four rows. As a table, below, there
    // are three, two equal and one changed.
    expect(rows).toHaveLength(4);
    await window.diff.reconfigure(a, b, { mode: 'table' });
    expect(await nextEnd(files, window)).toMatchObject({
      ...{ mode: 'table', modeOverride: 'table', degraded: true, degradedReason: null, recommend: 'text' },
      stats: { equal: 2, changed: 1, changedCells: 1 },
    });
  });

  it('finds a changed cell behind a long one, and makes room for every key', async () => {
    const files = testDiffs();
    const window = files.window();
    const table = (last: string) =>
      Array.from({ length: 12_000 }, (_, row) =>
        row === 9_000 ? `${row},${'long '.repeat(300_000)},${last}` : `${row},text,same`,
      );
    const a = files.write('a.csv', `id,text,state\n${table('old').join('\n')}\n`);
    const b = files.write('b.csv', `id,text,state\n${table('new').join('\n')}\n`);
    const { summary } = await compared(files, window, [a, b]);
    // The keys go up to 11999, which needs 5 characters. The long cell does not widen its column,
    // which stays at the 4 of "text".
    expect(summary).toMatchObject({ stats: { changed: 1 }, columns: { widthsA: [5, 4, 5] } });
    const { rows } = await window.diff.readRows(a, b, 9_000, 1);
    expect(rows[0]).toMatchObject({ changedCols: [2], bCells: ['9000', expect.any(String), 'new'] });
  });

  it('gives up large tables without a key, and says so from then on', async () => {
    const files = testDiffs();
    const window = files.window();
    // With the header this is one line more than the limit, and as all rows are the same there is
    // no key to do without aligning them.
    const a = files.write('a.csv', `name\n${'x\n'.repeat(MAX_ALIGN_LINES)}`);
    const b = files.write('b.csv', 'name\nx\n');
    const { summary } = await compared(files, window, [a, b]);
    const blocked = { mode: 'text', tableBlocked: true, allowedModes: ['text'] };
    expect(summary).toMatchObject({ ...blocked, degradedReason: 'too-large', columns: { order: [] } });
    await window.diff.reconfigure(a, b, { mode: 'text' });
    // The block stays although text was chosen meanwhile: only a result as a table lifts it. The
    // comparison no longer counts as degraded, since text is now what was asked for.
    expect(await nextEnd(files, window)).toMatchObject({ ...blocked, degraded: false });
  });

  it.each([
    ['too-wide', `id${',x'.repeat(20_000)}\n1,2\n`, 'id,x\n1,2\n', { equal: 1, changed: 1 }],
    // By their first cells as keys these would be the same lines in another order.
    [
      'multi-line',
      'id,n\n1,"call\nat ten"\n2,"call\n"\n',
      'id,n\n1,"call\n"\n2,"call\nat ten"\n',
      { equal: 3 },
    ],
  ])('compares by their lines what is no table of rows: %s', async (degradedReason, a, b, stats) => {
    const files = testDiffs();
    const pair = [files.write('a.csv', a), files.write('b.csv', b)] as const;
    const { summary } = await compared(files, files.window(), pair);
    // In the wide pair the line "1,2" is equal and the header changed. In the other the three
    // equal lines are the header and the two that open a quoted cell; the ends of those cells have
    // changed places.
    expect(summary).toMatchObject({ mode: 'text', degradedReason, stats });
  });
});

describe('comparing books', () => {
  /** A line that begins with "# " or "## " is a heading. */
  const book = (...paragraphs: string[]) => zip(documentOf(...paragraphs));
  const documentOf = (...paragraphs: string[]) => {
    const paragraph = (line: string) => {
      // The marks are optional: "## x" gives two marks and the text "x", and a line without them
      // becomes a plain paragraph. The text goes into the XML unescaped, so a paragraph must not
      // hold "<" or "&".
      const [, marks, text] = /^(?:(#+) )?(.*)/.exec(line)!;
      const style = marks ? `<w:pPr><w:pStyle w:val="Heading${marks.length}"/></w:pPr>` : '';
      return `<w:p>${style}<w:r><w:t>${text}</w:t></w:r></w:p>`;
    };
    const body = paragraphs.map(paragraph).join('');
    return { 'word/document.xml': `<w:document><w:body>${body}</w:body></w:document>` };
  };

  it('sets paragraph beside paragraph', async () => {
    const files = testDiffs();
    const window = files.window();
    const a = files.write('a.docx', book('春天来了。', '再见。'));
    const b = files.write('b.docx', book('春天来了。', '她说：', '再见！'));
    const { opened, summary, rows } = await compared(files, window, [a, b]);
    expect(opened.modes).toEqual(['doc']);
    // Books are read whole in the comparison and not held as text files, so there is no encoding
    // to tell.
    expect(summary).toMatchObject({ mode: 'doc', encodingA: null });
    expect(rows.map(({ status, bKind, bText }) => `${status} ${bKind} ${bText}`)).toEqual([
      'equal para 春天来了。',
      'added para 她说：',
      'changed para 再见！',
    ]);
    const old = files.write('old.doc', '');
    // The pair can be opened, as the refusal comes from the comparison itself. It is therefore
    // told as a failed end and not as the answer to `open`.
    await window.diff.open(old, b);
    expect(await nextEnd(files, window)).toMatchObject({
      message: '文档对比只支持 EPUB / Word；纯文本请与纯文本对比',
      cancelled: false,
    });
  });

  it('reads only ordinary files, however large they are', async () => {
    const files = testDiffs();
    const window = files.window();
    const b = files.write('b.epub', book('春天来了。'));
    const messageFor = async (a: string) => {
      await window.diff.open(a, b);
      return nextEnd(files, window);
    };
    const large = files.write('large.epub', '');
    // Makes the file 3 GiB long without writing that much. It must fail as damaged, not by its
    // size.
    truncateSync(large, 3 * 2 ** 30);
    expect(await messageFor(large)).toMatchObject({ message: '文件已损坏，或者不是它的名字所说的那种文件' });
    expect(await messageFor(files.write('empty.epub', ''))).toMatchObject({ message: '文件是空的' });
    if (isWindows) return;
    const pipe = join(files.folder, 'pipe.epub');
    // Opening a pipe to read it waits until somebody writes to it, which nobody does here. The
    // message can only come if the kind of file is checked and the pipe is not simply read.
    execFileSync('mkfifo', [pipe]);
    expect(await messageFor(pipe)).toMatchObject({ message: NO_FILE });
  });

  it('tells no change where headings have the same words as plain text, and a made-up title is none', async () => {
    const files = testDiffs();
    const window = files.window();
    const headings = ['劳　动　合　同　书', '第一条　租期'];
    const words = [headings[0]!, '甲方：', headings[1]!, '一年。'];
    const plain = files.write('a.docx', book(...words));
    // The same words as in the plain document, with two of them as real headings. The style alone
    // must not make a row changed.
    const styled = words.map((text) => (headings.includes(text) ? `# ${text}` : text));
    const b = files.write('b.docx', book(...styled));
    const { summary, rows } = await compared(files, window, [plain, b]);
    expect(summary.stats).toMatchObject({ equal: 4, added: 0, removed: 0, changed: 0 });
    expect(rows.map(({ bText }) => bText)).toEqual(words);
    const named = files.write('c.docx', book('# 正文', ...words));
    const { rows: others } = await compared(files, window, [plain, named]);
    // Above, the rows were just the four paragraphs, with no title beside them. Here the heading
    // 正文 really stands in the document and so counts as an added row.
    expect(others[0]).toMatchObject({ status: 'added', bText: '正文' });
    // A blank finds a wide one.
    await window.diff.search(plain, b, { query: '第一条 租期', searchId: 1 });
    // The query has an ordinary blank where the document has a wide one, and still finds its row.
    // The search answers at once and pushes its end later, hence the poll.
    await expect
      .poll(() => files.pushes.find(({ channel }) => channel === 'diff:search-done')?.payload)
      .toMatchObject({ matched: 1 });
  });

  it('names headers and footers where their words differ', async () => {
    const files = testDiffs();
    // The number stands in the header and not in the text. Each document also carries its own name
    // in its properties, so no two of them are the same file.
    const numbered = (name: string, number: string) =>
      files.write(
        name,
        zip({
          ...documentOf('春天来了。'),
          'word/_rels/document.xml.rels': '<Relationship Type="x/header" Target="header1.xml"/>',
          'word/header1.xml': `<w:p><w:r><w:t>合同编号：${number}</w:t></w:r></w:p>`,
          'docProps/app.xml': name,
        }),
      );
    const [a, b, c] = [numbered('a.docx', '1'), numbered('b.docx', '2'), numbered('c.docx', '2')];
    for (const [other, passedOver] of [
      [a, ['margins', 'looks']],
      [c, ['looks']],
    ] as const) {
      // Against `a` the headers differ, 1 and 2, which is told as "margins". Against `c` the words
      // are the same everywhere, and only "looks" is left. The text itself has no change either
      // time.
      expect((await compared(files, files.window(), [other, b])).summary).toMatchObject({
        stats: { changed: 0 },
        passedOver,
      });
    }
  });

  it('compares every heading of a Word document, also one without text of its own', async () => {
    const files = testDiffs();
    const clauses = ['## 租金每月 3000 元', '## 期限', '一年。'];
    const a = files.write('a.docx', book('# 合同', ...clauses, '## 附件一'));
    // `with` gives a copy, so A and B share all clauses but the rent. That heading is followed at
    // once by another one, and the last heading by nothing: neither has text of its own that could
    // show the change.
    const b = files.write('b.docx', book('# 合同', ...clauses.with(0, '## 租金每月 8000 元'), '## 附件二'));
    const { rows } = await compared(files, files.window(), [a, b]);
    expect(rows.map(({ status, bKind, bText }) => `${status} ${bKind} ${bText}`)).toEqual([
      'equal heading 合同',
      'changed heading 租金每月 8000 元',
      'equal heading 期限',
      'equal para 一年。',
      'changed heading 附件二',
    ]);
  });
});

describe('finding in a comparison', () => {
  it('tells as many hits as there are marks to see', async () => {
    const files = testDiffs();
    const window = files.window();
    const a = files.write('a.txt', 'aa\nsame aa\nold aa\n');
    const b = files.write('b.txt', 'aa\nsame aa\nnew AAa\n');
    await compared(files, window, [a, b]);
    const hitsOf = async (searchId: number, options: object) => {
      await window.diff.search(a, b, { query: 'aa', searchId, ...options });
      // Picks the end by the number of its search, since the pushes of the earlier searches are
      // still in the list.
      const done = () =>
        files.pushes.find(
          ({ channel, payload }) => channel === 'diff:search-done' && payload.searchId === searchId,
        )?.payload;
      await expect.poll(done).toMatchObject({ scanned: 3, total: 3, truncated: false, partial: false });
      return files.pushes
        .filter(({ channel, payload }) => channel === 'diff:search-batch' && payload.searchId === searchId)
        .flatMap(({ payload }) => payload.matches)
        .map(({ row, side, start, line }) => `${row}${side}${start} ${line}`);
    };
    // An equal row shows its text once, so its hit is told once, for B. The changed row 2 has
    // marks on both sides and gives two hits. In "AAa" the hit at 4 is taken and the one
    // overlapping it at 5 is not.
    expect(await hitsOf(1, {})).toEqual(['0b0 1', '1b5 2', '2a4 3', '2b4 3']);
    expect(await hitsOf(2, { side: 'a' })).toEqual(['0a0 1', '1a5 2', '2a4 3']);
    // With case regarded, "AAa" holds no "aa", so row 2 drops out.
    expect(await hitsOf(3, { caseSensitive: true, side: 'b' })).toEqual(['0b0 1', '1b5 2']);
    expect(await window.diff.search(a, b, { query: '', searchId: 4 })).toEqual({
      ok: false,
      error: '查找内容为空',
    });
  });
});
