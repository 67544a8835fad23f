/** Opening by kind: books with their pictures, and what an open changes of the window. */

import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { zip } from '../../../test/zip.ts';
import { hasLinks, isWindows } from '../../bigfile/test-system.ts';
import { testFiles } from './test-support.ts';

const book = (picture: string) =>
  zip({
    'OEBPS/第一章.xhtml': '<p>春</p>',
    'OEBPS/图.PNG': picture,
    'style.css': 'p {}',
    'a.opf': '<package/>',
  });

const text = (bytes: Uint8Array | undefined) => bytes && Buffer.from(bytes).toString();

describe('a book', () => {
  it('sends a picture when it is asked for', async () => {
    const test = testFiles();
    const page = test.window();
    const path = test.write('a.epub', book('old'));
    const open = await page.reopen(path);
    expect(open).toEqual({ kind: 'epub', name: 'a.epub', path, bytes: book('old').length });
    const picture = () => page.asset(path, 'OEBPS/图.PNG');
    expect(await picture()).toEqual({ bytes: new Uint8Array(Buffer.from('old')), type: 'image/png' });
    test.write('a.epub', book('new'));
    await page.reopen(path);
    expect(text(((await picture()) as { bytes: Uint8Array }).bytes)).toBe('new');

    for (const entry of ['../a.png', '/a.png', 'a..b.png', '']) {
      expect(await page.asset(path, entry)).toEqual({ error: '资源路径不合法' });
    }
    expect(await page.asset(path, 'none.png')).toEqual({ error: '压缩包里没有这张图' });
  });

  it('keeps its pictures when others only look at it, or click it and go on to another file', async () => {
    const test = testFiles();
    const [page, other] = [test.window(), test.window()];
    const path = test.write('a.epub', book('picture'));
    await page.reopen(path);
    const clicked = other.reopen(path);
    await other.reopen(test.write('a.txt', ''));
    expect(await clicked).toMatchObject({ error: /./ });
    // For a comparison.
    test.pick(path);
    await other.openFile({ selectOnly: true });
    const reply = await page.asset(path, 'OEBPS/图.PNG');
    expect(text((reply as { bytes: Uint8Array }).bytes)).toBe('picture');
  });

  it('keeps its pictures until two others have been opened, or the last window has gone on', async () => {
    const test = testFiles();
    const [page, other, third] = [test.window(), test.window(), test.window()];
    const paths = ['a', 'b', 'c'].map((name) => test.write(`${name}.epub`, book(name)));
    const [a, b, c] = paths as [string, string, string];
    const missing = async () => {
      const replies = await Promise.all(paths.map((path) => page.asset(path, 'OEBPS/图.PNG')));
      return replies.map(({ error }) => error !== undefined);
    };
    await page.reopen(a);
    await other.reopen(b);
    await third.reopen(c);
    expect(await missing()).toEqual([true, false, false]);
    await page.reopen(b);
    await other.reopen(test.write('a.txt', ''));
    test.files.releaseFilesOf(third.page);
    expect(await missing()).toEqual([true, false, true]);
    test.ctx.records.end(page.page);
    expect(await missing()).toEqual([true, true, true]);
    const opening = other.reopen(a);
    test.dead.add(other.page);
    test.ctx.records.end(other.page);
    await opening;
    expect(await missing(), 'of a window that closed meanwhile').toEqual([true, true, true]);
    expect(await page.asset(a, 'OEBPS/图.PNG')).toEqual({ error: '需要重新打开这本书才能显示插图' });
  });
});

describe('an open', () => {
  it('makes the file the current one of the window: root, file, activity, watch', async () => {
    const test = testFiles();
    const { ctx } = test;
    const page = test.window();
    const order: string[] = [];
    const note = (name: string) => () => void order.push(name);
    vi.mocked(ctx.workspaces.ensureWorkspaceRootFor).mockImplementation(note('root'));
    vi.spyOn(ctx.windowActiveFile, 'set').mockImplementation(((_: unknown, path: string) =>
      order.push(path)) as never);
    vi.mocked(ctx.recordWindowActivity).mockImplementation(async () => note('activity')());
    vi.mocked(ctx.watchFileFor).mockImplementation(note('watch'));
    const path = test.write('a.pdf', 'pdf');
    expect(await page.reopen(path)).toEqual({ channel: 'pdf', kind: 'pdf', name: 'a.pdf', path, bytes: 3 });
    expect(order).toEqual(['root', path, 'activity', 'watch']);
    expect(ctx.watchFileFor).toHaveBeenCalledWith(page.page, path, expect.objectContaining({ size: 3 }));

    order.length = 0;
    test.pick(path);
    expect(await page.openFile({ selectOnly: true })).toMatchObject({ path });
    await page.reload(path);
    const failures = [
      join(test.folder, 'none.txt'),
      test.write('a.doc', ''),
      test.write('a.epub', ''),
      test.folder,
    ];
    const answers = [];
    for (const path of failures) answers.push(await page.reopen(path));
    expect(answers).toEqual([
      { error: '文件已不在原位置' },
      { error: '旧版 .doc 格式暂不支持，请在 Word 中另存为 .docx 后重试' },
      { error: '文件是空的' },
      { error: '这不是一个文件' },
    ]);
    expect(order).toEqual(['watch']);
  });

  it.runIf(hasLinks)('says so when a link leads nowhere but to itself', async () => {
    const test = testFiles();
    const loop = join(test.folder, 'loop.txt');
    symlinkSync(loop, loop);
    expect(await test.window().reopen(loop)).toEqual({ error: '这个链接指向它自己，找不到文件' });
  });

  it.runIf(process.platform === 'linux')(
    'says what helps when the name of a file can not be read',
    async () => {
      const test = testFiles();
      // "你.txt", as an old archive has it.
      writeFileSync(
        Buffer.concat([Buffer.from(`${test.folder}/`), Buffer.from([0xc4, 0xe3]), Buffer.from('.txt')]),
        'a',
      );
      const [name] = readdirSync(test.folder);
      expect(await test.window().reopen(join(test.folder, name!))).toMatchObject({
        error: expect.stringMatching(/不是 UTF-8.*重命名/),
      });
    },
  );

  it.skipIf(isWindows)(
    'never waits for the other end of a pipe, and takes nothing from who writes there',
    async () => {
      const test = testFiles();
      const page = test.window();
      for (const name of ['pipe.txt', 'pipe.epub', 'pipe.png']) {
        const pipe = join(test.folder, name);
        execFileSync('mkfifo', [pipe]);
        const writer = spawn('sh', ['-c', 'echo waits; echo text > "$0"', pipe]);
        await once(writer.stdout, 'data');
        for (const open of [page.reopen, page.reload])
          expect(await open(pipe)).toEqual({ error: '这不是一个文件' });
        expect((await page.binaryBytes(pipe)).error).toBe('这不是一个文件');
        expect(execFileSync('cat', [pipe], { timeout: 5000, encoding: 'utf8' })).toBe('text\n');
      }
    },
  );

  it('that is overtaken by another changes nothing', async () => {
    const test = testFiles();
    const page = test.window();
    const slow = page.reopen(test.write('a.epub', book('slow')));
    const quick = test.write('b.txt', 'text');
    await page.reopen(quick);
    await slow;
    expect(test.ctx.windowActiveFile.get(page.page)).toBe(quick);
  });

  it('is the one that was picked, and none when the dialog is cancelled', async () => {
    const test = testFiles();
    const page = test.window();
    test.pick(test.write('a.txt', ''));
    expect(await page.openFile()).toMatchObject({ kind: 'text' });
    test.pick(null);
    expect(await page.openFile()).toBeNull();
  });
});

it('steps through the pictures of the folder in the order of the file tree', async () => {
  const test = testFiles();
  const page = test.window();
  expect(await page.imageNeighbors()).toEqual({ files: [], index: -1 });
  mkdirSync(join(test.folder, 'c.png'));
  const pictures = ['a.png', 'B.jpg'].map((name) => test.write(name, ''));
  writeFileSync(join(test.folder, 'notes.txt'), '');
  await page.reopen(pictures[1]!);
  expect(await page.imageNeighbors()).toEqual({ files: pictures, index: 1 });
  await page.reopen(join(test.folder, 'notes.txt'));
  expect(await page.imageNeighbors()).toEqual({ files: pictures, index: -1 });
});
