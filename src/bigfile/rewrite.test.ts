import { closeSync, fstatSync, mkdtempSync, openSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import type { LineOp } from '../core/edit/operations.ts';
import type { EncodingId } from '../core/text/encodings.ts';
import { type RewriteRequest, rewriteWithOps } from './rewrite.ts';

const folder = () => {
  const made = mkdtempSync(join(tmpdir(), 'kovi-rewrite-'));
  onTestFinished(() => rmSync(made, { recursive: true, force: true }));
  return made;
};

/** As one piece of text, byte by byte. */
async function rewrite(
  content: string,
  ops: readonly LineOp[],
  more: Partial<RewriteRequest> = {},
): Promise<string> {
  const path = join(folder(), 'file');
  writeFileSync(path, content, 'latin1');
  const fd = openSync(path, 'r');
  const parts: Buffer[] = [];
  const baseLineCount =
    content.replace('\u00ef\u00bb\u00bf', '').split('\n').length - Number(/(^|\n)$/.test(content));
  try {
    const write = async (bytes: Uint8Array) => void parts.push(Buffer.from(bytes));
    const source = { fd, size: fstatSync(fd).size };
    await rewriteWithOps(write, { source, ops, encoding: 'utf8', baseLineCount, ...more });
  } finally {
    closeSync(fd);
  }
  return Buffer.concat(parts).toString('latin1');
}

const replace = (base: number, text: string): LineOp => ({ kind: 'replace', base, text });
const insert = (base: number, text: string): LineOp => ({ kind: 'insert', base, text });
const remove = (base: number): LineOp => ({ kind: 'delete', base });

it.each<[what: string, before: string, ops: readonly LineOp[], after: string]>([
  [
    'keeps each line end',
    'a\r\nb\nc\r\nd',
    [replace(0, 'x'), replace(1, 'y'), replace(3, 'z')],
    'x\r\ny\nc\r\nz',
  ],
  ['gives new lines the usual end', 'a\r\nb\r\nc\n', [insert(1, 'n')], 'a\r\nn\r\nb\r\nc\n'],
  ['appends behind an unfinished line', 'a\nb\nc', [insert(3, 'y')], 'a\nb\nc\ny'],
  ['appends before the last line end', 'a\nb\n', [insert(2, 'c')], 'a\nb\nc\n'],
  ['deletes the last line with the end before it', 'a\r\nb', [remove(1)], 'a'],
  ['puts lines into an empty file', '', [insert(0, 'x'), insert(0, 'y')], 'x\ny'],
  ['takes everything out', 'a\nb\n', [remove(0), remove(1)], ''],
  [
    'leaves what it can\u2019t read alone',
    'a\xff\n\xb4\xba\rc\nb',
    [replace(2, 'x')],
    'a\xff\n\xb4\xba\rc\nx',
  ],
])('%s', async (_what, before, ops, after) => {
  expect(await rewrite(before, ops)).toBe(after);
});

it('writes the byte-order mark that the encoding has', async () => {
  const mark = '\u00ef\u00bb\u00bf';
  expect(await rewrite(`${mark}a\n`, [replace(0, 'b')], { encoding: 'utf8-bom' })).toBe(`${mark}b\n`);
  expect(await rewrite('a\n', [replace(0, 'b')], { encoding: 'utf8-bom' })).toBe(`${mark}b\n`);
});

it.each<[code: string, ops: readonly LineOp[], more?: { encoding?: EncodingId; baseLineCount?: number }]>([
  ['newline', [replace(0, '\ufffd'), replace(1, 'a\rb')]],
  ['replacement-char', [replace(0, 'a\ufffd')]],
  ['encoding', [replace(0, '😀')], { encoding: 'gbk' }],
  ['invalid-ops', [replace(1, 'a'), replace(0, 'b')]],
  ['invalid-ops', [replace(4, 'a')], { baseLineCount: 9 }],
  ['line-count-mismatch', [replace(0, 'a')], { baseLineCount: 2 }],
  ['line-count-mismatch', [replace(0, 'a')], { baseLineCount: 4 }],
])('refuses with %s', async (code, ops, more) => {
  await expect(rewrite('1\n2\n3\n', ops, more)).rejects.toMatchObject({ code });
});

it('does over any chunks what it does in memory', async () => {
  let seed = 7;
  const random = (below: number) => {
    seed = (seed * 1103515245 + 12345) % 2 ** 31;
    return Math.floor((seed / 2 ** 31) * below);
  };
  for (let round = 0; round < 8; round++) {
    const end = random(2) ? '\r\n' : '\n';
    // Some lines are as long as a chunk, so that line ends fall on both sides of a chunk's.
    const lines = Array.from({ length: 8 }, (_, base) => {
      return `l${base}`.padEnd(base > 0 && random(4) === 0 ? 2 ** 20 - 5 + random(6) : 3, 'x');
    });
    const isFinished = random(2) === 0;
    const ops = lines.flatMap((_, base) => [
      ...(random(4) ? [] : [insert(base, `new ${base}`)]),
      ...(random(3) ? [] : [random(2) ? replace(base, `r${base}`) : remove(base)]),
    ]);
    const expected = lines.flatMap((line, base) => {
      const here = ops.filter((op) => op.base === base);
      const texts = here.flatMap((op) => (op.kind === 'delete' ? [] : [op.text]));
      return here.some(({ kind }) => kind !== 'insert') ? texts : [...texts, line];
    });
    const fileOf = (texts: readonly string[]) =>
      texts.join(end) + (isFinished && texts.length > 0 ? end : '');
    const result = await rewrite(fileOf(lines), ops);
    // A text of megabytes would fill the report.
    expect(result === fileOf(expected), `round ${round}`).toBe(true);
  }
});
