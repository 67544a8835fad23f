import { closeSync, openSync, truncateSync } from 'node:fs';
import { describe, expect, it, onTestFinished } from 'vitest';
import { type EncodingId, selectableEncodings } from '../core/text/encodings.ts';
import { SCAN_CHUNK_BYTES } from '../core/text/large-file-limits.ts';
import { bytePositions } from './character-bytes.ts';
import { decode } from './decoder.ts';
import { lineStartFrom } from './line-pieces.ts';
import { type LineWalkOptions, walkLines } from './line-walker.ts';
import { type FileSource, LINE_FEED } from './reads.ts';
import { randomBytes, temporaryFile } from './test-support.ts';

interface Line {
  readonly text: string;
  readonly line: number;
  readonly start: number;
}

function sourceOf(content: string | Buffer): FileSource {
  const fd = openSync(temporaryFile(content), 'r');
  onTestFinished(() => closeSync(fd));
  return { fd, size: Buffer.byteLength(content) };
}

/** Cuts the bytes at every line feed and decodes each line with its own. */
function naiveLines(bytes: Buffer, encoding: EncodingId): Line[] {
  const lines: Line[] = [];
  for (let start = 0; start < bytes.length; ) {
    const lineFeed = bytes.indexOf(LINE_FEED, start);
    const end = lineFeed < 0 ? bytes.length : lineFeed + 1;
    const text = decode(bytes.subarray(start, end), encoding).replace(/\n$/, '');
    lines.push({ text, line: lines.length, start });
    start = end;
  }
  return lines;
}

function linesOf(source: FileSource, options: LineWalkOptions): Line[] {
  const lines: Line[] = [];
  walkLines(source, (text, line, start) => lines.push({ text, line, start }), options);
  return lines;
}

describe('line walker', () => {
  it.each(selectableEncodings())(
    'agrees with a naive split of random bytes in %s, in slices of any size',
    (encoding) => {
      const bytes = randomBytes(3000, 11);
      const source = sourceOf(bytes);
      const expected = naiveLines(bytes, encoding);
      for (const budgetBytes of [1, 2, 7, 100, 2999, 3000, undefined]) {
        const lines: Line[] = [];
        let next = { nextByte: 0, nextLine: 0, done: false };
        while (!next.done) {
          const options = {
            fromByte: next.nextByte,
            fromLine: next.nextLine,
            encoding,
            ...(budgetBytes && { budgetBytes }),
          };
          next = walkLines(source, (text, line, start) => lines.push({ text, line, start }), options);
          expect(next.nextByte).toBe(expected[next.nextLine]?.start ?? bytes.length);
        }
        expect(lines).toEqual(expected);
      }
    },
  );

  it.each(selectableEncodings())('finds the raw bytes of every character in %s', (encoding) => {
    const source = sourceOf(randomBytes(20_000, 5));
    walkLines(
      source,
      (text, _line, _start, raw) => {
        const positionOf = bytePositions(raw, text.length, encoding);
        for (let i = 0; i <= text.length; i++) {
          // Inside a surrogate pair, or inside a Big5 code that stands for a letter and its accent.
          if (/[\udc00-\udfff]|\u0304|\u030c/.test(text[i] ?? '')) continue;
          const position = positionOf(i);
          const rest = Buffer.concat([raw.bytes.subarray(position, raw.to), Buffer.of(LINE_FEED)]);
          if (decode(rest, encoding) !== `${text.slice(i)}\n`) expect.fail(`${i} of ${JSON.stringify(text)}`);
        }
      },
      { encoding },
    );
  });

  it('delivers only the lines that hold a needle, with their own numbers and starts', () => {
    const bytes = randomBytes(200_000, 3);
    const source = sourceOf(bytes);
    const needles = ['ERROR', '订单'].map((text) => ({ bytes: Buffer.from(text), ignoreCase: true }));
    const expected = naiveLines(bytes, 'utf8').filter(({ start }) => {
      const line = bytes.subarray(start, bytes.indexOf(LINE_FEED, start)).toString('latin1');
      return /error/i.test(line) || line.includes(needles[1]!.bytes.toString('latin1'));
    });
    expect(expected.length).toBeGreaterThan(100);
    expect(linesOf(source, { needles })).toEqual(expected);
    const sum = walkLines(source, () => {}, { needles });
    expect(sum).toMatchObject({ nextLine: naiveLines(bytes, 'utf8').length, done: true });
  });

  it('gathers a line longer than a read and goes on behind it', () => {
    const long = '长'.repeat(SCAN_CHUNK_BYTES);
    const source = sourceOf(`a\n${long}\nb`);
    expect(linesOf(source, { budgetBytes: 3 })).toEqual([
      { text: 'a', line: 0, start: 0 },
      { text: long, line: 1, start: 2 },
    ]);
    expect(linesOf(source, {}).at(-1)).toEqual({ text: 'b', line: 2, start: 3 + long.length * 3 });
  });

  it.each([
    [
      '\ufeffa\nb',
      'utf8-bom',
      [
        ['a', 3],
        ['b', 5],
      ],
    ],
    [
      'abcd\nb',
      'utf8-bom',
      [
        ['abcd', 0],
        ['b', 5],
      ],
    ],
    ['\ufeffa', 'utf8', [['\ufeffa', 0]]],
    ['\ufeff', 'utf8-bom', [['', 3]]],
    [
      'a\r\n\n',
      'utf8',
      [
        ['a\r', 0],
        ['', 3],
      ],
    ],
    ['', 'utf8', []],
  ] as const)('%j in %s', (content, encoding, expected) => {
    expect(linesOf(sourceOf(content), { encoding }).map(({ text, start }) => [text, start])).toEqual(
      expected,
    );
  });

  it('stops at a refused line, which the next walk delivers first', () => {
    const source = sourceOf('a\nbb\nccc\ndddd\n');
    const end = walkLines(source, (_text, line) => line < 3);
    expect(end).toEqual({ nextByte: 9, nextLine: 3, done: false, shortened: false });
  });

  it('says that a file became shorter than its size', () => {
    const path = temporaryFile('a\nb\nccc');
    truncateSync(path, 5);
    const fd = openSync(path, 'r');
    onTestFinished(() => closeSync(fd));
    expect(walkLines({ fd, size: 7 }, () => {})).toMatchObject({ nextByte: 4, done: false, shortened: true });
  });

  it('finds the first line start from any byte', () => {
    const bytes = randomBytes(500, 9);
    const source = sourceOf(bytes);
    const starts = naiveLines(bytes, 'latin1').map((line) => line.start);
    for (let position = 0; position < bytes.length; position++) {
      expect(lineStartFrom(source, position, bytes.length)).toBe(
        starts.find((start) => start >= position) ?? -1,
      );
      expect(lineStartFrom(source, position, position + 1)).toBe(starts.includes(position) ? position : -1);
    }
  });
});
