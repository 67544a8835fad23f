import fs, { appendFileSync, readdirSync, readlinkSync, renameSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { expect, it, type Mock, onTestFinished, vi } from 'vitest';
import { inFolderTurn } from '../../bigfile/disk-turns.ts';
import { readAsync } from '../../bigfile/reads.ts';
import { OVERTAKEN } from './read-ahead.ts';
import { testFiles } from './test-support.ts';

const MIB = 1024 * 1024;
const text = (bytes: number) => 'a line of a log\n'.repeat(bytes / 16);

type Place = readonly [from: number, to: number];

/** The places that are read while everybody waits. */
function readsAtOnce(): Place[] {
  const places: Place[] = [];
  const { readSync } = fs;
  fs.readSync = ((fd: number, bytes: Buffer, offset: number, length: number, at: number) => {
    places.push([at, at + length]);
    return readSync(fd, bytes, offset, length, at);
  }) as typeof readSync;
  syncBuiltinESMExports();
  onTestFinished(() => {
    fs.readSync = readSync;
    syncBuiltinESMExports();
  });
  return places;
}

it.each([
  ['small', MIB],
  ['large', 40 * MIB],
])('has read what an open of a %s file looks at before anybody waits for it', async (_, size) => {
  const soon: Place[] = [];
  const read = ((fd: number, bytes: Buffer, offset: number, length: number, at: number) => {
    soon.push([at, at + length]);
    return readAsync(fd, bytes, offset, length, at);
  }) as typeof readAsync;
  const test = testFiles({ read });
  const page = test.window();
  const [path, other] = [test.write('a.log', text(size)), test.write('b.txt', '')];
  const atOnce = readsAtOnce();
  const expectReadAhead = async (what: string, ask: () => Promise<unknown>) => {
    for (const places of [soon, atOnce]) places.length = 0;
    await ask();
    expect(atOnce, what).not.toEqual([]);
    const late = atOnce.filter(([from, to]) => !soon.some(([start, end]) => start <= from && to <= end));
    expect(late, what).toEqual([]);
  };

  await expectReadAhead('the first time', () => page.reopen(path));
  await expectReadAhead('again', () => page.reload(path));
  appendFileSync(path, text(MIB));
  await expectReadAhead('again, grown', () => page.reload(path));
  writeFileSync(path, text(size).replaceAll('log', 'LOG'));
  await expectReadAhead('again, another one', () => page.reload(path));
  await page.reopen(other);
  await expectReadAhead('after another file', () => page.reopen(path));
  await page.reopen(other);
  appendFileSync(path, text(MIB));
  await expectReadAhead('after another file, grown', () => page.reopen(path));
  await page.encoding.set(path, 'latin1');
  await page.reopen(other);
  appendFileSync(path, text(MIB));
  await expectReadAhead('after another file, grown, in a chosen encoding', () => page.reopen(path));
});

/** Nothing more is asked in the folder until what this answers was called. */
function hang(folder: string): () => void {
  let comeBack!: () => void;
  const back = new Promise<void>((done) => {
    comeBack = done;
  });
  for (let i = 0; i < 100; i++) void inFolderTurn(join(folder, `${i}`), () => back);
  return comeBack;
}

it('leaves files alone that were chosen on a disk that hangs, but for the last one', async () => {
  const read = vi.fn(readAsync) as typeof readAsync & Mock;
  const test = testFiles({ read });
  const page = test.window();
  const [a, b, c] = ['a', 'b', 'c'].map((name) => test.write(`${name}.txt`, name));
  const comeBack = hang(test.folder);
  test.pick(a!);
  const inDialog = page.openFile();
  await expect.poll(() => test.pushes).toMatchObject([{ channel: 'file:chosen' }]);
  const chosen = [page.reopen(a!), page.reopen(b!), page.reload(a!), page.reopen(c!)];
  const elsewhere = testFiles();
  expect(await elsewhere.window().reopen(elsewhere.write('d.txt', 'd'))).toMatchObject({ firstLines: ['d'] });
  expect(read).not.toHaveBeenCalled();
  comeBack();
  const [{ error }, , , last] = (await Promise.all(chosen)) as [{ error?: string }, object, object, object];
  expect([error, last]).toMatchObject([expect.any(String), { firstLines: ['c'] }]);
  // The page would take an answer for a new choice.
  expect(await inDialog).toBeNull();
  expect(read).toHaveBeenCalledOnce();
});

it('looks at no picture that was overtaken while its disk hung', async () => {
  const test = testFiles();
  const comeBack = hang(test.folder);
  let isWanted = true;
  const open = test.files.openAnyFile(join(test.folder, 'gone.png'), test.window().page, {
    isWanted: () => isWanted,
  });
  isWanted = false;
  comeBack();
  await expect(open).rejects.toThrow(OVERTAKEN);
});

it.runIf(process.platform === 'linux')('leaves no file open, whatever becomes of an open', async () => {
  const test = testFiles();
  const [one, two] = [test.window(), test.window()];
  const [a, b] = [test.write('a.txt', text(MIB)), test.write('b.txt', text(MIB))];
  const targetOf = (fd: string) => {
    try {
      return readlinkSync(`/proc/self/fd/${fd}`);
    } catch {
      return '';
    }
  };
  const openNow = () =>
    readdirSync('/proc/self/fd')
      .map(targetOf)
      .filter((path) => path.startsWith(test.folder));
  const expectOpen = (files: readonly string[]) => expect.poll(openNow).toEqual(files);

  const overtaken = one.reopen(a);
  expect(await one.reopen(b)).toMatchObject({ kind: 'text' });
  expect(await overtaken).toMatchObject({ error: expect.any(String) });
  await expectOpen([b]);
  await Promise.all([one.reopen(b), two.reopen(b), two.reload(b)]);
  await expectOpen([b]);
  const closing = two.reopen(a);
  test.dead.add(two.page);
  test.ctx.records.end(two.page);
  await closing;
  await expectOpen([b]);
  const failing = () => {
    throw new Error('fails');
  };
  await expect(test.files.registry.readAhead(a, failing)).rejects.toThrow('fails');
  renameSync(a, b);
  await one.reopen(b);
  await expectOpen([b]);
  test.ctx.records.end(one.page);
  await expectOpen([]);
});
