import { appendFileSync, truncateSync, writeFileSync } from 'node:fs';
import { describe, expect, it, onTestFinished } from 'vitest';
import { type EncodingId, selectableEncodings } from '../core/text/encodings.ts';
import { decode } from './decoder.ts';
import { IndexClosedError, LineIndex } from './line-index.ts';
import { randomBytes, randomNumbers, temporaryFile } from './test-support.ts';

function indexOf(content: string | Buffer, encoding: EncodingId = 'utf8'): LineIndex {
  const index = new LineIndex(temporaryFile(content), { encoding });
  onTestFinished(() => index.close());
  return index;
}

function naiveLines(bytes: Buffer, encoding: EncodingId): string[] {
  const lines = decode(bytes, encoding).split('\n');
  return bytes.length === 0 || bytes.at(-1) === 10 ? lines.slice(0, -1) : lines;
}

const numbered = (count: number) =>
  Array.from({ length: count }, (_, i) => `第 ${i} 行 ${'x'.repeat(i % 90)}`);

describe('line index', () => {
  it.each(selectableEncodings())(
    'reads every window of random bytes in %s as a naive split has it',
    (encoding) => {
      const bytes = randomBytes(60_000, 21);
      const lines = naiveLines(bytes, encoding);
      const index = indexOf(bytes, encoding);
      const next = randomNumbers(4);
      while (!index.complete) {
        index.build(1 + next(9000));
        for (let i = 0; i < 10; i++) {
          const [start, count] = [next(lines.length + 10), 1 + next(600)];
          expect(index.readLines(start, count)).toEqual(lines.slice(start, start + count));
        }
      }
      expect(index.getLineCount()).toEqual({ count: lines.length, exact: true });
      const rows = Array.from({ length: 500 }, () => next(lines.length));
      for (const wanted of [rows, rows.toSorted((a, b) => a - b)]) {
        expect(index.readLinesAt(wanted)).toEqual(wanted.map((row) => lines[row]));
      }
    },
  );

  it.each([
    ['', 0, true, []],
    ['\n', 1, true, ['']],
    ['a\nb', 2, false, ['a', 'b']],
    ['a\r\nb\r\n', 2, true, ['a\r', 'b\r']],
  ])('%j', (content, count, endsWithNewline, lines) => {
    const index = indexOf(content);
    expect(index.readLines(0, 10)).toEqual([]);
    expect(index.build()).toEqual({ scanned: content.length, done: true, lineCount: count });
    expect(index.endsWithNewline).toBe(endsWithNewline);
    expect(index.readLines(0, 1000)).toEqual(lines);
    expect(index.readLines(count, 1)).toEqual([]);
    expect(index.readFirstScreen()).toMatchObject({ lines: lines.slice(0, 200), cut: false });
  });

  it('begins no line at an anchor behind the last line feed', () => {
    const index = indexOf('x\n'.repeat(256));
    index.build();
    expect([index.anchorCount, index.anchors[1], index.lineCount]).toEqual([2, 512, 256]);
    expect(index.readLines(255, 5)).toEqual(['x']);
    expect(index.readLines(256, 5)).toEqual([]);
  });

  it('builds off the event loop what it builds on it, also when other calls come in between', async () => {
    const content = Buffer.from(`${numbered(40_000).join('\n')}\n`);
    const expected = indexOf(content);
    expected.build();
    const index = indexOf(content);
    const first = index.buildAhead(3_000_000);
    index.build(1_500_000);
    await first;
    while (!(await index.buildAhead(2_000_000)).done);
    expect(index.lineCount).toBe(40_000);
    expect(index.anchors.subarray(0, index.anchorCount)).toEqual(
      expected.anchors.subarray(0, expected.anchorCount),
    );
  });

  it('rejects a build whose index is closed meanwhile', async () => {
    const index = indexOf('a\n'.repeat(100));
    const build = index.buildAhead(1000);
    index.close();
    index.close();
    await expect(build).rejects.toBeInstanceOf(IndexClosedError);
    expect(() => index.readFirstScreen()).toThrow(IndexClosedError);
  });

  it('shows the first screen in whole lines, and the start of a line that is longer', () => {
    const text = numbered(3000).join('\n');
    const screen = indexOf(text).readFirstScreen(400);
    expect(screen).toMatchObject({ lines: numbered(400), cut: false });
    const all = indexOf(text).readFirstScreen(5000);
    expect(all.lines).toEqual(numbered(all.lines.length));

    const long = indexOf('长'.repeat(30_000)).readFirstScreen();
    expect(long).toEqual({ lines: ['长'.repeat(21_845)], cut: true });
  });

  it('shows nothing of a file that was emptied since it was opened', () => {
    const index = indexOf('abc');
    truncateSync(index.path);
    expect(index.readFirstScreen()).toEqual({ lines: [], cut: false });
    expect(index.estimateLineCount()).toBe(1);
  });

  it('estimates the number of lines from samples', () => {
    expect(indexOf('a\nb\nc').estimateLineCount()).toBe(2);
    expect(indexOf('abc').estimateLineCount()).toBe(1);
    const many = indexOf(numbered(50_000).join('\n')).getLineCount();
    expect(many.exact).toBe(false);
    expect(Math.abs(many.count - 50_000) / 50_000).toBeLessThan(0.02);
  });

  it('bounds an answer by bytes and says where it cut', () => {
    const index = indexOf(`aa\nbb\n${'长'.repeat(50)}\ncc`);
    index.build();
    expect(index.readLinesWithin(0, 10, 6)).toEqual({ lines: ['aa', 'bb'], cut: true });
    expect(index.readLinesWithin(0, 2, 6)).toEqual({ lines: ['aa', 'bb'], cut: false });
    expect(index.readLinesWithin(0, 10, 20)).toEqual({ lines: ['aa', 'bb'], cut: true });
    expect(index.readLinesWithin(2, 10, 20)).toEqual({ lines: ['长'.repeat(6)], cut: true });
    expect(index.readLinesWithin(2, 10, 1000)).toEqual({ lines: ['长'.repeat(50), 'cc'], cut: false });
    expect(index.readLinesWithin(9, 10, 1000)).toEqual({ lines: [], cut: false });
  });

  it('takes up appended lines', () => {
    const index = indexOf('a');
    index.build();
    const append = (text: string) => {
      appendFileSync(index.path, text);
      return index.extend();
    };
    expect(index.extend()).toEqual({ grew: false, addedLines: 0, truncated: false });
    expect(append('b')).toEqual({ grew: true, addedLines: 0, truncated: false });
    expect(append('\n')).toEqual({ grew: true, addedLines: 0, truncated: false });
    expect(append('c\nd')).toEqual({ grew: true, addedLines: 2, truncated: false });
    expect(index.readLines(0, 9)).toEqual(['ab', 'c', 'd']);
  });

  it('leaves the growth of an unfinished index to the next slices', () => {
    const index = indexOf('a\nb\n');
    index.build(2);
    appendFileSync(index.path, 'c');
    expect(index.extend()).toEqual({ grew: true, addedLines: 0, truncated: false });
    expect(index.complete).toBe(false);
    expect(index.build()).toEqual({ scanned: 3, done: true, lineCount: 3 });
  });

  it('keeps to what it knows when the file became shorter', () => {
    const index = indexOf('a\nb\nc\n');
    index.build(2);
    truncateSync(index.path, 2);
    expect(index.extend()).toEqual({ grew: false, addedLines: 0, truncated: true });
    expect(index.build()).toEqual({ scanned: 0, done: false, lineCount: 1 });
    expect(index.readLines(0, 5)).toEqual(['a']);
  });

  it('changes its encoding without a read', () => {
    const index = indexOf('\ufeff春\n', 'utf8-bom');
    index.build();
    writeFileSync(index.path, '\ufeff秋\n');
    expect(index.readLine(0)).toBe('秋');
    expect(index.setEncoding('utf8-bom')).toBe(false);
    expect(index.setEncoding('utf8')).toBe(true);
    expect(index.readLine(0)).toBe('\ufeff秋');
    expect(() => index.setEncoding('utf-16le')).toThrow('utf-16le 的换行不是单字节，现有行索引对它不成立');
    expect(index.encoding).toBe('utf8');
  });
});
