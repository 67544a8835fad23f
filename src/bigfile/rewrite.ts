/**
 * Writes a file anew with some of its lines edited. Every other byte is copied as it is, each line keeps its own ending,
 * and the file ends with a line feed only if it did before. Lines of any length pass through without being held.
 */

import type { EditPlan } from '../core/edit/operations.ts';
import { bomBytesOf, type EncodingId } from '../core/text/encodings.ts';
import { type EncodeResult, MAX_LOST_SAMPLES } from '../core/text/text-codec.ts';
import { encode } from './decoder.ts';
import type { Cut, Write } from './new-file.ts';
import { type FileSource, LINE_FEED, readAt, readInto } from './reads.ts';
import { type ByteBlock, borrowBlock, returnBlock } from './simd/byte-block.ts';

export type RewriteErrorCode =
  'newline' | 'replacement-char' | 'encoding' | 'line-count-mismatch' | 'canceled';

/** Its message is a sentence for the person. */
export class RewriteError extends Error {
  override readonly name = 'RewriteError';

  constructor(
    readonly code: RewriteErrorCode,
    message: string,
    /** Characters that the encoding can't hold: how many, and some of them. */
    readonly details: { readonly lost?: number; readonly samples?: readonly string[] } = {},
  ) {
    super(message);
  }
}

export interface RewriteProgress {
  /** Of the source, without its byte-order mark. */
  readonly bytes: number;
  readonly total: number;
}

export interface RewriteHooks {
  readonly onProgress?: (progress: RewriteProgress) => void;
  readonly isCanceled?: () => boolean;
}

/** New texts as bytes, ready to be written. */
export interface EncodedEdits {
  readonly plan: EditPlan;
  /** The mark that the new file begins with. */
  readonly mark: Uint8Array;
  bytesOf(text: string): Uint8Array;
}

const CARRIAGE_RETURN = 0x0d;
const LINE_BREAK = /[\r\n]/;
const UTF8_MARK = bomBytesOf('utf8-bom');
/** So much of the file tells which line ending new lines get. */
const EOL_SAMPLE_BYTES = 64 * 1024;
/** Read and written in one go, so that a busy machine seldom keeps a save waiting. */
const BLOCKS_AT_ONCE = 8;

/** Fails, before any file is touched, when a text can't be written as a line of the encoding. */
export function encodeEdits(plan: EditPlan, encoding: EncodingId): EncodedEdits {
  const texts = new Map<string, EncodeResult>();
  const samples = new Set<string>();
  let count = 0;
  let isBroken = false;
  for (const op of plan.ops) {
    if (op.kind === 'delete') continue;
    if (LINE_BREAK.test(op.text)) {
      throw new RewriteError('newline', '待写回的行文本里包含换行 —— 一行会变成两行，已拒绝写入');
    }
    const encoded = texts.get(op.text) ?? encode(op.text, encoding);
    texts.set(op.text, encoded);
    isBroken ||= op.text.includes('\ufffd');
    count += encoded.lost;
    for (const sample of encoded.samples) if (samples.size < MAX_LOST_SAMPLES) samples.add(sample);
  }
  if (isBroken) {
    throw new RewriteError(
      'replacement-char',
      '待写回的行里有无法还原的替换字符（U+FFFD），说明该行原文编码不完整；为避免洗掉原字节，已拒绝写入',
    );
  }
  if (count > 0) {
    throw new RewriteError(
      'encoding',
      `有 ${count} 个字符无法用当前编码保存：${[...samples].join(' ')} —— 未写入。可改用其它字符，或先把文件转成 UTF-8。`,
      { lost: count, samples: [...samples] },
    );
  }
  return { plan, mark: bomBytesOf(encoding), bytesOf: (text) => texts.get(text)!.bytes };
}

/** Reads the source once from beginning to end. Fails when it hasn't as many lines as the plan was made for. */
export async function rewriteLines(
  source: FileSource,
  edits: EncodedEdits,
  write: Write,
  cut: Cut,
  { onProgress, isCanceled }: RewriteHooks = {},
): Promise<void> {
  const { fd, size } = source;
  const { start, newLine } = readHead(source);
  const total = Math.max(1, size - start);
  const splice = new Splice(edits, newLine, start > 0);
  /** The last two bytes written. */
  let tail = Buffer.alloc(0);
  const put = async (parts: readonly Buffer[]) => {
    // Before the write: the blocks that they stand in are free afterwards.
    for (const part of parts) tail = Buffer.concat([tail, part.subarray(-2)]).subarray(-2);
    await write(...parts);
  };

  // Some are read into while the others are written from.
  const blocks = Array.from({ length: 2 * BLOCKS_AT_ONCE }, borrowBlock);
  const sets = [blocks.slice(0, BLOCKS_AT_ONCE), blocks.slice(BLOCKS_AT_ONCE)] as const;
  const readSet = (set: readonly ByteBlock[], at: number) => readInto(fd, upTo(size - at, set), at);
  let reading = readSet(sets[0], start);
  try {
    await write(edits.mark);
    let at = start;
    for (let turn = 0; ; turn ^= 1) {
      if (isCanceled?.()) throw new RewriteError('canceled', '保存已取消（原文件未被改动）');
      const got = await reading;
      if (got === 0) break;
      at += got;
      reading = readSet(sets[turn ^ 1]!, at);
      await put(upTo(got, sets[turn]!).map(({ length }, i) => splice.pass(sets[turn]![i]!, length)));
      onProgress?.({ bytes: at - start, total });
    }
    await put([splice.end()]);
    if (splice.endsTooLate) await cut(tail.at(-2) === CARRIAGE_RETURN ? 2 : 1);
  } finally {
    await reading.catch(() => {});
    for (const block of blocks) returnBlock(block);
  }
}

/** So many bytes of the blocks, in their order. */
function upTo(length: number, blocks: readonly ByteBlock[]): Buffer[] {
  let left = length;
  return blocks.flatMap(({ bytes }) => {
    const part = bytes.subarray(0, left);
    left -= part.length;
    return part.length > 0 ? [part] : [];
  });
}

/** Where the text begins, behind a mark, and the ending that most of its first lines have. */
function readHead({ fd }: FileSource): { readonly start: number; readonly newLine: Buffer } {
  const head = Buffer.alloc(UTF8_MARK.length + EOL_SAMPLE_BYTES);
  const got = readAt(fd, head, 0, head.length, 0);
  const start = head.indexOf(UTF8_MARK) === 0 ? UTF8_MARK.length : 0;
  const sample = head.subarray(start, Math.min(got, start + EOL_SAMPLE_BYTES));
  let balance = 0;
  for (let at = sample.indexOf(LINE_FEED); at >= 0; at = sample.indexOf(LINE_FEED, at + 1)) {
    balance += sample[at - 1] === CARRIAGE_RETURN ? 1 : -1;
  }
  return { start, newLine: Buffer.from(balance > 0 ? '\r\n' : '\n') };
}

/** Puts the edits into the bytes of a file as they pass in chunks of any size. */
class Splice {
  /** The last line that is left had an ending, and the file shall end without one. Known at the end. */
  endsTooLate = false;

  readonly #edits: EncodedEdits;
  readonly #newLine: Buffer;
  /** The line that the next byte belongs to. */
  #line = 0;
  /** Of the plan's operations, the first that is still to come. */
  #next = 0;
  /** The rest of the line is left out: up to its ending, or with it. */
  #drops: 'text' | 'line' | null = null;
  /** The byte before the next one. Behind a mark a line has begun, even if nothing follows. */
  #before: number;
  #parts: Uint8Array[] = [];

  constructor(edits: EncodedEdits, newLine: Buffer, hasMark: boolean) {
    this.#edits = edits;
    this.#newLine = newLine;
    this.#before = hasMark ? UTF8_MARK.at(-1)! : LINE_FEED;
  }

  /** Answers what becomes of the first bytes of the block; it may lie in the block itself. */
  pass(block: ByteBlock, length: number): Buffer {
    const { bytes } = block;
    const { ops } = this.#edits.plan;
    for (let at = 0; at < length; ) {
      if (this.#drops) {
        const end = block.skipLines(at, length, 1);
        if (end < 0) break;
        if (this.#drops === 'text') {
          const beforeEnd = end > 1 ? bytes[end - 2] : this.#before;
          this.#parts.push(Buffer.from(beforeEnd === CARRIAGE_RETURN ? '\r\n' : '\n'));
        }
        this.#drops = null;
        this.#line++;
        at = end;
      } else if (ops[this.#next]?.base === this.#line) {
        this.#beginLine();
      } else {
        const lines = (ops[this.#next]?.base ?? Number.POSITIVE_INFINITY) - this.#line;
        const next = block.skipLines(at, length, lines);
        const end = next < 0 ? length : next;
        this.#line += next < 0 ? -1 - next : lines;
        this.#parts.push(bytes.subarray(at, end));
        at = end;
      }
    }
    this.#before = bytes[length - 1]!;
    return this.#take();
  }

  end(): Buffer {
    const { plan } = this.#edits;
    const count = plan.baseLineCount;
    const isOpen = this.#before !== LINE_FEED;
    const lines = this.#line + Number(isOpen);
    if (lines !== count) {
      throw new RewriteError(
        'line-count-mismatch',
        `源文件实际 ${lines} 行，与索引给的 ${count} 行不一致（文件可能已被改动）`,
      );
    }
    // A line without a single byte: behind a mark.
    if (isOpen && plan.ops[this.#next]?.base === this.#line) this.#beginLine();

    const endsWithNewLine = count > 0 && !isOpen;
    const appended = plan.insertTextsAt(count);
    let needsEnding = isOpen && !plan.isDeleted(count - 1);
    this.endsTooLate = !endsWithNewLine && !needsEnding && appended.length === 0 && plan.newLineCount > 0;
    for (const text of appended) {
      if (needsEnding) this.#parts.push(this.#newLine);
      this.#parts.push(this.#edits.bytesOf(text));
      needsEnding = true;
    }
    if (endsWithNewLine && appended.length > 0) this.#parts.push(this.#newLine);
    return this.#take();
  }

  /** At the first byte of a line that has operations. */
  #beginLine(): void {
    const { plan, bytesOf } = this.#edits;
    const line = this.#line;
    for (const text of plan.insertTextsAt(line)) this.#parts.push(bytesOf(text), this.#newLine);
    const replaced = plan.replacedTextOf(line);
    if (replaced !== undefined) this.#parts.push(bytesOf(replaced));
    this.#drops = replaced !== undefined ? 'text' : plan.isDeleted(line) ? 'line' : null;
    while (plan.ops[this.#next]?.base === line) this.#next++;
  }

  #take(): Buffer {
    const parts = this.#parts;
    this.#parts = [];
    return parts.length === 1 ? (parts[0] as Buffer) : Buffer.concat(parts);
  }
}
