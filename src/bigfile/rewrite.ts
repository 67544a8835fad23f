/**
 * Writes a file anew with some of its lines edited. Every other byte is copied as it is, each line keeps its own ending,
 * and the file ends with a line feed only if it did before. Each edit is checked against the line that it was made from.
 * Untouched lines of any length pass through without being held.
 */

import { mayFail } from '../core/app/faults.ts';
import type { LineOp } from '../core/edit/operations.ts';
import { bomBytesOf } from '../core/text/encodings.ts';
import { type EncodedEdits, RewriteError } from './edited-lines.ts';
import type { Cut, Write } from './new-file.ts';
import { type FileSource, LINE_FEED, readAt, readInto } from './reads.ts';
import { type ByteBlock, borrowBlock, returnBlock } from './simd/byte-block.ts';

export interface RewriteProgress {
  /** How much of the source is done, its byte-order mark aside. */
  readonly bytes: number;
  readonly total: number;
}

export interface RewriteHooks {
  readonly onProgress?: (progress: RewriteProgress) => void;
  readonly isCanceled?: () => boolean;
}

const CARRIAGE_RETURN = 0x0d;
const UTF8_MARK = bomBytesOf('utf8-bom');
/** So much of the file tells which line ending new lines get. */
const EOL_SAMPLE_BYTES = 64 * 1024;
/** Read and written in one go, so that a busy machine seldom keeps a save waiting. */
const BLOCKS_AT_ONCE = 8;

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
  const ending = new LastEnding();
  const put = async (parts: readonly Buffer[]) => {
    // Before the write: the blocks that they stand in are free afterwards.
    for (const part of parts) ending.pass(part);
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
    if (splice.endsTooLate) await cut(ending.length);
  } finally {
    await reading.catch(mayFail);
    for (const block of blocks) returnBlock(block);
  }
}

/** How long the line ending is with which the bytes passed so far end. */
class LastEnding {
  #returns = 0;
  #hasLineFeed = false;

  get length(): number {
    return this.#hasLineFeed ? this.#returns + 1 : 0;
  }

  pass(part: Buffer): void {
    if (part.length === 0) return;
    const hasLineFeed = part.at(-1) === LINE_FEED;
    const end = part.length - Number(hasLineFeed);
    let start = end;
    while (part[start - 1] === CARRIAGE_RETURN) start--;
    this.#returns = end - start + (start === 0 && !this.#hasLineFeed ? this.#returns : 0);
    this.#hasLineFeed = hasLineFeed;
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
  /** Lines that are edited or checked: each passes by itself. */
  readonly #stops: readonly number[];
  /** The hashes that some of them must have. */
  readonly #hashes: ReadonlyMap<number, number>;
  #nextStop = 0;
  /** The line that the next byte belongs to. */
  #line = 0;
  /** What becomes of the line, and its bytes so far if somebody looks at them; null outside such lines. */
  #alone: { readonly fate: 'kept' | 'replaced' | 'deleted'; readonly bytes: Buffer[] | null } | null = null;
  /** The byte before the next one. Behind a mark a line has begun, even if nothing follows. */
  #before: number;
  #parts: Uint8Array[] = [];

  constructor(edits: EncodedEdits, newLine: Buffer, hasMark: boolean) {
    this.#edits = edits;
    this.#newLine = newLine;
    this.#before = hasMark ? UTF8_MARK.at(-1)! : LINE_FEED;
    this.#hashes = hashesOf(edits.plan.ops);
    const stops = new Set([...edits.plan.ops.map(({ base }) => base), ...this.#hashes.keys()]);
    this.#stops = [...stops].sort((a, b) => a - b);
  }

  /** Answers what becomes of the first bytes of the block; it may lie in the block itself. */
  pass(block: ByteBlock, length: number): Buffer {
    const { bytes } = block;
    for (let at = 0; at < length; ) {
      const stop = this.#stops[this.#nextStop] ?? Number.POSITIVE_INFINITY;
      if (!this.#alone && stop === this.#line) {
        this.#beginLine();
        continue;
      }
      const lines = this.#alone ? 1 : stop - this.#line;
      const next = block.skipLines(at, length, lines);
      const end = next < 0 ? length : next;
      const passed = bytes.subarray(at, end);
      if (!this.#alone || this.#alone.fate === 'kept') this.#parts.push(passed);
      this.#alone?.bytes?.push(Buffer.from(passed));
      this.#line += next < 0 ? -1 - next : lines;
      if (next >= 0) this.#endLine(this.#line - 1);
      at = end;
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
    if (isOpen && !this.#alone && this.#stops[this.#nextStop] === this.#line) this.#beginLine();
    this.#endLine(this.#line);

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

  /** To be called at the first byte of a line that is edited or checked. */
  #beginLine(): void {
    const { plan, bytesOf } = this.#edits;
    const line = this.#line;
    for (const text of plan.insertTextsAt(line)) this.#parts.push(bytesOf(text), this.#newLine);
    const isReplaced = plan.replacedTextOf(line) !== undefined;
    const fate = isReplaced ? 'replaced' : plan.isDeleted(line) ? 'deleted' : 'kept';
    const bytes = isReplaced || this.#hashes.has(line) ? [] : null;
    this.#alone = fate === 'kept' && !bytes ? null : { fate, bytes };
    this.#nextStop++;
  }

  /** To be called behind the last byte of a line. */
  #endLine(line: number): void {
    const { plan, lineOf, check, bytesFor } = this.#edits;
    const bytes = this.#alone?.bytes;
    this.#alone = null;
    if (!bytes) return;
    const before = lineOf(Buffer.concat(bytes));
    const hash = this.#hashes.get(line);
    if (hash !== undefined) check(before, hash);
    const text = plan.replacedTextOf(line);
    if (text !== undefined) this.#parts.push(bytesFor(text, before), before.ending);
  }

  #take(): Buffer {
    const parts = this.#parts;
    this.#parts = [];
    return parts.length === 1 ? (parts[0] as Buffer) : Buffer.concat(parts);
  }
}

/** By line, what it must say for the edits to belong there. */
function hashesOf(ops: readonly LineOp[]): ReadonlyMap<number, number> {
  const hashes = new Map<number, number>();
  for (const { kind, base, was } of ops) {
    const line = kind === 'insert' ? base - 1 : base;
    if (was === undefined || line < 0) continue;
    // Edits that remember one line in two ways fit no file.
    hashes.set(line, (hashes.get(line) ?? was) === was ? was : Number.NaN);
  }
  return hashes;
}
