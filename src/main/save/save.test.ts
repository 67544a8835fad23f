import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  appendFileSync,
  chmodSync,
  closeSync,
  fstatSync,
  ftruncateSync,
  lstatSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises';
import { describe, expect, it, onTestFinished } from 'vitest';
import { encode } from '../../bigfile/decoder.ts';
import { versionAt } from '../../bigfile/file-version.ts';
import {
  accessListOf,
  giveAccessList,
  hasLinks,
  isWindows,
  replaceAsOthersDo,
} from '../../bigfile/test-system.ts';
import type { KoviReader } from '../../bridge/api.ts';
import type { EditWindow, SavedInPlace } from '../../bridge/families/edit.ts';
import { lineHash } from '../../core/edit/line-hash.ts';
import type { LineOp } from '../../core/edit/operations.ts';
import { setUp } from './test-support.ts';
import type { Writer } from './writers.ts';

/** Another one each time. */
const changedText = (path: string) =>
  readFileSync(path, 'utf8').replace(/line 10\n/i, (line) => (line[0] === 'l' ? 'LINE 10\n' : 'line 10\n'));

const replace = (base: number, text: string): LineOp => ({ kind: 'replace', base, text });

/** As programs save that keep the old file until the new one is complete. */
function putCopy(path: string, text = readFileSync(path, 'utf8')): void {
  writeFileSync(`${path}~`, text);
  replaceAsOthersDo(`${path}~`, path);
}

describe('a save', () => {
  it('changes the edited lines of a novel alone, and moves what is stored about reading it', async () => {
    const test = setUp();
    const lines = Array.from({ length: 40_000 }, (_, i) => `第 ${i} 行：春眠不觉晓，处处闻啼鸟。`);
    const path = test.write('novel.txt', encode(lines.join('\r\n'), 'gbk').bytes);
    const store = test.workspaces.projectStoreForWindow(test.page.page, path);
    await store.writePosition(path, { kind: 'text', line: 35_000 });
    await store.writeFog(path, [
      [20_001, 0, 100],
      [30_000, 0, 5],
    ]);
    await store.writeNarration(path, { domain: 'text', line: 36_000, col: 4 });
    const window = await test.begin(path, 20_000);

    const insert = (text: string): LineOp => ({ kind: 'insert', base: 20_001, text });
    const ops = [insert('新的一行'), insert('又一行'), replace(20_001, '夜来风雨声')];
    const result = await test.save(window, ops);
    expect(result).toMatchObject({ saved: true, lineCount: 40_002, added: 2, removed: 0, dataShift: 'ok' });
    const expected = lines.toSpliced(20_001, 1, '新的一行', '又一行', '夜来风雨声');
    expect(readFileSync(path).equals(encode(expected.join('\r\n'), 'gbk').bytes)).toBe(true);
    expect(await store.readPosition(path)).toMatchObject({ line: 35_002 });
    expect(await store.readFog(path)).toEqual([
      [20_003, 0, 5],
      [30_002, 0, 5],
    ]);

    expect(await store.readNarration(path)).toMatchObject({ line: 36_002, col: 4 });

    // Everybody reads the new file, in its encoding, and the next save fits.
    expect((await test.page.bigfile.readLines(path, 20_003, 1)).lines).toEqual(['夜来风雨声\r']);
    const channels = test.pushes.map(({ channel, payload }) => payload.stage ?? channel);
    expect(channels.slice(channels.indexOf('writing'))).toEqual([
      'writing',
      'writing',
      'replacing',
      'rebuilding',
      'bigfile:replaced',
      'shifting',
      'book:content-replaced',
    ]);
    expect(test.rebaseWatch).toHaveBeenCalledWith(path, versionAt(path));
    expect(await test.save(await test.begin(path), [replace(0, '')])).toMatchObject({ saved: true });
  });

  it.each<[string, (path: string) => void]>([
    ['in place', (path) => writeFileSync(path, changedText(path))],
    ['by a new file', (path) => putCopy(path, changedText(path))],
  ])('never undoes what another program has changed %s', async (_, change) => {
    const test = setUp();
    const path = test.write('a.txt', Array.from({ length: 300 }, (_, i) => `line ${i}\n`).join(''));
    const window = await test.begin(path);
    change(path);
    const changed = readFileSync(path, 'utf8');
    expect(await test.save(window, [replace(200, 'mine')])).toMatchObject({
      ok: false,
      code: 'stamp-mismatch',
    });
    expect(readFileSync(path, 'utf8')).toBe(changed);

    // Also during the save.
    await test.page.reload(path);
    const again = await test.begin(path);
    const saving = test.save(again, [replace(200, 'mine')]);
    while (test.leftovers().length === 0) await pause(0);
    change(path);
    // What is read first of the new content depends on the moment: its lines, or that it is new.
    expect(await saving).toMatchObject({
      ok: false,
      code: expect.stringMatching(/^(stamp|line-count)-mismatch$/),
    });
    expect(readFileSync(path, 'utf8')).not.toContain('mine');
    expect(test.leftovers()).toEqual([]);
  });

  it.each<[string, (path: string) => void]>([
    ['was touched', (path) => utimesSync(path, 1, 1)],
    ['has other rights', (path) => chmodSync(path, 0o600)],
    ['was written again with the same bytes', (path) => writeFileSync(path, readFileSync(path))],
    ['has the same bytes and is another one', putCopy],
  ])('goes into a file that %s, also when a window has read it again', async (_, change) => {
    const test = setUp();
    const path = test.write('a.txt', 'a\nb\n');
    const window = await test.begin(path);
    change(path);
    expect(await test.page.editLoad(path, 1)).toMatchObject({ lines: ['b'] });
    const saved = await test.save(window, [replace(0, 'x')]);
    expect(saved).toMatchObject({ saved: true });

    const again = await test.begin(path);
    change(path);
    await test.window().reload(path);
    expect(await test.save(again, [replace(1, 'y')])).toMatchObject({ saved: true });
    expect(readFileSync(path, 'utf8')).toBe('x\ny\n');
  });

  it('keeps what differs in a new file that was taken for the same, and never writes over it', async () => {
    const test = setUp();
    // Of a large file only parts are compared.
    const lines = Array.from({ length: 10_000 }, (_, i) => `${i}`.padEnd(99, '.'));
    const path = test.write('a.txt', lines.join('\n'));
    const window = await test.begin(path, 590);
    const theirs = lines.with(600, 'theirs'.padEnd(99, '.'));
    putCopy(path, theirs.join('\n'));
    const edit = (line: number) => ({ ...replace(line, 'mine'), was: lineHash(lines[line]!) });
    expect(await test.save(window, [edit(600)])).toMatchObject({ code: 'stamp-mismatch' });
    expect(await test.save(window, [edit(601)])).toMatchObject({ saved: true });
    expect(readFileSync(path, 'utf8')).toBe(theirs.with(601, 'mine').join('\n'));
  });

  it.each<[string, (window: KoviReader, path: string) => unknown, ((path: string, text: string) => void)?]>([
    ['', () => {}],
    [', also once a window has read it again', (window, path) => window.reload(path)],
    [
      ', also while a window counts its lines',
      (window, path) => {
        void window.reload(path);
        void window.reload(path);
      },
    ],
    [
      ', also where the old time was put back',
      () => {},
      (path, text) => {
        writeFileSync(path, text);
        utimesSync(path, 1, 1);
      },
    ],
  ])('never goes into a line that has moved there, however alike%s', async (_, read, write = putCopy) => {
    const test = setUp();
    const lines = Array<string>(10_000_000).fill(',');
    const path = test.write('a.csv', `${lines.join('\n')}\n`);
    utimesSync(path, 1, 1);
    const window = await test.begin(path);
    // The same size, and in the parts that are compared of a large file the same bytes.
    const theirs = `${lines.toSpliced(50_000, 1, '', '').join('\n')}\n`;
    write(path, theirs);
    await read(test.window(), path);
    const edit = { ...replace(9_000_000, 'mine'), was: lineHash(',') };
    for (const _ of ['the first time', 'again']) {
      const refused = { ok: false, code: expect.stringMatching(/^(stamp|base)-mismatch$/) };
      expect(await test.save(window, [edit])).toMatchObject(refused);
    }
    expect(readFileSync(path, 'utf8') === theirs).toBe(true);
  });

  it('waits until the lines of a large file are counted that was only touched, and can be cancelled meanwhile', async () => {
    const test = setUp();
    const content = 'x\n'.repeat(20_000_000);
    const path = test.write('a.txt', content);
    const window = await test.begin(path);
    const other = test.window();
    const saveWhileCounting = () => {
      utimesSync(path, 1, 1);
      void other.reload(path);
      return test.save(window, [replace(5, 'y')]);
    };
    const saving = saveWhileCounting();
    expect(await test.page.cancelSave(path)).toEqual({ ok: true });
    expect(await saving).toMatchObject({ code: 'canceled' });
    expect(await saveWhileCounting()).toMatchObject({ saved: true });

    // A window has it read anew at the very moment in which they are counted.
    const { stamp } = await test.begin(path);
    utimesSync(path, 2, 2);
    void other.reload(path);
    const { registry } = test.files;
    const readAnew = () => registry.rebuildSession(path, { keepEncoding: true });
    const counted = registry.sessionFor(path).buildIndex().then(readAnew);
    const cells = test.page.table.saveCells(path, [{ row: 1, line: 'z' }], stamp);
    await counted;
    expect(await cells).toMatchObject({ ok: true });
  });

  it('can be cancelled until it replaces the file', async () => {
    const test = setUp();
    const content = 'x\n'.repeat(20_000_000);
    const path = test.write('a.txt', content);
    const window = await test.begin(path);
    const saving = test.save(window, [replace(5, 'y')]);
    expect(await test.save(window, [replace(6, 'y')])).toMatchObject({ code: 'busy' });
    expect(await test.page.cancelSave(path)).toEqual({ ok: true });
    expect(await saving).toMatchObject({ code: 'canceled' });
    expect(statSync(path).size).toBe(content.length);
    expect(test.leftovers()).toEqual([]);
    expect(await test.page.cancelSave(path)).toMatchObject({ ok: false });
  });

  it.runIf(hasLinks)('keeps links and rights', async () => {
    const test = setUp();
    const path = test.write('real.txt', 'a\n');
    chmodSync(path, 0o666);
    const link = join(test.folder, 'link.txt');
    symlinkSync('real.txt', link);
    expect(await test.save(await test.begin(link), [replace(0, 'b')])).toMatchObject({ saved: true });
    expect(statSync(path).mode & 0o777).toBe(0o666);
    const other = join(test.folder, 'other.txt');
    symlinkSync(link, other);
    const window = await test.begin(other);
    rmSync(path);
    expect(await test.save(window, [replace(0, 'c')])).toMatchObject({ saved: true });
    expect(readFileSync(path, 'utf8')).toBe('c\n');
    expect([link, other].map((each) => lstatSync(each).isSymbolicLink())).toEqual([true, true]);
  });

  it('opens no file to its group that an access list keeps closed', async ({ skip }) => {
    const test = setUp();
    const path = test.write('a.txt', 'a\n');
    chmodSync(path, 0o600);
    if (giveAccessList(path) === null) skip();
    const list = accessListOf(path);
    expect(await test.save(await test.begin(path), [replace(0, 'b')])).toMatchObject({ saved: true });
    expect(accessListOf(path)).toBe(list);
    const window = await test.begin(path);
    rmSync(path);
    expect(await test.save(window, [replace(0, 'c')])).toMatchObject({ saved: true });
    expect([accessListOf(path), readFileSync(path, 'utf8')]).toEqual([list, 'c\n']);
  });

  it('leaves the file readable when it can not be replaced', async () => {
    const test = setUp();
    const path = test.write('a.txt', 'a\nb\n');
    const window = await test.begin(path);
    const { push } = test.pushes;
    test.pushes.push = (news) => {
      // The last moment before.
      if (news.payload.stage === 'replacing')
        for (const name of test.leftovers()) rmSync(join(test.folder, name));
      return push.call(test.pushes, news);
    };
    expect(await test.save(window, [replace(0, 'x')])).toMatchObject({
      code: 'replace-failed',
      cause: 'ENOENT',
    });
    expect((await test.page.bigfile.readLines(path, 0, 2)).lines).toEqual(['a', 'b']);

    chmodSync(path, 0o444);
    expect(await test.page.editLoad(path)).toMatchObject({ code: 'not-editable', error: /只读/ });
    expect(await test.save(window, [replace(0, 'x')])).toMatchObject({ code: 'write-failed', error: /只读/ });
    expect(readFileSync(path, 'utf8')).toBe('a\nb\n');
  });

  it('writes a file again that was deleted meanwhile, with its rights and what was appended before', async () => {
    const test = setUp();
    const path = test.write('a.txt', 'a\nb\n');
    chmodSync(path, 0o640);
    const { mode } = statSync(path);
    const window = await test.begin(path);
    appendFileSync(path, 'c\n');
    rmSync(path);
    expect(await test.page.editLoad(path, 1)).toMatchObject({ lines: ['b', 'c'] });
    expect(await test.save(window, [replace(0, 'x')])).toMatchObject({ saved: true });
    expect([readFileSync(path, 'utf8'), statSync(path).mode]).toEqual(['x\nb\nc\n', mode]);
  });

  const theirs = (path: string) => readFileSync(path, 'utf8').replace('line 1 ', 'LINE 1 ');
  it.each<[string, (path: string) => void, code?: string]>([
    ['touched', (path) => utimesSync(path, 1, 1)],
    ['written again with the same bytes', (path) => writeFileSync(path, readFileSync(path))],
    ['replaced by a copy', putCopy],
    ['changed', (path) => writeFileSync(path, theirs(path)), 'stamp-mismatch'],
    ['replaced by another one', (path) => putCopy(path, theirs(path)), 'stamp-mismatch'],
    [
      'given other lines that only its counting tells',
      (path) => {
        // Between the parts that are compared of a large file.
        const file = openSync(path, 'r+');
        writeSync(file, '\n', 100_001);
        writeSync(file, ' ', 100_102);
        closeSync(file);
      },
      'stamp-mismatch',
    ],
  ])('knows a file that was %s before it was deleted', async (_, change, code) => {
    const test = setUp();
    const lines = Array.from({ length: 20_000 }, (_, n) => `line ${n}`.padEnd(49));
    const path = test.write('a.txt', `${lines.join('\n')}\n`);
    const window = await test.begin(path);
    change(path);
    // Whoever follows the file has found another one there.
    await test.window().bigfile.extend(path);
    rmSync(path);
    const saved = await test.save(window, [replace(0, 'mine')]);
    expect(saved).toMatchObject(code ? { ok: false, code } : { saved: true });
    if (!code) expect(readFileSync(path, 'utf8') === `${lines.with(0, 'mine').join('\n')}\n`).toBe(true);
  });

  it.skipIf(isWindows)('leaves a file to the program that writes it', async () => {
    const test = setUp();
    const path = test.write('a.log', 'a\n');
    const window = await test.begin(path);
    const log = spawn('sh', ['-c', 'exec >>"$0"; echo ready >&2; read end', path]);
    onTestFinished(() => void log.kill());
    await once(log.stderr, 'data');
    expect(await test.save(window, [replace(0, 'x')])).toMatchObject({
      code: 'in-use',
      error: /“sh”正在写入/,
    });
    expect(await test.page.editLoad(path)).toMatchObject({ code: 'not-editable' });

    // A program may also come while a long copy is made.
    let looks = 0;
    const late = setUp({ writerOf: async () => (++looks === 1 ? null : { name: 'late' }) });
    const long = late.write('c.log', 'a\n');
    expect(await late.save(await late.begin(long), [replace(0, 'x')])).toMatchObject({
      error: /“late”正在写入/,
    });
  });

  describe('beside a program that had the old file open', () => {
    /** Saves a file while such a program does something right after its replacement, and later. */
    async function saveBeside(
      atOnce: (old: number, path: string) => void,
      writerOf: () => Promise<Writer> = async () => null,
    ) {
      const test = setUp({ writerOf });
      const path = test.write('a.log', 'a\nb\n');
      const window = await test.begin(path);
      const old = openSync(path, 'r+');
      let isOpen = true;
      const close = () => {
        if (isOpen) closeSync(old);
        isOpen = false;
      };
      onTestFinished(close);
      test.rebaseWatch.mockImplementationOnce(() => atOnce(old, path));
      expect(await test.save(window, [replace(0, 'mine')])).toMatchObject({ saved: true });
      const news = () => test.pushes.map(({ channel }) => channel).filter((each) => NEWS.includes(each));
      return {
        ...{ path, old, close, end: test.end },
        /** Since the last save. */
        isTold: () => news().at(-1) === 'book:old-file-written',
        text: () => readFileSync(path, 'utf8'),
        saveAgain: async () => test.save(await test.begin(path), [replace(0, 'again')]),
      };
    }
    const NEWS = ['book:content-replaced', 'book:old-file-written'];
    const append = (file: number, text: string) => writeSync(file, text, fstatSync(file).size);

    it('leaves nothing beside the saved file once it has closed the old one', async () => {
      const { path, close } = await saveBeside(() => {});
      close();
      await expect.poll(() => readdirSync(dirname(path)), { timeout: 5000 }).toEqual(['a.log']);
    });

    it('keeps the lines that it appends, at once and later, and tells only when it goes on', async () => {
      const script = await saveBeside((old) => {
        append(old, 'c\n');
        setImmediate(() => append(old, 'd\n'));
      });
      await expect.poll(script.text).toBe('mine\nb\nc\nd\n');
      await pause(500);
      append(script.old, 'late\n');
      await expect.poll(script.text).toBe('mine\nb\nc\nd\nlate\n');
      expect(script.isTold()).toBe(false);

      const log = await saveBeside(
        () => {},
        async () => 'unknown',
      );
      // What comes with the first look is no going on.
      await pause(500);
      append(log.old, 'c\n');
      await expect.poll(log.isTold).toBe(true);
      append(log.old, 'd\n');
      await expect.poll(log.text).toBe('mine\nb\nc\nd\n');

      // Another save takes the place of the one that these lines went to, and its news the warning.
      expect(await log.saveAgain()).toMatchObject({ saved: true });
      expect(log.isTold()).toBe(true);
      append(log.old, 'e\n');
      await expect.poll(log.text).toBe('again\nb\nc\nd\ne\n');
    });

    it('keeps the last lines that it appends before the application ends', async () => {
      const script = await saveBeside(() => {});
      append(script.old, 'c\n');
      await script.end();
      expect(script.text()).toBe('mine\nb\nc\n');
    });

    it.each<[string, (old: number, path: string) => void]>([
      [
        'writes the file over',
        (old) => {
          ftruncateSync(old);
          writeSync(old, 'another beginning\nb\n', 0);
        },
      ],
      [
        'appends lines while another one has changed the saved file',
        (old, path) =>
          void setImmediate(() => {
            writeFileSync(path, 'theirs\n');
            append(old, 'c\n');
          }),
      ],
    ])('takes no piece of its text, and tells, when it %s', async (_, change) => {
      const { isTold, text } = await saveBeside(change);
      await expect.poll(isTold, { timeout: 5000 }).toBe(true);
      expect(text()).toMatch(/^(mine\nb|theirs)\n$/);
    });
  });

  it('reads and writes in the encoding in which editing began', async () => {
    const test = setUp();
    const path = test.write('a.txt', encode('春眠\n不觉晓\n', 'gbk').bytes);
    const window = await test.begin(path);
    await test.page.encoding.set(path, 'latin1');
    const { encoding, stamp, totalLines } = window;
    expect(await test.page.editLoad(path, { startLine: 1, encoding })).toMatchObject({ lines: ['不觉晓'] });
    const ops = [replace(1, '处处闻啼鸟')];
    expect(await test.page.saveInPlace(path, ops, stamp, totalLines, encoding)).toMatchObject({
      saved: true,
    });
    expect(readFileSync(path).equals(encode('春眠\n处处闻啼鸟\n', 'gbk').bytes)).toBe(true);
  });

  it('writes again into a file of which only the mark was left', async () => {
    const test = setUp();
    const path = test.write('a.txt', '\ufeff');
    const window = await test.begin(path);
    expect(window).toMatchObject({ encoding: 'utf8-bom', lines: [''] });
    expect(await test.save(window, [replace(0, 'a')])).toMatchObject({ saved: true, lineCount: 1 });
    expect(readFileSync(path, 'utf8')).toBe('\ufeffa');
  });

  it('leaves nothing beside the file once it is saved', async () => {
    const test = setUp();
    const path = test.write('a.txt', 'a\n');
    expect(await test.save(await test.begin(path), [replace(0, 'x')])).toMatchObject({ saved: true });
    expect(readdirSync(test.folder)).toEqual(['a.txt']);
  });

  it('is refused before it begins', async () => {
    const test = setUp({ freeBytes: async () => 90 * 1024 * 1024 });
    const path = test.write('a.txt', 'a\n');
    const window = await test.begin(path);
    truncateSync(test.write('b.txt', ''), 50 * 1024 * 1024);
    const big = join(test.folder, 'b.txt');
    const bigWindow = { ...window, path: big, totalLines: 1 };
    const other = test.window();
    await other.reopen(big);
    await test.files.registry.sessionFor(big).buildIndex();
    const { save, page } = test;
    expect(await other.saveInPlace(big, [replace(0, 'x')], null, bigWindow.totalLines)).toMatchObject({
      code: 'no-space',
      error: '磁盘空间不足：需要约 100MB，当前可用约 90MB',
    });
    expect(await save({ ...window, totalLines: 2 }, [replace(0, 'x')])).toMatchObject({
      code: 'base-mismatch',
    });
    expect(await save(window, [replace(1, 'x')])).toMatchObject({ code: 'invalid-ops' });
    expect(await save(window, [replace(0, 'x\ny')])).toMatchObject({ code: 'newline' });
    expect(await save(window, [])).toEqual({ ok: true, noop: true, changed: false, lineCount: 1 });
    expect(await page.saveInPlace('/none', [], null, 0)).toMatchObject({ code: 'not-open' });
  });
});

it('saves what was edited before another program appended lines, and keeps these', async () => {
  const test = setUp();
  const path = test.write('a.log', 'a\nb\nc');
  const window = await test.begin(path);
  appendFileSync(path, '+\nd\n');
  // Another window has read them already, in another encoding.
  await test.window().reload(path);
  await test.page.encoding.set(path, 'gbk');
  appendFileSync(path, 'e\n');
  const was = lineHash('c');
  const [typed, ofEnd] = [replace(1, 'mine'), { ...replace(2, 'mine'), was }];
  expect(await test.save(window, [typed, ofEnd])).toMatchObject({ code: 'stamp-mismatch' });
  expect(await test.save(window, [typed])).toMatchObject({ saved: true, baseLineCount: 5 });
  expect(readFileSync(path, 'utf8')).toBe('a\nmine\nc+\nd\ne\n');
  // A save makes other lines of them.
  expect(await test.save(window, [typed])).toMatchObject({ ok: false });

  const saving = test.save(await test.begin(path), [replace(0, 'first')]);
  while (test.leftovers().length === 0) await pause(0);
  appendFileSync(path, 'f\n');
  // A window that follows the file has read it before the save comes to it.
  await test.window().bigfile.extend(path);
  expect(await saving).toMatchObject({ saved: true });
  expect(readFileSync(path, 'utf8')).toBe('first\nmine\nc+\nd\ne\nf\n');
});

it('goes on where another window has the file read anew, in whichever moment', async () => {
  const test = setUp();
  const path = test.write('a.csv', 'id\n'.repeat(300));
  for (let moment = 0; moment < 40; moment++) {
    const window = await test.begin(path);
    putCopy(path);
    const saving =
      moment % 2 === 0
        ? test.save(window, [replace(1, `text ${moment}`)])
        : test.page.table.saveCells(path, [{ row: 1, line: `cell ${moment}` }], window.stamp);
    for (let turn = 0; turn < moment / 2; turn++) await nextTurn();
    test.files.registry.rebuildSession(path, { keepEncoding: true });
    expect(await saving, `after ${moment} turns`).toMatchObject({ ok: true });
    expect(readFileSync(path, 'utf8').split('\n')[1]).toMatch(new RegExp(` ${moment}$`));
  }
});

it('answers how the file stood when it was saved, and tells everybody how it stands now', async () => {
  const test = setUp();
  const path = test.write('a.log', 'a\nb\n');
  const window = await test.begin(path);
  const other = test.window();
  /** When the file is saved, and what is stored about it is being moved. */
  const once = (change: () => void) => {
    let isLate = false;
    test.pushes.push = (news) => {
      if (news.payload.stage === 'shifting' && !isLate) {
        isLate = true;
        change();
      }
      return Array.prototype.push.call(test.pushes, news);
    };
  };
  once(() => {
    appendFileSync(path, 'c\nd\n');
    void other.bigfile.extend(path);
  });
  const result = await test.save(window, [replace(0, 'mine')]);
  expect(result).toMatchObject({ saved: true, lineCount: 2, stamp: { size: 7 } });
  const news = test.pushes.find(({ channel }) => channel === 'book:content-replaced');
  expect(news?.payload).toMatchObject({ lineCount: 4, bytesWritten: 11 });

  // Another program writes the file anew, and a window reads that.
  let reading: Promise<unknown> | undefined;
  once(() => {
    writeFileSync(path, 'x\ny\n');
    reading = other.reload(path);
  });
  const again = await test.begin(path);
  const saved = (await test.save(again, [
    { kind: 'delete', base: 2 },
    { kind: 'delete', base: 3 },
  ])) as SavedInPlace;
  expect(saved).toMatchObject({ saved: true, lineCount: 2 });
  await reading;
  const next = { ...again, stamp: saved.stamp, totalLines: 2 };
  expect(await test.save(next, [replace(1, 'lost')])).toMatchObject({ code: 'stamp-mismatch' });
});

it('keeps what another program changes and appends while a large file is copied', async () => {
  const test = setUp();
  const lines = Array.from({ length: 300_000 }, (_, n) => `line ${n}`);
  const path = test.write('a.log', `${lines.join('\n')}\n`);
  const window = await test.begin(path);
  let isLate = false;
  test.pushes.push = (news) => {
    if (news.payload.stage === 'replacing' && !isLate) {
      isLate = true;
      const file = openSync(path, 'r+');
      writeSync(file, 'LINE', lines.slice(0, 10_000).join('\n').length + 1);
      closeSync(file);
      appendFileSync(path, 'theirs\n');
    }
    return Array.prototype.push.call(test.pushes, news);
  };
  expect(await test.save(window, [replace(5, 'mine')])).toMatchObject({ saved: true });
  const expected = [...lines.with(5, 'mine').with(10_000, 'LINE 10000'), 'theirs', ''];
  expect(readFileSync(path, 'utf8') === expected.join('\n')).toBe(true);
});

it('saves a log that grows without losing a line of it', async () => {
  const test = setUp();
  const line = `${'x'.repeat(99)}\n`;
  const path = test.write('a.log', line.repeat(300_000));
  let appended = 0;
  const growth = setInterval(() => appendFileSync(path, `new ${appended++}\n`), 20);
  try {
    const saved = await test.save(await test.begin(path), [replace(5, 'mine')]);
    expect(saved).toMatchObject({ saved: true });
    await pause(50);
  } finally {
    clearInterval(growth);
  }
  const lines = readFileSync(path, 'utf8').split('\n');
  expect(lines[5]).toBe('mine');
  expect(lines.slice(300_000, -1)).toEqual(Array.from({ length: appended }, (_, n) => `new ${n}`));
});

describe('lines to edit', () => {
  const load = async (content: string | Uint8Array, request: object) => {
    const test = setUp();
    const path = test.write('a.txt', content);
    await test.page.reopen(path);
    await test.files.registry.sessionFor(path).buildIndex();
    return test.page.editLoad(path, request);
  };

  it.each<[string, string | Uint8Array, object, object]>([
    [
      'a small file',
      'a\r\nb\n\n',
      {},
      { lines: ['a', 'b', ''], startLine: 0, endLine: 3, hasMoreAfter: false },
    ],
    ['carriage returns that belong to the text', 'a\rb\r\r\nc\r', {}, { lines: ['a\rb', 'c\r'] }],
    ['the end of a file', 'a\n', { startLine: 1 }, { lines: [], hasMoreBefore: true, hasMoreAfter: false }],
    [
      'lines before another',
      'a\nb\nc\nd\n',
      { endLine: 3, maxLines: 2 },
      { lines: ['b', 'c'], startLine: 1 },
    ],
    ['few long lines', `${'x'.repeat(300_000)}\n`.repeat(9), {}, { endLine: 3, hasMoreAfter: true }],
    [
      'few long lines before another',
      `${'x'.repeat(300_000)}\n`.repeat(9),
      { endLine: 8 },
      { startLine: 6, endLine: 8 },
    ],
    [
      'a heavy stretch before a line',
      `${'x'.repeat(300_000)}\n`.repeat(30),
      { endLine: 29 },
      { code: 'window-too-heavy' },
    ],
    [
      'a line too long for the window',
      `a\n${'x'.repeat(800_000)}\n`,
      { startLine: 1 },
      { code: 'line-too-large', lineNo: 1 },
    ],
    [
      'a line too long before another',
      `a\n${'x'.repeat(800_000)}\nb\n`,
      { endLine: 2 },
      { code: 'line-too-large', lineNo: 1 },
    ],
    [
      'what stands before an endless line',
      `a\n${'x'.repeat(30_000_000)}\nb`,
      {},
      { endLine: 1, hasMoreAfter: true },
    ],
    ['an endless line', `a\n${'x'.repeat(30_000_000)}\nb`, { startLine: 1 }, { code: 'line-too-large' }],
    ['UTF-16', Buffer.from('\ufeffa\nb\n', 'utf16le'), {}, { code: 'not-editable' }],
  ])('are those of %s', async (_, content, request, expected) => {
    expect(await load(content, request)).toMatchObject(expected);
  });

  it('are those of the file as it is now, or none', async () => {
    const test = setUp();
    const path = test.write('a.txt', 'a\n');
    await test.begin(path);
    appendFileSync(path, 'b\n');
    const window = (await test.page.editLoad(path)) as EditWindow;
    expect(window).toMatchObject({ lines: ['a', 'b'], totalLines: 2 });
    expect(await test.save(window, [replace(1, 'c')])).toMatchObject({ saved: true });
    writeFileSync(path, 'another\n');
    expect(await test.page.editLoad(path)).toMatchObject({ code: 'stamp-mismatch' });
  });
});
