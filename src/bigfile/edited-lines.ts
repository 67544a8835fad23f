/**
 * The bytes of lines that an edit changes. What an edit leaves as it was at a line's beginning and end keeps its very
 * bytes, also where the encoding has several for one character or can't write it at all.
 */

import { type ChangedPart, changedPart } from '../core/edit/changed-part.ts';
import { lineHash } from '../core/edit/line-hash.ts';
import type { EditPlan, LineOp } from '../core/edit/operations.ts';
import { bomBytesOf, type EncodingId } from '../core/text/encodings.ts';
import { breaksLine, changesEnding, withoutReturns } from '../core/text/line-ends.ts';
import { MAX_LOST_SAMPLES } from '../core/text/text-codec.ts';
import { bytePositions } from './character-bytes.ts';
import { decode, encode } from './decoder.ts';

export type RewriteErrorCode =
  'newline' | 'replacement-char' | 'encoding' | 'line-count-mismatch' | 'stamp-mismatch' | 'canceled';

/** Its message is a sentence for the person. */
export class RewriteError extends Error {
  override readonly name = 'RewriteError';

  constructor(
    readonly code: RewriteErrorCode,
    message: string,
    /** Characters that the encoding can't hold: how many, and some of them. */
    readonly details: { readonly lost?: number; readonly samples?: readonly string[] } = {},
    /** The first edited line that can't be written, as it was numbered before. */
    readonly line?: number,
  ) {
    super(message);
  }
}

/** New texts as bytes, ready to be written. */
export interface EncodedEdits {
  readonly plan: EditPlan;
  /** The mark that the new file begins with. */
  readonly mark: Uint8Array;
  bytesOf(text: string): Uint8Array;
  /** `whole`: its bytes in the old file, with its ending. */
  lineOf(whole: Buffer): PassedLine;
  /** The bytes of a text that takes the place of a line in the file. */
  bytesFor(text: string, before: PassedLine): Uint8Array;
  /** Fails when the line isn't the one that was edited. */
  check(before: PassedLine, hash: number): void;
}

/** A line of the old file, with its ending. */
export class PassedLine {
  readonly text: string;
  readonly content: Buffer;
  readonly ending: Buffer;

  constructor(whole: Buffer, encoding: EncodingId) {
    const hasEnd = whole.at(-1) === LINE_FEED;
    let end = whole.length - Number(hasEnd);
    while (hasEnd && whole[end - 1] === CARRIAGE_RETURN) end--;
    this.content = whole.subarray(0, end);
    this.ending = whole.subarray(end);
    // Together with its line feed, as it was read.
    const text = decode(whole, encoding);
    this.text = hasEnd ? withoutReturns(text.slice(0, -1)) : text;
  }
}

const LINE_FEED = 0x0a;
const CARRIAGE_RETURN = 0x0d;
const BROKEN = '\ufffd';

const broken = (line: number) =>
  new RewriteError(
    'replacement-char',
    '待写回的行里有无法还原的替换字符（U+FFFD），说明该行原文编码不完整；为避免洗掉原字节，已拒绝写入',
    {},
    line,
  );

/**
 * Fails, before any file is touched, when a text can't be written as a line of the encoding. `lineOf` reads the text of a line
 * in the file, without its ending: only what differs from it has to be written.
 */
export function encodeEdits(
  plan: EditPlan,
  encoding: EncodingId,
  lineOf: LineReader = () => undefined,
): EncodedEdits {
  const texts = new Map<string, Uint8Array>();
  const samples = new Set<string>();
  let count = 0;
  let firstLost: number | undefined;
  let firstBroken: number | undefined;
  for (const op of plan.ops) {
    if (op.kind === 'delete') continue;
    // A line may get returns back that it had before an earlier save.
    if (breaksLine(op.text) && (op.kind === 'insert' || changesEnding(op.text, lineOf(op.base)))) {
      const message = '待写回的行文本里包含换行 —— 一行会变成两行，已拒绝写入';
      throw new RewriteError('newline', message, {}, op.base);
    }
    if (texts.has(op.text)) continue;
    const whole = encode(op.text, encoding);
    const isClean = whole.lost === 0 && !op.text.includes(BROKEN);
    const added = isClean ? '' : addedText(op, lineOf);
    const { lost, samples: some } = isClean ? whole : encode(added, encoding);
    // What is written in a line's place may differ from line to line.
    if (isClean || op.kind === 'insert') texts.set(op.text, whole.bytes);
    if (added.includes(BROKEN)) firstBroken ??= op.base;
    if (lost > 0) firstLost ??= op.base;
    count += lost;
    for (const sample of some) if (samples.size < MAX_LOST_SAMPLES) samples.add(sample);
  }
  if (firstBroken !== undefined) throw broken(firstBroken);
  if (count > 0) {
    throw new RewriteError(
      'encoding',
      `有 ${count} 个字符无法用当前编码保存：${[...samples].join(' ')} —— 未写入。可改用其它字符，或先把文件转成 UTF-8。`,
      { lost: count, samples: [...samples] },
      firstLost,
    );
  }
  return {
    plan,
    mark: bomBytesOf(encoding),
    bytesOf: (text) => texts.get(text)!,
    lineOf: (whole) => new PassedLine(whole, encoding),
    bytesFor(text, before) {
      const part = changedPart(before.text, text);
      const bytes = withPart(before, part, encode(partOf(text, part), encoding).bytes, encoding);
      // Beside a broken character new bytes may complete it to another one.
      if (text.includes(BROKEN) && decode(bytes, encoding) !== text) throw broken(plan.changed.from);
      return bytes;
    },
    check({ text }, hash) {
      if (lineHash(text) === hash) return;
      const message = '文件已被其他程序修改 —— 为避免覆盖对方的改动，本次未保存';
      throw new RewriteError('stamp-mismatch', message);
    },
  };
}

type LineReader = (line: number) => string | undefined;

const textBefore = ({ kind, base }: LineOp, lineOf: LineReader) =>
  kind === 'replace' ? lineOf(base) : undefined;

function addedText(op: LineOp & { readonly text: string }, lineOf: LineReader) {
  const before = textBefore(op, lineOf);
  return before === undefined ? op.text : partOf(op.text, changedPart(before, op.text));
}

const partOf = (text: string, { from, after }: ChangedPart) => text.slice(from, text.length - after);

function withPart(
  { text, content }: PassedLine,
  { from, after }: ChangedPart,
  bytes: Uint8Array,
  encoding: EncodingId,
): Uint8Array {
  const position = bytePositions({ bytes: content, from: 0, to: content.length }, text.length, encoding);
  const before = content.subarray(0, position(from));
  return Buffer.concat([before, bytes, content.subarray(position(text.length - after))]);
}
