/**
 * JSON as it is compared: its members sorted by key, one value a line, indented alike. Values and keys keep the text they
 * have in the file, so a change of a single byte still shows, and one of the form alone doesn't.
 */

import { JsonSyntaxError } from '../json/faults.ts';
import { INDENT_WIDTH } from '../json/json-limits.ts';
import type { JsonNode } from '../json/node.ts';
import { parseJson } from '../json/parser.ts';

/** The most that each side may have, in UTF-8. */
export const MAX_SOURCE_BYTES = 4 * 1024 * 1024;
/** The most lines that each side may come to: a file of one line may hold hundreds of thousands of values. */
export const MAX_CANON_LINES = 120_000;

export type JsonRefusal = 'empty' | 'not-structural' | 'syntax' | 'too-large' | 'too-many-lines';

/** An object or array that isn't empty. */
export interface CanonicalNode {
  /** Its JSON Pointer. */
  readonly path: string;
  /** The lines of its brackets. */
  readonly start: number;
  readonly end: number;
  readonly depth: number;
}

export interface CanonicalJson {
  readonly lines: readonly string[];
  /** Inner ones first. */
  readonly nodes: readonly CanonicalNode[];
  /** How many strings, numbers and literals there are. */
  readonly values: number;
}

export type CanonicalResult =
  | (CanonicalJson & { readonly ok: true })
  | {
      readonly ok: false;
      readonly reason: JsonRefusal;
      /** A sentence for a person. */
      readonly detail: string;
    };

export interface CanonicalLimits {
  readonly maxBytes?: number;
  readonly maxLines?: number;
}

export function canonicalJsonLines(
  source: string,
  { maxBytes = MAX_SOURCE_BYTES, maxLines = MAX_CANON_LINES }: CanonicalLimits = {},
): CanonicalResult {
  const text = source.startsWith('\ufeff') ? source.slice(1) : source;
  const refuse = (reason: JsonRefusal, detail: string) => ({ ok: false, reason, detail }) as const;

  const first = text.trimStart()[0];
  if (first === undefined) return refuse('empty', '文件是空的');
  if (first !== '{' && first !== '[') return refuse('not-structural', '顶层不是一个对象或数组');
  if (isLongerThan(text, maxBytes)) {
    return refuse('too-large', `超过 ${Math.round(maxBytes / 1024 ** 2)}MB 预算`);
  }
  let node: JsonNode;
  try {
    ({ node } = parseJson(text));
  } catch (error) {
    if (!(error instanceof JsonSyntaxError)) throw error;
    return refuse('syntax', `第 ${error.line} 行第 ${error.col} 列：${error.message}`);
  }
  const written = writeLines(node, maxLines);
  return written ? { ok: true, ...written } : refuse('too-many-lines', `规范化后超过 ${maxLines} 行`);
}

/** What is compared of the lines: a comma behind a value tells of the next one, and nothing else ends in a comma. */
export const comparedLines = ({ lines }: CanonicalJson): readonly string[] =>
  lines.map((line) => (line.endsWith(',') ? line.slice(0, -1) : line));

/** Null for more lines than allowed. */
function writeLines(root: JsonNode, maxLines: number): CanonicalJson | null {
  const lines: string[] = [];
  const nodes: CanonicalNode[] = [];
  let values = 0;

  /** `before` is the member's key, `after` the comma. */
  function write(node: JsonNode, depth: number, path: string, before: string, after: string): void {
    if (lines.length > maxLines) return;
    const indent = ' '.repeat(depth * INDENT_WIDTH);
    if (node.t === 'scalar') {
      values++;
      lines.push(indent + before + node.raw + after);
      return;
    }
    const [open, close] = node.t === 'obj' ? '{}' : '[]';
    const members =
      node.t === 'obj'
        ? membersOf(node)
        : node.items.map((value, i) => ({ name: `${i}`, before: '', value }));
    if (members.length === 0) {
      lines.push(indent + before + open + close + after);
      return;
    }
    const start = lines.length;
    lines.push(indent + before + open);
    for (const [i, member] of members.entries()) {
      const comma = i < members.length - 1 ? ',' : '';
      write(member.value, depth + 1, `${path}/${member.name}`, member.before, comma);
      if (lines.length > maxLines) return;
    }
    nodes.push({ path, start, end: lines.length, depth });
    lines.push(indent + close + after);
  }

  write(root, 0, '', '', '');
  return lines.length > maxLines ? null : { lines, nodes, values };
}

/** Repeated keys keep their order. */
function membersOf({ entries }: Extract<JsonNode, { t: 'obj' }>) {
  return [...entries]
    .sort((x, y) => (x.key < y.key ? -1 : Number(x.key > y.key)))
    .map(({ key, keyRaw, value }) => ({
      name: key.replaceAll('~', '~0').replaceAll('/', '~1'),
      before: `${keyRaw}: `,
      value,
    }));
}

/** In UTF-8. */
function isLongerThan(text: string, bytes: number): boolean {
  if (text.length > bytes) return true;
  if (3 * text.length <= bytes) return false;
  let length = text.length;
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i);
    // Half of a pair: both take four bytes together.
    const isHalf = unit >= 0xd800 && unit < 0xe000;
    length += isHalf || (unit >= 0x80 && unit < 0x800) ? 1 : unit >= 0x800 ? 2 : 0;
  }
  return length > bytes;
}
