/**
 * Says whether a text is JSON and in which shape, from rows that are already in memory. It only suggests: nothing on the
 * screen changes by it. The content decides; a file's extension only makes a guess more confident.
 */

import { findEmbeddedJson } from './embedded.ts';
import { JsonSyntaxError } from './faults.ts';
import type { FormatError } from './format.ts';
import { canExpandWhole, JSONL_HIT_RATE, SNIFF_LINES } from './json-limits.ts';
import { parseJson } from './parser.ts';

/**
 * "whole": one value in the whole text. "lines": one value a row. "embedded": values inside other text. "invalid":
 * begins like JSON; without a `strictError` nobody has tested it, and it must not be called broken.
 */
export type JsonShape = 'whole' | 'lines' | 'embedded' | 'invalid' | 'none';

export interface JsonShapeDetection {
  readonly shape: JsonShape;
  /** The view may offer the JSON mode of its own accord. */
  readonly confident: boolean;
  /** Share of the sampled rows that support the shape, to three decimals. */
  readonly hitRate: number;
  readonly reason: string;
  /** Rows with content among those looked at. */
  readonly sampled: number;
  readonly embeddedLines: number;
  /** Whether it is standard JSON; absent when the shape says nothing about it. */
  readonly valid?: boolean;
  readonly dialect?: 'json' | 'json5';
  readonly strictError?: FormatError | null;
}

export interface DetectOptions {
  readonly name?: string;
  /** The file's size; 0 when unknown. */
  readonly byteSize?: number;
  /** The rows are the entire text. A sample or a cut text never is. */
  readonly exact?: boolean;
}

const LINE_WISE_EXTENSIONS = ['jsonl', 'ndjson'];
const JSON_EXTENSIONS = ['json', 'json5', 'jsonc'];
/** Rows that are really parsed before a text counts as line-wise: a constant cost when a file is opened. */
const PROBED_ROWS = 5;

export function detectJsonShape(
  lines: readonly string[],
  { name = '', byteSize = 0, exact = false }: DetectOptions = {},
): JsonShapeDetection {
  const sample = lines.slice(0, SNIFF_LINES).filter((line) => line.trim() !== '');
  const sampled = sample.length;
  const none = {
    shape: 'none',
    confident: false,
    hitRate: 0,
    reason: '',
    sampled,
    embeddedLines: 0,
  } as const;
  if (sampled === 0) return none;
  const extension = /\.([a-z0-9]+)$/i.exec(name)?.[1]?.toLowerCase() ?? '';

  const structural = /^[{[]/.test(sample[0]!.trimStart());
  const whole = exact && structural ? testWhole(lines, byteSize) : null;
  if (whole?.dialect) {
    const { strictError, dialect } = whole;
    const valid = strictError === null;
    const reason = wholeReason(strictError, lines.length);
    return { ...none, shape: 'whole', confident: true, hitRate: 1, reason, valid, dialect, strictError };
  }

  const jsonLike = sample.filter(looksLikeJsonLine);
  const lineShare = jsonLike.length / sampled;
  if (lineShare >= JSONL_HIT_RATE && jsonLike.slice(0, PROBED_ROWS).every((line) => parses(line))) {
    return {
      ...none,
      shape: 'lines',
      confident: lineShare >= 0.95 || LINE_WISE_EXTENSIONS.includes(extension),
      hitRate: rounded(lineShare),
      reason: `${Math.round(lineShare * 100)}% 的行各自是一个完整 JSON`,
    };
  }

  const embeddedLines = sample.filter((line) => findEmbeddedJson(line).length > 0).length;
  const embeddedShare = embeddedLines / sampled;
  if (embeddedShare > 0.3) {
    return {
      ...none,
      shape: 'embedded',
      confident: embeddedShare > 0.6,
      hitRate: rounded(embeddedShare),
      reason: `${Math.round(embeddedShare * 100)}% 的行里嵌着 JSON 片段`,
      embeddedLines,
    };
  }

  const strictError = whole?.strictError ?? null;
  if (structural && (strictError || JSON_EXTENSIONS.includes(extension))) {
    const reason = strictError
      ? `第 ${strictError.line} 行：${strictError.message}`
      : '内容像 JSON 但解析失败，可以开启校验看具体位置';
    return { ...none, shape: 'invalid', confident: true, reason, embeddedLines, valid: false, strictError };
  }
  return { ...none, embeddedLines };
}

/**
 * What reading the entire text as one value tells; null when it is too large for that. `dialect` is absent when no
 * dialect reads it, as with line-wise JSON, whose second value is too much.
 */
function testWhole(
  lines: readonly string[],
  byteSize: number,
): { readonly dialect?: 'json' | 'json5'; readonly strictError: FormatError | null } | null {
  const text = lines.join('\n');
  if (!canExpandWhole(byteSize || text.length)) return null;
  try {
    parseJson(text);
    return { dialect: 'json', strictError: null };
  } catch (fault) {
    if (!(fault instanceof JsonSyntaxError)) throw fault;
    const { line, col, message, code } = fault;
    const strictError = { line, col, message, code };
    return parses(text) ? { dialect: 'json5', strictError } : { strictError };
  }
}

function wholeReason(strictError: FormatError | null, rows: number): string {
  if (strictError) return `内容是 JSON，但第 ${strictError.line} 行不符合标准写法：${strictError.message}`;
  return rows === 1 ? '整个文件是一个 JSON，且压在一行里' : `整个文件是一个 JSON，共 ${rows} 行`;
}

function parses(text: string): boolean {
  try {
    parseJson(text, { tolerant: true });
    return true;
  } catch {
    return false;
  }
}

function looksLikeJsonLine(line: string): boolean {
  const text = line.trim();
  return (text.startsWith('{') && text.endsWith('}')) || (text.startsWith('[') && text.endsWith(']'));
}

const rounded = (share: number) => Math.round(share * 1000) / 1000;
