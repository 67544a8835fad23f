import { execFileSync } from 'node:child_process';
import {
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { compileQuery, replaceInLine } from '../core/text/query.ts';
import { replaceToFile, transcodeToFile, writeExtract, writeLines } from './copies.ts';
import { decode, encode } from './decoder.ts';
import { randomBytes, temporaryFile } from './test-support.ts';
import { hasLinks, isWindows } from './test-system.ts';

const sliceBytes = 500;
const beside = (path: string) => join(dirname(path), 'copy.txt');
const read = (path: string) => readFileSync(path, 'latin1');

describe('a copy with replacements', () => {
  it.each(['utf8', 'gbk', 'gb18030', 'latin1'] as const)(
    'changes no byte around the matches in %s',
    async (encoding) => {
      const bytes = randomBytes(20_001, 13);
      const path = temporaryFile(bytes);
      const query = { text: 'ERROR|aa|错', mode: 'regex', ignoreCase: true };
      const result = await replaceToFile(path, query, '[[$&]]', beside(path), { encoding, sliceBytes });
      const source = bytes.toString('latin1');
      const copy = read(beside(path));
      expect(copy.replace(/\[\[|\]\]/g, '')).toBe(source.endsWith('\n') ? source : `${source}\n`);
      expect(result.occurrences).toBe(decode(bytes, encoding).match(/error|aa|错/gi)!.length);
      expect(copy.split('[[')).toHaveLength(result.occurrences + 1);
      expect(result).toMatchObject({ bytes: copy.length, lost: 0 });
      expect(readFileSync(path).equals(bytes)).toBe(true);
    },
  );

  it('agrees with the preview on clean text', async () => {
    const lines = ['订单 1：已取消，已取消\r', '', 'é 已取消', '取消'];
    const path = temporaryFile(encode(lines.join('\n'), 'gb18030').bytes);
    const query = { text: '已(取)?消', mode: 'regex' };
    await replaceToFile(path, query, '完成$1', beside(path), { encoding: 'gb18030' });
    const compiled = compileQuery(query, 'gb18030');
    const expected = lines.map((line) => `${replaceInLine(line, compiled, '完成$1').text}\n`);
    expect(decode(readFileSync(beside(path)), 'gb18030')).toBe(expected.join(''));
  });

  it('changes only the lines it is told to', async () => {
    const path = temporaryFile('a\n'.repeat(1000));
    const result = await replaceToFile(path, 'a', 'b', beside(path), { onlyLines: [3, 700], sliceBytes });
    expect(result).toMatchObject({ lines: 2, occurrences: 2 });
    const lines = read(beside(path)).split('\n');
    expect(lines.flatMap((line, i) => (line === 'b' ? [i] : []))).toEqual([3, 700]);
  });

  it.each([
    ['\ufeffa\n', 'utf8-bom', '\ufeffb\n'],
    ['a', 'utf8-bom', '\ufeffb\n'],
    ['\ufeffa', 'utf8', '\ufeffb\n'],
    ['', 'utf8', ''],
  ] as const)('of %j in %s', async (content, encoding, expected) => {
    const path = temporaryFile(content);
    await replaceToFile(path, 'a', 'b', beside(path), { encoding });
    expect(readFileSync(beside(path), 'utf8')).toBe(expected);
  });
});

describe('extracted lines', () => {
  it('are copied byte for byte, with their numbers when asked for', async () => {
    const path = temporaryFile(Buffer.from('x\xff1\r\ny\nx2', 'latin1'));
    expect(await writeExtract(path, 'x', beside(path), { sliceBytes: 3 })).toMatchObject({
      written: 2,
      bytes: 8,
    });
    expect(read(beside(path))).toBe('x\xff1\r\nx2\n');
    await writeExtract(path, 'x', beside(path), { withLineNumbers: true, sliceBytes: 3 });
    expect(read(beside(path))).toBe('1\tx\xff1\r\n3\tx2\n');
  });
});

describe('another encoding', () => {
  it('is written with a count of what it cannot hold', async () => {
    const path = temporaryFile('€ 春\n😀€'.repeat(300));
    const result = await transcodeToFile(path, beside(path), { to: 'gbk', sliceBytes });
    expect(result).toMatchObject({ lines: 301, lost: 300, samples: ['😀'] });
    expect(decode(readFileSync(beside(path)), 'gbk')).toBe(`${'€ 春\n?€'.repeat(300)}\n`);
  });

  it('gains or loses nothing but the mark within UTF-8', async () => {
    const path = temporaryFile(Buffer.from('a\xff\n', 'latin1'));
    await transcodeToFile(path, beside(path), { to: 'utf8-bom' });
    expect(read(beside(path))).toBe('\xef\xbb\xbfa\xff\n');
    await transcodeToFile(beside(path), path, { from: 'utf8-bom', to: 'utf8' });
    expect(read(path)).toBe('a\xff\n');
  });
});

describe('rows', () => {
  it('are written as they are given', async () => {
    const path = temporaryFile('');
    const rows = [{ line: 4, text: '春' }, { text: 'b' } as { line: number; text: string }];
    expect(await writeLines(path, rows, { withLineNumbers: true })).toMatchObject({
      written: 2,
      bytes: 10,
      lost: 0,
    });
    expect(readFileSync(path, 'utf8')).toBe('5\t春\n1\tb\n');
  });
});

describe('every copy', () => {
  const copies = (path: string, target: string, options = {}) => [
    () => writeExtract(path, 'a', target, options),
    () => replaceToFile(path, 'a', 'b', target, options),
    () => transcodeToFile(path, target, options),
  ];

  it('refuses to write into its own source, whatever it is called', async () => {
    const path = temporaryFile('abc');
    const [link, hardLink] = [join(dirname(path), 'link'), join(dirname(path), 'hard')];
    if (hasLinks) symlinkSync(path, link);
    linkSync(path, hardLink);
    for (const target of [
      path,
      ...(hasLinks ? [link] : []),
      hardLink,
      join(dirname(path), '.', 'file.txt'),
    ]) {
      for (const copy of copies(path, target)) {
        await expect(copy()).rejects.toThrow('不能写入原文件本身，请换一个文件名');
      }
    }
    expect(read(path)).toBe('abc');
  });

  it('leaves the old file when it fails or is cancelled', async () => {
    const path = temporaryFile('abc\n'.repeat(1000));
    const target = beside(path);
    writeFileSync(target, 'old');
    let slices = 0;
    for (const copy of copies(path, target, { sliceBytes, shouldAbort: () => ++slices % 3 === 0 })) {
      await expect(copy()).rejects.toThrow();
    }
    for (const change of [() => truncateSync(path, 2000), () => writeFileSync(path, 'xyz\n'.repeat(1000))]) {
      for (const copy of copies(path, target, { sliceBytes: 1000, onProgress: change })) {
        writeFileSync(path, 'abc\n'.repeat(1000));
        utimesSync(path, 0, 0);
        await expect(copy()).rejects.toThrow('被改动');
      }
    }
    expect(read(target)).toBe('old');
    expect(readdirSync(dirname(path)).toSorted()).toEqual(['copy.txt', 'file.txt']);
  });

  type Obstacle = [name: string, make: (target: string) => unknown, message: string];
  const pipe: Obstacle = ['a pipe', (target) => execFileSync('mkfifo', [target]), '同名的文件夹或设备'];
  it.each<Obstacle>([
    ...(isWindows ? [] : [pipe]),
    ['a folder', (target: string) => mkdirSync(target), '同名的文件夹或设备'],
    ['a protected file', (target: string) => writeFileSync(target, 'old', { mode: 0o444 }), '同名的只读文件'],
  ])('leaves %s alone', async (_, make, message) => {
    const path = temporaryFile('abc');
    make(beside(path));
    const before = statSync(beside(path));
    for (const copy of copies(path, beside(path))) await expect(copy()).rejects.toThrow(message);
    expect(statSync(beside(path))).toEqual(before);
    expect(readdirSync(dirname(path))).toHaveLength(2);
  });

  it('refuses what cannot be written before it creates anything', async () => {
    const path = temporaryFile('abc');
    const big5 = { encoding: 'big5' } as const;
    const message = '不支持转换为 Big5（繁体中文）';
    await expect(writeExtract(path, 'a', beside(path), big5)).rejects.toThrow(message);
    await expect(replaceToFile(path, 'a', 'b', beside(path), big5)).rejects.toThrow(message);
    await expect(transcodeToFile(path, beside(path), { to: 'big5' })).rejects.toThrow(message);
    await expect(writeExtract(path, '', beside(path))).rejects.toThrow('查询无效');
    expect(readdirSync(dirname(path))).toEqual(['file.txt']);
  });
});
