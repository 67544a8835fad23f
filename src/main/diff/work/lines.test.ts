/*
 * Runs compareLines on real files and checks its answer against lines worked out in memory. The
 * helper `comparison` encodes two texts, writes them as the two sides, compares them and unpacks
 * the resulting runs into rows and stats. The first case checks small random inputs against the
 * plain rule for equal lines; the others build inputs large enough to pass through many reads and
 * to be told apart by a few known edits.
 */
import { closeSync, openSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, describe, expect, it } from 'vitest';
import { encode } from '../../../bigfile/decoder.ts';
import { randomNumbers, temporaryFolder } from '../../../bigfile/test-support.ts';
import { type DiffIgnore, normalizeLine } from '../../../core/diff/ignore.ts';
import { readRuns, statsOf, totalOf } from '../../../core/diff/runs.ts';
import type { EncodingId } from '../../../core/text/encodings.ts';
import { compareLines } from './lines.ts';

interface Side {
  readonly text: string;
  readonly encoding?: EncodingId;
}

/**
 * A final line feed closes the last line and begins no other: 'a\nb\n' gives ['a', 'b'], and ''
 * gives no lines.
 */
const linesOf = (text: string) => {
  const lines = text.split('\n');
  if (lines.at(-1) === '') lines.pop();
  return lines;
};

/**
 * The files are named 0 and 1 after their side, so the next call in the same folder overwrites
 * them.
 */
function comparison(folder: string, a: Side, b: Side, ignore: DiffIgnore = 'none') {
  const stretches = [a, b].map(({ text, encoding = 'utf8' }, side) => {
    const path = join(folder, `${side}`);
    const { bytes } = encode(text, encoding);
    writeFileSync(path, bytes);
    // `to` counts encoded bytes, not characters: 'é' is one character but two bytes in UTF-8.
    return { fd: openSync(path, 'r'), from: 0, to: bytes.length, encoding };
  });
  const result = compareLines(stretches[0]!, stretches[1]!, ignore, () => {});
  // The runs are unpacked only after closing, so the result has to stand without the files.
  for (const { fd } of stretches) closeSync(fd);
  return { ...result, rows: readRuns(result.runs, 0, totalOf(result.runs)), stats: statsOf(result.runs) };
}

describe('comparing lines by their hashes', () => {
  const folder = temporaryFolder(afterAll);

  it('keeps every line of both files in order, and calls equal what reads the same', () => {
    const random = randomNumbers(5);
    const words = ['', ' ', 'a', 'b', 'é', 'a b', '错误', '}', 'a\r', '\0', '\0\0\0\0\0\0\0\0', 'return x;'];
    const encodings: EncodingId[] = ['utf8', 'gb18030'];
    for (let run = 0; run < 200; run++) {
      const a = Array.from({ length: random(30) }, () => words[random(words.length)]!);
      const b = a.flatMap((line) => {
        // 0 drops the line, 1 puts a random word before it, and the other values keep it as it is.
        const edit = random(8);
        return edit === 0 ? [] : edit === 1 ? [words[random(words.length)]!, line] : [line];
      });
      const ignore = (['none', 'whitespace', 'case'] as const)[random(3)]!;
      const textOf = (lines: string[]) => lines.join('\n') + (lines.length > 0 && random(2) ? '\n' : '');
      const [textA, textB] = [textOf(a), textOf(b)];
      // The lines are taken from the joined text, as joining can lose one: [''] without a final
      // line feed becomes '', which has no lines.
      const [inA, inB] = [linesOf(textA), linesOf(textB)];
      // Each side draws its own encoding, so both ways of hashing in compareLines get used: by
      // bytes and by decoded text.
      const side = (text: string) => ({ text, encoding: encodings[random(2)]! });
      const { rows, truncated } = comparison(folder, side(textA), side(textB), ignore);

      // Rows without a line on this side drop out, and the rest must count 0, 1, 2 and so on:
      // nothing lost, doubled or out of order.
      expect(rows.flatMap((row) => row.a ?? [])).toEqual([...inA.keys()]);
      expect(rows.flatMap((row) => row.b ?? [])).toEqual([...inB.keys()]);
      expect(truncated).toBe(false);
      const keyOf = (line: string) => normalizeLine(line, ignore);
      for (const row of rows) {
        if (row.a === null || row.b === null) continue;
        expect(keyOf(inA[row.a]!) === keyOf(inB[row.b]!)).toBe(row.status === 'equal');
      }
    }
  });

  it('finds one change among lines that are longer than what is read at once', () => {
    const long = 'long line '.repeat(110_000);
    const returns = `x${'\r'.repeat(1_100_000)}`;
    const a = ['first', long, returns, `${long}x`, 'last'];
    const b = ['first', `${long}!`, returns, `${long}x`, 'end'];
    for (const [from, to] of [
      ['\n', '\n'],
      ['\n', '\r\n'],
    ] as const) {
      const { rows } = comparison(folder, { text: a.join(from) }, { text: b.join(to) });
      expect(rows.map(({ status }) => status)).toEqual(['equal', 'changed', 'equal', 'equal', 'changed']);
    }
  });

  it('cuts long files where they have a stretch in common, and finds each scattered edit', () => {
    const a = Array.from({ length: 150_000 }, (_, line) =>
      line % 7 ? `request ${line}` : `ok ${line % 90}`,
    );
    const b = a.flatMap((line, at) => {
      // Edits fall on 5,000, 15,000 and so on up to 145,000, fifteen in all. The quotient runs 1,
      // 3, 5 to 29, so its remainder alternates: 1 removes a line eight times, 3 adds one seven
      // times.
      const edit = at % 10_000 === 5_000 ? (at / 5_000) % 4 : 0;
      return edit === 1 ? [] : edit === 3 ? [`new ${at}`, line] : [line];
    });
    // A block has moved to the end.
    const moved = b.splice(30_000, 400);
    const { rows, stats, coarse } = comparison(
      folder,
      { text: a.join('\n') },
      { text: [...b, ...moved].join('\n') },
    );
    // The 400 moved lines count twice, as removed from their old place and added at the end.
    expect(stats).toMatchObject({ added: 7 + 400, removed: 8 + 400, changed: 0 });
    expect(coarse).toBe(false);
    for (const side of ['a', 'b'] as const) {
      expect(rows.flatMap((row) => row[side] ?? []).every((line, at) => line === at)).toBe(true);
    }
  });

  it('finds no difference between encodings, line ends and byte-order marks', () => {
    const text = 'café\n错误\n'.repeat(60_000);
    const others: Side[] = [
      { text: text.replaceAll('\n', '\r\n') },
      { text, encoding: 'gb18030' },
      { text: text.slice(0, -1) },
    ];
    for (const other of others) {
      const { rows, coarse } = comparison(folder, { text }, other);
      expect(rows.filter(({ status }) => status !== 'equal')).toEqual([]);
      // Two lines repeated 60,000 times; the text that lacks its final line feed still has as
      // many.
      expect(rows).toHaveLength(120_000);
      expect(coarse).toBe(false);
    }
  });
});
