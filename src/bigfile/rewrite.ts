/**
 * Writes a text file anew with some of its lines changed. Every other byte is copied as it is, whatever it means: line ends
 * of either kind, malformed characters, the missing end of the last line. The file is read in chunks, so its size makes no
 * difference, and it is never written to.
 */

import { read } from 'node:fs';
import { promisify } from 'node:util';
import { type LineOp, validateOps } from '../core/edit/operations.ts';
import { bomBytesOf, type EncodingId } from '../core/text/encodings.ts';
import { encode } from './decoder.ts';
import type { Write } from './new-file.ts';
import { type FileSource, LINE_FEED } from './reads.ts';
import { type ByteBlock, borrowBlock, returnBlock } from './simd/byte-block.ts';

export type RewriteCode =
  'invalid-ops' | 'newline' | 'replacement-char' | 'encoding' | 'line-count-mismatch' | 'canceled';

/** Its message is a sentence for the person. */
export class RewriteError extends Error {
  override readonly name = 'RewriteError';
  constructor(
    readonly code: RewriteCode,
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
  readonly lines: number;
}

export interface RewriteRequest {
  readonly source: FileSource;
  readonly ops: readonly LineOp[];
  readonly encoding: EncodingId;
  /** As the line index has counted them. */
  readonly baseLineCount: number;
  readonly onProgress?: (progress: RewriteProgress) => void;
  readonly isCanceled?: () => boolean;
}

export interface RewriteResult {
  readonly lineCount: number;
  readonly replaced: number;
  readonly inserted: number;
  readonly deleted: number;
}

const CHUNK_BYTES = 1024 * 1024;
const EOL_SAMPLE_BYTES = 64 * 1024;
const MOST_SAMPLES = 8;
const CARRIAGE_RETURN = 0x0d;
const NOTHING = Buffer.alloc(0);
const CR = Buffer.from('\r');
const LF = Buffer.from('\n');
const CRLF = Buffer.from('\r\n');

const readAsync = promisify(read);

/** Appends the new content to `write`. What it has written when it fails is to be thrown away. */
export async function rewriteWithOps(write: Write, request: RewriteRequest): Promise<RewriteResult> {
  const { source, encoding, baseLineCount } = request;
  const checked = validateOps(request.ops, baseLineCount);
  if (!checked.ok) throw new RewriteError('invalid-ops', checked.error);
  const { ops, replaced, inserted, deleted, newLineCount: lineCount } = checked.plan;
  const texts = encodeTexts(ops, encoding);

  const { markBytes, newLine, endsWithNewline } = await factsOf(source);
  const out = createOutput(write);
  await write(bomBytesOf(encoding));
  const block = borrowBlock();
  try {
    const lines = createLineReader(block, request, markBytes);
    let at = 0;
    while (at < ops.length && ops[at]!.base < baseLineCount) {
      const { base } = ops[at]!;
      await lines.copyUpTo(base, out);
      if (lines.line < base || lines.isAtEnd) break;
      let change: LineOp | undefined;
      for (; ops[at]?.base === base; at++) {
        if (ops[at]!.kind === 'insert') await out.put(texts.get(ops[at]!)!, newLine);
        else change = ops[at];
      }
      if (!change) continue;
      const ending = await lines.skipLine();
      if (change.kind === 'replace') await out.put(texts.get(change)!, ending);
    }
    await lines.copyUpTo(Number.POSITIVE_INFINITY, out);
    if (ops[at] && ops[at]!.base < baseLineCount) {
      throw new RewriteError('invalid-ops', `ops 未被消费完（base=${ops[at]!.base}）`);
    }
    if (lines.line !== baseLineCount) {
      const found = `源文件实际 ${lines.line} 行，与索引给的 ${baseLineCount} 行不一致（文件可能已被改动）`;
      throw new RewriteError('line-count-mismatch', found);
    }
    for (const op of ops.slice(at)) {
      await out.endLine(newLine);
      await out.put(texts.get(op)!, newLine);
    }
    if (endsWithNewline) await out.endLine(newLine);
    await out.finish(endsWithNewline);
    return { lineCount, replaced, inserted, deleted };
  } finally {
    returnBlock(block);
  }
}

/** The bytes of all new texts, before a single one is written. */
function encodeTexts(ops: readonly LineOp[], encoding: EncodingId): ReadonlyMap<LineOp, Uint8Array> {
  const texts = new Map<LineOp, Uint8Array>();
  const samples = new Set<string>();
  let lost = 0;
  let isGarbled = false;
  for (const op of ops) {
    if (op.kind === 'delete') continue;
    if (/[\r\n]/.test(op.text)) {
      throw new RewriteError('newline', '待写回的行文本里包含换行 —— 一行会变成两行，已拒绝写入');
    }
    isGarbled ||= op.text.includes('\ufffd');
    if (isGarbled) continue;
    const encoded = encode(op.text, encoding);
    texts.set(op, encoded.bytes);
    lost += encoded.lost;
    for (const sample of encoded.samples) if (samples.size < MOST_SAMPLES) samples.add(sample);
  }
  if (isGarbled) {
    const reason = '待写回的行里有无法还原的替换字符（U+FFFD），说明该行原文编码不完整';
    throw new RewriteError('replacement-char', `${reason}；为避免洗掉原字节，已拒绝写入`);
  }
  if (lost > 0) {
    const characters = `有 ${lost} 个字符无法用当前编码保存：${[...samples].join(' ')}`;
    const advice = '未写入。可改用其它字符，或先把文件转成 UTF-8。';
    throw new RewriteError('encoding', `${characters} —— ${advice}`, { lost, samples: [...samples] });
  }
  return texts;
}

/** What only the file itself can tell: its mark, its usual line end, and whether its last line has one. */
async function factsOf({ fd, size }: FileSource) {
  const head = Buffer.alloc(Math.min(size, 3 + EOL_SAMPLE_BYTES));
  const { bytesRead } = await readAsync(fd, head, 0, head.length, 0);
  const mark = bomBytesOf('utf8-bom');
  const markBytes = mark.every((byte, i) => head[i] === byte) ? mark.length : 0;
  const sample = head.subarray(markBytes, Math.min(bytesRead, markBytes + EOL_SAMPLE_BYTES));
  let [crlf, lf] = [0, 0];
  for (let at = sample.indexOf(LINE_FEED); at >= 0; at = sample.indexOf(LINE_FEED, at + 1)) {
    if (sample[at - 1] === CARRIAGE_RETURN) crlf++;
    else lf++;
  }
  const last = Buffer.alloc(1);
  if (size > markBytes) await readAsync(fd, last, 0, 1, size - 1);
  return { markBytes, newLine: crlf > lf ? CRLF : LF, endsWithNewline: last[0] === LINE_FEED };
}

interface Output {
  /** A line and its end. */
  put(line: Uint8Array, ending: Uint8Array): Promise<void>;
  /** Bytes of whole lines, or of a part of one. */
  copy(bytes: Buffer): Promise<void>;
  /** Gives the last line an end, when it has none. */
  endLine(ending: Uint8Array): Promise<void>;
  finish(keepsLastEnd: boolean): Promise<void>;
}

/** Small writes go out together. The end of the last line waits: whether it stays is known only at the end of the file. */
function createOutput(write: Write): Output {
  const buffer = Buffer.allocUnsafe(CHUNK_BYTES);
  let length = 0;
  let ending: Uint8Array = NOTHING;
  let isOpen = false;

  async function flush(): Promise<void> {
    if (length > 0) await write(buffer.subarray(0, length));
    length = 0;
  }
  async function add(bytes: Uint8Array): Promise<void> {
    if (bytes.length > buffer.length - length) await flush();
    if (bytes.length > buffer.length) await write(bytes);
    else {
      buffer.set(bytes, length);
      length += bytes.length;
    }
  }
  async function addEnding(): Promise<void> {
    const waiting = ending;
    ending = NOTHING;
    if (waiting.length > 0) await add(waiting);
  }

  return {
    async put(line, end) {
      await addEnding();
      await add(line);
      ending = end;
      isOpen = end.length === 0;
    },
    async copy(part) {
      // A line end may stand on both sides of a chunk's.
      const bytes = ending === CR ? Buffer.concat([CR, part]) : part;
      if (ending !== CR) await addEnding();
      isOpen = bytes.at(-1) !== LINE_FEED;
      if (isOpen) ending = bytes.at(-1) === CARRIAGE_RETURN ? CR : NOTHING;
      else ending = bytes.at(-2) === CARRIAGE_RETURN ? CRLF : LF;
      await add(bytes.subarray(0, bytes.length - ending.length));
    },
    async endLine(end) {
      if (!isOpen) return;
      await addEnding();
      ending = end;
      isOpen = false;
    },
    async finish(keepsLastEnd) {
      if (keepsLastEnd || isOpen) await addEnding();
      await flush();
    },
  };
}

interface LineReader {
  /** How many lines have been read. */
  readonly line: number;
  readonly isAtEnd: boolean;
  copyUpTo(line: number, out: Output): Promise<void>;
  /** Passes over one line, and answers its end. */
  skipLine(): Promise<Uint8Array>;
}

function createLineReader(
  block: ByteBlock,
  { source: { fd, size }, onProgress, isCanceled }: RewriteRequest,
  start: number,
): LineReader {
  const total = Math.max(1, size - start);
  let position = start;
  let [from, to] = [0, 0];
  let line = 0;
  /** The last line has been begun and has no end yet. */
  let isInside = false;

  /** Another chunk, once the last one is used up; false at the end of the file. */
  async function fill(): Promise<boolean> {
    if (from < to) return true;
    if (isCanceled?.()) throw new RewriteError('canceled', '保存已取消（原文件未被改动）');
    const wanted = Math.min(CHUNK_BYTES, size - position);
    const { bytesRead } =
      wanted > 0 ? await readAsync(fd, block.bytes, 0, wanted, position) : { bytesRead: 0 };
    [from, to] = [0, bytesRead];
    position += bytesRead;
    onProgress?.({ bytes: position - start, total, lines: line });
    if (bytesRead === 0 && isInside) {
      line++;
      isInside = false;
    }
    return bytesRead > 0;
  }

  return {
    get line() {
      return line;
    },
    get isAtEnd() {
      return from === to && position >= size;
    },
    async copyUpTo(wanted, out) {
      while (line < wanted && (await fill())) {
        const left = wanted - line;
        const next = block.skipLines(from, to, left);
        const end = next < 0 ? to : next;
        line += next < 0 ? -1 - next : left;
        isInside = block.bytes[end - 1] !== LINE_FEED;
        await out.copy(block.bytes.subarray(from, end));
        from = end;
      }
    },
    async skipLine() {
      let last = 0;
      const before = line;
      while (line === before && (await fill())) {
        const next = block.skipLines(from, to, 1);
        const end = next < 0 ? to : next;
        isInside = next < 0;
        if (next >= 0) line++;
        const beforeFeed = next < 0 ? end - 1 : end - 2;
        if (beforeFeed >= from) last = block.bytes[beforeFeed]!;
        from = end;
        if (next >= 0) return last === CARRIAGE_RETURN ? CRLF : LF;
      }
      return NOTHING;
    },
  };
}
