import {
  chmodSync,
  lstatSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { hasLinks } from '../../bigfile/test-system.ts';
import type { FileStamp } from '../../core/app/file-version.ts';
import { lineHash } from '../../core/edit/line-hash.ts';
import { createEdits } from '../../table/edits.ts';
import { setUp } from './test-support.ts';

const differences = (a: Buffer, b: Buffer) => [...a].filter((byte, at) => byte !== b[at]).length;

it('changes one byte for one letter, whatever else the file holds', async () => {
  const lines = Array.from({ length: 40 }, (_, n) => `"${n}","12"" rack","b","é, ß"`);
  const before = Buffer.from(`\ufeff${lines.join('\r\n')}`);
  const test = setUp();
  const path = test.write('a.csv', before);
  const { page, reopen, table } = test.window();
  await reopen(path);
  await table.sort(path, 0, 'desc', ',', 0);

  const edits = createEdits(',');
  edits.apply([{ row: 39, col: 2, before: 'b', after: 'c' }], () => lines[39]!);
  const changes = [...edits.pending].map(([row, line]) => ({ row, line }));
  const stamp = await table.fileStamp(path);
  const reply = await table.saveCells(path, changes, stamp as never);
  expect(reply).toEqual({
    ...{ ok: true, touched: 1, lost: 0, stamp: await table.fileStamp(path) },
    lineCount: { count: 40, exact: true, filtered: false },
    rows: expect.objectContaining({ sort: null }),
  });
  const after = readFileSync(path);
  expect([after.length, differences(after, before)]).toEqual([before.length, 1]);
  expect(test.rebaseWatch).toHaveBeenCalledOnce();
  expect(test.pushes.map(({ channel }) => channel)).toContain('book:content-replaced');
  // The rows stand in the order of the file again.
  const { lines: last } = await test.files.registry.viewOf(page, path).readLines(39, 1);
  expect(last).toEqual([lines[39]!.replace('"b"', '"c"')]);
});

it.each([
  ['in the middle of a file', 'id,name\r\n1,"a\r1"\r\n2,b\r\n', [1, '9,"a\r1"']],
  ['at the end of a file', 'id,name\n2,b\n1,"a\r1"\r', [2, '9,"a\r1"']],
] as const)('changes a cell beside a lone carriage return %s, and no other byte', async (_, before, edit) => {
  const test = setUp();
  const path = test.write('a.csv', before);
  const { reopen, table } = test.window();
  await reopen(path);
  const [row, line] = edit;
  expect(await table.saveCells(path, [{ row, line }], null)).toMatchObject({ ok: true });
  expect(readFileSync(path, 'latin1')).toBe(before.replace('1,', '9,'));
});

it('writes nothing over what another program has written, nor what it can\u2019t hold', async () => {
  const test = setUp();
  const path = test.write('a.csv', Buffer.from('b4ba2c310a', 'hex'));
  const { reopen, table } = test.window();
  await reopen(path);
  const stamp = (await table.fileStamp(path)) as { mtimeMs: number; size: number };
  expect(await table.saveCells(path, [{ row: 0, line: '😀,1' }], stamp)).toMatchObject({
    ...{ ok: false, lost: 1, samples: ['😀'] },
  });
  writeFileSync(path, 'others');
  for (const expected of [stamp, null]) {
    const refused = await table.saveCells(path, [{ row: 0, line: 'x' }], expected);
    expect(refused.error).toContain('文件已被其他程序修改');
  }
  expect([readFileSync(path, 'utf8'), readdirSync(test.folder)]).toEqual(['others', ['a.csv']]);

  await reopen(path);
  const saving = table.saveCells(path, [{ row: 0, line: 'x' }], null);
  // The copy is being written.
  while (readdirSync(test.folder).length === 1) await new Promise(setImmediate);
  writeFileSync(path, 'late');
  const late = 'what another program has written during the save';
  expect(await saving, late).toMatchObject({ ok: false, error: expect.stringContaining('其他程序') });
  expect([readFileSync(path, 'utf8'), readdirSync(test.folder)], late).toEqual(['late', ['a.csv']]);
});

it.runIf(hasLinks)('keeps a link a link, and a file its mode', async () => {
  const test = setUp();
  const real = test.write('real.csv', 'a,b\n');
  const link = join(test.folder, 'link.csv');
  symlinkSync(real, link);
  chmodSync(real, 0o640);
  const { reopen, table } = test.window();
  await reopen(link);
  expect(await table.saveCells(link, [{ row: 0, line: 'a,c' }], null)).toMatchObject({ touched: 1 });
  expect([readFileSync(real, 'utf8'), lstatSync(link).isSymbolicLink()]).toEqual(['a,c\n', true]);
  expect(statSync(link).mode & 0o777).toBe(0o640);
});

it('refuses values of lines that a shorter table has no more, alone and beside others', async () => {
  const test = setUp();
  const path = test.write('a.csv', 'a,b\n1,2\n3,4\n');
  const { reopen, reload, table } = test.window();
  await reopen(path);
  const stamp = (await table.fileStamp(path)) as FileStamp;
  writeFileSync(path, 'a,b\n1,2\n');
  await reload(path);
  const [there, gone] = [
    { row: 1, line: '1,x' },
    { row: 2, line: '3,x' },
  ];
  for (const expected of [stamp, null]) {
    for (const edits of [[gone], [there, gone]]) {
      expect(await table.saveCells(path, edits, expected)).toMatchObject({
        ok: false,
        error: /其他程序修改/,
      });
    }
  }
  expect(readFileSync(path, 'utf8')).toBe('a,b\n1,2\n');
});

it('loses no cell when two windows save at one moment', async () => {
  const test = setUp();
  const path = test.write('a.csv', 'a,b\n1,2\n3,4\n');
  const windows = [test.window(), test.window()];
  for (const { reopen, table } of windows) {
    await reopen(path);
    await table.sort(path, 0, 'desc', ',', 1);
  }
  const save = ({ table }: (typeof windows)[0], row: number, was: string, line: string) =>
    table.saveCells(path, [{ row, line, was: lineHash(was) }], null);
  const answers = await Promise.all([save(windows[0]!, 1, '1,2', '1,x'), save(windows[1]!, 2, '3,4', '3,y')]);
  expect(answers.map(({ ok }) => ok)).toEqual([true, false]);
  expect(answers[1]!.error).toContain('正在保存');
  // The rows of the other window still hold: they stand where they stood.
  expect((await windows[1]!.bigfile.readLines(path, 0, 2)).lines).toEqual(['3,4', '1,x']);
  expect(await save(windows[1]!, 2, '3,4', '3,y')).toMatchObject({ ok: true });
  expect(await save(windows[1]!, 1, '1,2', '1,z')).toMatchObject({ ok: false, error: /其他程序/ });
  expect(readFileSync(path, 'utf8')).toBe('a,b\n1,x\n3,y\n');
});
