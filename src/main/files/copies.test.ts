/** Scans and new files, asked for as a page does. */
import { existsSync, linkSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { encode } from '../../bigfile/decoder.ts';
import type { KoviReader } from '../../bridge/api.ts';
import type { IndexedOpen } from '../../bridge/families/files.ts';
import { nameOf, type RowsName } from '../../core/app/reading.ts';
import { suggestName } from './names.ts';
import { testFiles } from './test-support.ts';

/** Longer than two slices, with a hit after every thousand lines. */
const LOG = `${`${'-'.repeat(99)}\n`.repeat(1000)}hit\n`.repeat(95);

it('streams the rest of a search: cancelled at once, then taken up without a gap', async () => {
  const test = testFiles();
  const page = test.window();
  const path = test.write('a.log', LOG);
  await page.reopen(path);
  test.pushes.length = 0;
  const scan = page.bigfile.scanAll(path, 'hit', { jobId: 'job' });
  expect(await page.bigfile.scanAllCancel('job')).toEqual({ ok: true });
  const first = await scan;
  expect(first).toMatchObject({ aborted: true, done: false, error: null });

  const { nextByte: fromByte, nextLine: fromLine } = first;
  const rest = await page.bigfile.scanAll(path, 'hit', { jobId: 'job', fromByte, fromLine });
  expect(rest).toMatchObject({ done: true, aborted: false, matched: 95 - first.matched });
  const lines = test.pushes.flatMap(({ payload }) => payload.hits.map((hit: { line: number }) => hit.line));
  expect(lines).toEqual(Array.from({ length: 95 }, (_, i) => 1000 + i * 1001));
  expect(test.pushes.at(-1)).toMatchObject({
    page: page.page,
    channel: 'bigfile:scan-all-progress',
    payload: { jobId: 'job', path, matched: rest.matched, totalBytes: expect.any(Number) },
  });
});

it('stops the scans of a window that has gone, and of a job that was begun again', async () => {
  const test = testFiles();
  const [gone, other] = [test.window(), test.window()];
  const path = test.write('a.log', LOG);
  for (const page of [gone, other]) await page.reopen(path);
  const scan = gone.bigfile.scanAllReplace(path, 'hit', 'miss', { jobId: 'a' });
  const first = other.bigfile.scanAll(path, 'none', { jobId: 'b' });
  const second = other.bigfile.scanAll(path, 'none', { jobId: 'b' });
  test.ctx.records.end(gone.page);
  test.dead.add(gone.page);
  expect(await scan).toMatchObject({ aborted: true, done: false });
  expect(await first).toMatchObject({ aborted: true });
  expect(await second).toMatchObject({ aborted: false, done: true, matched: 0 });
  expect(await other.bigfile.scanAll('/none', 'x', { fromByte: 7, fromLine: 2 })).toMatchObject({
    error: '文件尚未打开或已关闭',
    nextByte: 7,
    nextLine: 2,
    matched: 0,
  });
});

it('ends a search for a first hit once its window has left the file, whose disk can be taken out then', async () => {
  const test = testFiles();
  const page = test.window();
  const path = test.write('a.log', LOG);
  await page.reopen(path);
  const search = page.bigfile.search(path, 'none');
  test.files.releaseFilesOf(page.page);
  // Cut short.
  expect(await search).toMatchObject({ hits: [], error: '' });
  expect(test.files.registry.isOpen(path)).toBe(false);
});

it('replaces one word of a GB18030 file and leaves every other byte alone', async () => {
  const test = testFiles();
  const page = test.window();
  const gb = (text: string) => encode(text, 'gb18030').bytes;
  // Both line ends, a four-byte character, a stray lead and trail byte, no final line feed.
  const before = Buffer.concat([
    gb('标题\r\n㐀字\r\n'),
    Buffer.of(0x81, 0x0a, 0xff, 0x41, 0x0d, 0x0a),
    gb('山雨'),
  ]);
  const after = Buffer.concat([Buffer.of(0xfe, 0x30), gb('欲来，山雨𠮷')]);
  const path = test.write('小说.txt', Buffer.concat([before, after]));
  await page.reopen(path);
  await page.encoding.set(path, 'gb18030');
  const target = join(test.folder, 'new.txt');
  test.saveTo(target);
  expect(await page.bigfile.saveReplace(path, '欲来', '初霁€')).toMatchObject({
    path: target,
    canceled: false,
    lines: 1,
    occurrences: 1,
    lost: 0,
  });
  expect(test.ctx.askSavePath).toHaveBeenCalledWith(page.page, join(test.folder, '小说-replaced.txt'));
  const expected = [before, Buffer.of(0xfe, 0x30), gb('初霁€'), gb('，山雨𠮷'), Buffer.of(0x0a)];
  expect(readFileSync(target)).toEqual(Buffer.concat(expected));
});

const show = async (page: KoviReader, path: string) => {
  const { rows } = (await page.reopen(path)) as IndexedOpen;
  await page.fileShown(path);
  return nameOf(rows);
};

it('reads a file to its end that the window has left, and keeps nothing of it open then', async () => {
  const test = testFiles();
  const page = test.window();
  const [path, next] = [test.write('a.log', LOG), test.write('next.txt', 'next\n')];
  const leave = () => show(page, next);
  Object.assign(test.ctx, { askSavePath: () => leave().then(() => join(test.folder, 'new')) });
  const { extract, saveExtract, saveReplace } = page.bigfile;
  const ways: readonly ((shown: RowsName) => Promise<object>)[] = [
    (shown) => saveExtract(path, 'hit', {}, shown),
    (shown) => saveReplace(path, 'hit', 'miss', {}, shown),
    () => page.encoding.transcode(path, 'gbk'),
    (shown) => Promise.all([extract(path, 'hit', {}, shown), leave()]).then(([found]) => found),
    // As the window of an extract does, which never shows the file.
    () => leave().then(() => test.window().bigfile.saveExtract(path, 'hit')),
  ];
  for (const read of ways) {
    const reply = await read(await show(page, path));
    expect(reply).not.toHaveProperty('error', expect.any(String));
    expect(test.files.registry.isOpen(path)).toBe(false);
  }
});

it('replaces nothing on lines that have become others while a person chose the name', async () => {
  const test = testFiles();
  const [page, other] = [test.window(), test.window()];
  const path = test.write('a.log', 'one\none\n');
  const next = test.write('next.txt', 'next\n');
  const shown = await show(page, path);
  const target = join(test.folder, 'new');
  Object.assign(test.ctx, {
    askSavePath: async () => {
      await show(other, path);
      writeFileSync(path, 'new\none\none\n');
      await other.reload(path);
      await show(page, next);
      return target;
    },
  });
  const { saveReplace, saveExtract } = page.bigfile;
  for (const saved of [
    await saveReplace(path, 'one', 'two', { onlyLines: [1] }, shown),
    await saveExtract(path, 'one', {}, shown),
  ])
    expect(saved).toMatchObject({ error: /再试/ });
  expect(existsSync(target)).toBe(false);
  await show(other, next);
  expect(test.files.registry.isOpen(path)).toBe(false);
});

it('writes nothing without a name, and never over the source, whatever it is called', async () => {
  const test = testFiles();
  const page = test.window();
  const path = test.write('a.log', 'one\ntwo €\n');
  await page.reopen(path);
  const extract = test.window();
  test.ctx.extractSourceOf = (page: unknown) => (page === extract.page ? path : null);
  const link = join(test.folder, 'link');
  linkSync(path, link);
  const { saveExtract, saveReplace, saveRows } = page.bigfile;
  const writers = [
    () => saveExtract(path, 'one'),
    () => saveReplace(path, 'one', 'two'),
    () => saveRows([{ line: 0, text: 'one' }]),
    () => extract.bigfile.saveRows([{ line: 0, text: 'one' }]),
    () => page.encoding.transcode(path, 'latin1'),
  ];
  for (const write of writers) {
    test.saveTo(null);
    expect(await write()).toEqual({ canceled: true });
    test.saveTo(link);
    expect(await write()).toEqual({ error: '不能写入原文件本身，请换一个文件名' });
  }
  expect(readFileSync(path, 'utf8')).toBe('one\ntwo €\n');
  expect(readdirSync(test.folder)).toEqual(['a.log', 'link']);

  const target = join(test.folder, 'new');
  test.saveTo(target);
  expect(await page.encoding.transcode(path, 'latin1')).toMatchObject({ lost: 1, samples: ['€'], lines: 2 });
  test.saveTo(target);
  expect(await saveExtract(path, 'two', { withLineNumbers: true })).toMatchObject({ written: 1, lost: 0 });
  expect(readFileSync(target, 'utf8')).toBe('2\ttwo €\n');
});

it.each([
  ['/logs/app.log', 'extract', 'app-extract.log'],
  ['C:\\data.tar.gz', 'replaced', 'data.tar-replaced.gz'],
  ['README', 'extract', 'README-extract.txt'],
  ['/home/.bashrc', 'extract', '.bashrc-extract.txt'],
])('proposes a name for a file made from %s', (source, tag, name) => {
  expect(suggestName(source, tag)).toBe(name);
});
