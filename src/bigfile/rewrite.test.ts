/*
 * Checks what `rewriteLines` writes byte for byte, on real files, against a second, plain
 * implementation or against results spelled out by hand. `rewritten` takes content and edits
 * through the whole path: a plan, its encoded texts, a new file that is read back.
 * `rewrittenNaively` builds the same result from the same plan in memory, and `randomOps` supplies
 * edits for the comparison. The fixed cases cover what the plain one knows nothing of, such as
 * byte-order marks and bytes kept within an edited line, and the edits that must be refused.
 */
import { closeSync, fstatSync, openSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { lineHash } from '../core/edit/line-hash.ts';
import { type EditPlan, type LineOp, validateOps } from '../core/edit/operations.ts';
import type { EncodingId } from '../core/text/encodings.ts';
import { encode } from './decoder.ts';
import { encodeEdits, PassedLine } from './edited-lines.ts';
import { writeNewFile } from './new-file.ts';
import { rewriteLines } from './rewrite.ts';
import { randomBytes, randomNumbers, temporaryFile } from './test-support.ts';

/**
 * Edits that `validateOps` refuses throw here, so a badly built case fails before anything is
 * written.
 */
function planFor(ops: readonly LineOp[], lines: number): EditPlan {
  const checked = validateOps(ops, lines);
  if (!checked.ok) throw new Error(checked.error);
  return checked.plan;
}

/** Each line with its own ending. */
function linesOf(content: Buffer): string[] {
  // Latin-1 gives one character for each byte, so broken or multi-byte content survives the way
  // into strings and back, and string lengths are byte counts. Empty content has no line at all,
  // not one empty line.
  return content.toString('latin1').match(/[^\n]*\n|[^\n]+$/g) ?? [];
}

/**
 * `lines` is the count that the plan claims; a test gives it only to make it differ from the
 * file's own.
 */
async function rewritten(
  content: Uint8Array | string,
  ops: readonly LineOp[],
  { encoding = 'utf8', lines }: { readonly encoding?: EncodingId; readonly lines?: number } = {},
): Promise<Buffer> {
  const path = temporaryFile(content);
  const text = readFileSync(path);
  const plan = planFor(ops, lines ?? Math.max(linesOf(text).length, 0));
  const edits = encodeEdits(
    plan,
    encoding,
    (line) => new PassedLine(Buffer.from(linesOf(text)[line]!, 'latin1'), encoding).text,
  );
  const target = join(dirname(path), 'new.txt');
  const fd = openSync(path, 'r');
  try {
    const { bytes } = await writeNewFile(target, (write, cut) =>
      rewriteLines({ fd, size: fstatSync(fd).size }, edits, write, cut),
    );
    const result = readFileSync(target);
    // Must hold as well after `cut` has taken an ending off bytes that were already written.
    expect(bytes).toBe(result.length);
    return result;
  } finally {
    closeSync(fd);
  }
}

/** All in memory and line by line. */
function rewrittenNaively(content: Buffer, plan: EditPlan, encoding: EncodingId): Buffer {
  const lines = linesOf(content);
  // Only the first 64 KiB vote, as in `rewriteLines`. A tie goes to the line feed: with one `\r\n`
  // and one bare `\n`, 1 > 2 - 1 is false.
  const crLf = content.subarray(0, 65536).toString('latin1').match(/\r\n/g)?.length ?? 0;
  const lf = content.subarray(0, 65536).toString('latin1').match(/\n/g)?.length ?? 0;
  const newLine = crLf > lf - crLf ? '\r\n' : '\n';
  const bytesOf = (text: string) => Buffer.from(encode(text, encoding).bytes).toString('latin1');
  const result: { text: string; ending: string }[] = [];
  // Goes one past the last line, because lines appended at the end have the line count as their
  // base.
  for (let base = 0; base <= lines.length; base++) {
    // Comes before the test for deletion: texts inserted at a line that goes still stand.
    for (const text of plan.insertTextsAt(base)) result.push({ text: bytesOf(text), ending: newLine });
    const line = lines[base];
    if (line === undefined || plan.isDeleted(base)) continue;
    // All returns right before the line feed belong to the ending, so `a\r\r\n` is `a` and
    // `\r\r\n`. Without a line feed, a final return is text.
    const ending = /\r*\n$/.exec(line)?.[0] ?? '';
    const text = plan.replacedTextOf(base);
    result.push({
      text: text === undefined ? line.slice(0, line.length - ending.length) : bytesOf(text),
      ending,
    });
  }
  // The source decides how the result ends, whichever line comes last. From `a\r\nb\r\nc` without
  // its last line, `b` loses its `\r\n`; when `y` is appended to `a\nb\nc`, `c` gains an ending
  // and `y` gets none.
  const endsWithLineFeed = content.at(-1) === 0x0a;
  const joined = result.map(({ text, ending }, i) =>
    i < result.length - 1 ? text + (ending || newLine) : text + (endsWithLineFeed ? ending || newLine : ''),
  );
  return Buffer.from(joined.join(''), 'latin1');
}

function randomOps(lines: number, next: (below: number) => number): LineOp[] {
  const texts = ['', 'new', '春天来了', 'x'.repeat(next(3000))];
  const text = () => texts[next(texts.length)]!;
  const ops: LineOp[] = [];
  const step = 1 + next(Math.max(1, Math.floor(lines / 2)));
  // The base grows by at least one each time, so no line gets both a deletion and a replacement.
  for (let base = next(step); base <= lines; base += 1 + next(step)) {
    for (let i = next(3); i > 0; i--) ops.push({ kind: 'insert', base, text: text() });
    if (base < lines && next(3) > 0) {
      ops.push(next(2) ? { kind: 'delete', base } : { kind: 'replace', base, text: text() });
    }
  }
  // The end of a file is where most can go wrong.
  const end = next(4);
  const kept = ops.filter(({ base }) => base < lines - end);
  for (let base = lines - end; base < lines && base >= 0; base++) kept.push({ kind: 'delete', base });
  return kept;
}

const CHUNK = 1024 * 1024 + 64 * 1024;

describe('a rewritten file', () => {
  it.each(['utf8', 'gbk', 'latin1'] as const)(
    'differs from a careful one in no byte, with random edits of random bytes in %s',
    async (encoding) => {
      for (let seed = 1; seed <= 60; seed++) {
        const next = randomNumbers(seed);
        const ending = ['', '\n', '\r\n', '\r'][next(4)]!;
        const content = Buffer.concat([randomBytes(next(2000), seed), Buffer.from(ending)]);
        const lines = linesOf(content).length;
        // Latin-1 has no code for the Chinese text, which would be refused as lossy; `春天来了`
        // becomes `éééé`.
        const ops = randomOps(lines, next).map((op) =>
          encoding === 'latin1' && op.kind !== 'delete'
            ? { ...op, text: op.text.replace(/\P{ASCII}/gu, 'é') }
            : op,
        );
        const expected = rewrittenNaively(content, planFor(ops, lines), encoding);
        const actual = await rewritten(content, ops, { encoding });
        // The seed in the message is enough to repeat a failing case.
        expect(actual.equals(expected), `seed ${seed}: ${JSON.stringify(ops).slice(0, 300)}`).toBe(true);
      }
    },
  );

  it('keeps line endings that two reads share, and long lines', async () => {
    // The second line starts at offset `before`. With `CHUNK - 1` its text straddles the offset
    // `CHUNK`, with `CHUNK - 4` that offset falls between its `\r` and `\n`, and with `CHUNK - 5`
    // its ending stops right there. The last case is one line longer than several chunks.
    for (const [before, line] of [
      [CHUNK - 1, 'abc'],
      [CHUNK - 4, 'abc'],
      [CHUNK - 5, 'abc'],
      [10, 'y'.repeat(3 * CHUNK)],
    ] as const) {
      const content = Buffer.from(`${'x'.repeat(before - 2)}\r\n${line}\r\nend\r\n`);
      for (const ops of [
        [{ kind: 'replace', base: 1, text: 'new' }],
        [{ kind: 'delete', base: 1 }],
        [{ kind: 'insert', base: 2, text: 'new' }],
        [{ kind: 'replace', base: 0, text: 'new' }],
      ] as const) {
        const expected = rewrittenNaively(content, planFor(ops, 3), 'utf8');
        expect((await rewritten(content, ops)).equals(expected)).toBe(true);
      }
    }
  });

  it.each<[string, string, readonly LineOp[], string]>([
    [
      'its last line without an ending loses none to an appended one',
      'a\nb\nc',
      [{ kind: 'insert', base: 3, text: 'y' }],
      'a\nb\nc\ny',
    ],
    [
      'an appended line takes the place of the last',
      'a\nb\nc',
      [
        { kind: 'delete', base: 2 },
        { kind: 'insert', base: 3, text: 'y' },
      ],
      'a\nb\ny',
    ],
    ['a new last line loses its ending', 'a\r\nb\r\nc', [{ kind: 'delete', base: 2 }], 'a\r\nb'],
    [
      'new lines in an empty file',
      '',
      [
        { kind: 'insert', base: 0, text: 'x' },
        { kind: 'insert', base: 0, text: 'y' },
      ],
      'x\ny',
    ],
    [
      'a last line made empty',
      'a\nb',
      [
        { kind: 'replace', base: 1, text: '' },
        { kind: 'insert', base: 2, text: 'c' },
      ],
      'a\n\nc',
    ],
  ])('%s', async (_, content, ops, expected) => {
    expect((await rewritten(content, ops)).toString()).toBe(expected);
  });

  // The encoding alone decides about the mark: it is added where the file had none and dropped
  // where the encoding has none.
  it.each<[string, EncodingId, readonly LineOp[], string]>([
    ['\ufeffa\n', 'utf8-bom', [{ kind: 'replace', base: 0, text: 'b' }], '\ufeffb\n'],
    ['a\n', 'utf8-bom', [{ kind: 'replace', base: 0, text: 'b' }], '\ufeffb\n'],
    ['\ufeffa\n', 'utf8', [{ kind: 'replace', base: 0, text: 'b' }], 'b\n'],
    // Emptied but for its mark, it has one line without a byte.
    ['\ufeff', 'utf8-bom', [{ kind: 'replace', base: 0, text: 'b' }], '\ufeffb'],
  ])('%j has a mark if its encoding %s has one', async (content, encoding, ops, expected) => {
    expect((await rewritten(content, ops, { encoding })).toString()).toBe(expected);
  });

  // The bytes are in hex, since several of them would not survive being written as text. In the
  // third case both emoji begin with the same UTF-16 half, so a comparison by code units must not
  // split the pair.
  it.each<[string, EncodingId, string, string, string]>([
    // Two codes each that the encoding would not choose for the character.
    ['other codes of a character', 'gbk', '80612061a3a0', '€b a　', '80622061a3a0'],
    ['broken bytes', 'utf8', '61ff6262', 'a\ufffdcb', '61ff6362'],
    ['half of a pair', 'utf8', 'f09f9880f09f9881', '😀😂', 'f09f9880f09f9882'],
    ['all returns before a line feed', 'utf8', '610d0d0a', 'b', '620d0d0a'],
    ['a return that stands alone', 'utf8', '610d620d0a', 'a\rc', '610d630d0a'],
  ])('keeps %s beside what was changed in a line', async (_, encoding, before, text, after) => {
    const ops = [{ kind: 'replace', base: 0, text }] as const;
    const result = await rewritten(Buffer.from(before, 'hex'), ops, { encoding });
    expect(result.toString('hex')).toBe(after);
  });

  it('is not written where an edit was made from another line', async () => {
    const content = 'a\nb\nb\nc\n';
    const was = lineHash('b');
    for (const op of [
      { kind: 'replace', base: 1, text: 'x' },
      { kind: 'delete', base: 2 },
      { kind: 'insert', base: 3, text: 'x' },
    ] as const) {
      await expect(rewritten(content, [{ ...op, was }])).resolves.toBeDefined();
      const base = op.kind === 'insert' ? 4 : 3;
      await expect(rewritten(content, [{ ...op, base, was }])).rejects.toMatchObject({
        code: 'stamp-mismatch',
      });
    }
  });

  it('is not written for a file of other lines', async () => {
    const insert = [{ kind: 'insert', base: 0, text: 'x' }] as const;
    // One line too few and one too many: the file has two.
    for (const lines of [1, 3]) {
      await expect(rewritten('a\nb\n', insert, { lines })).rejects.toMatchObject({
        code: 'line-count-mismatch',
      });
    }
  });
});

describe('a new text', () => {
  // Answers a function, because `toThrow` has to make the call itself.
  const refusal = (text: string, encoding: EncodingId) => () =>
    encodeEdits(planFor([{ kind: 'replace', base: 0, text }], 1), encoding);

  // A return at the end of a text is refused because, before a line feed, it would become part of
  // the ending. `lost` counts both emoji, while `samples` names the repeated one once.
  it.each<[string, EncodingId, object]>([
    ['a\nb', 'utf8', { code: 'newline' }],
    ['a\r', 'utf8', { code: 'newline' }],
    ['a\ufffdb', 'utf8', { code: 'replacement-char' }],
    ['好😀好😀', 'gbk', { code: 'encoding', details: { lost: 2, samples: ['😀'] } }],
    ['a', 'big5', { message: '不支持转换为 Big5（繁体中文）' }],
  ])('%j is refused in %s', (text, encoding, error) => {
    expect(refusal(text, encoding)).toThrow(expect.objectContaining(error));
  });

  it('may hold a return in a line that it replaces, but in no new one', () => {
    const encoded = (kind: 'replace' | 'insert') => () =>
      encodeEdits(planFor([{ kind, base: 0, text: 'a\rb' }], 1), 'utf8');
    expect(encoded('replace')).not.toThrow();
    expect(encoded('insert')).toThrow(expect.objectContaining({ code: 'newline' }));
  });

  it('is not asked of a line that only goes', () => {
    // The same encoding refuses even a plain `a` above; a deletion brings no text to encode.
    expect(() => encodeEdits(planFor([{ kind: 'delete', base: 0 }], 1), 'big5')).not.toThrow();
  });
});
