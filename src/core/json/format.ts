/**
 * Writes JSON as indented lines. Literals and keys stand as they did in the source, members in source order: only white
 * space changes. A text that would give too many lines is refused before the first line is built.
 */

import { ERROR_TEXT, type JsonErrorCode, type JsonNote, JsonSyntaxError } from './faults.ts';
import { fitsViewLineBudget, INDENT_WIDTH, MAX_EXPAND_DEPTH } from './json-limits.ts';
import { isContainer, type JsonNode, keyMarks, placeAfter, type Tape } from './node.ts';
import { type ParsedJson, parseJson } from './parser.ts';

export interface FormattedLine {
  readonly text: string;
  /** The level of the line's value: a container's closing line has the level of its opening line. */
  readonly depth: number;
}

/** A fault as it stands in the formatted text: line and column from 1. */
export interface FormatError {
  readonly line: number;
  readonly col: number;
  readonly message: string;
  readonly code: JsonErrorCode;
}

export interface JsonFormatResult {
  readonly ok: boolean;
  readonly lines: readonly FormattedLine[];
  readonly error: FormatError | null;
  readonly notes: readonly JsonNote[];
  /** A container too deep to expand was written as one line. */
  readonly truncated: boolean;
}

export function formatNode(
  root: JsonNode,
  maxDepth = MAX_EXPAND_DEPTH,
): { readonly lines: readonly FormattedLine[]; readonly truncated: boolean } {
  const lines: FormattedLine[] = [];
  let truncated = false;

  const write = (node: JsonNode, depth: number, key: string, comma: string): void => {
    const margin = ' '.repeat(depth * INDENT_WIDTH);
    const line = (text: string) => lines.push({ text: margin + text, depth });
    if (node.t === 'scalar') {
      line(key + node.raw + comma);
      return;
    }
    const [open, close, unit] = node.t === 'obj' ? ['{', '}', '组'] : ['[', ']', '项'];
    const children = node.t === 'obj' ? node.entries : node.items;
    if (children.length === 0) {
      line(key + open + close + comma);
      return;
    }
    if (depth >= maxDepth) {
      line(`${key}⟨${children.length}${unit}⟩${comma}`);
      truncated = true;
      return;
    }
    line(key + open);
    const commaAfter = (index: number) => (index < children.length - 1 ? ',' : '');
    if (node.t === 'obj') {
      node.entries.forEach((entry, i) => {
        write(entry.value, depth + 1, `${entry.keyRaw}: `, commaAfter(i));
      });
    } else {
      node.items.forEach((item, i) => {
        write(item, depth + 1, '', commaAfter(i));
      });
    }
    line(close + comma);
  };

  write(root, 0, '', '');
  return { lines, truncated };
}

/** The number of lines that `formatNode` would write, told from the tape alone. */
export function countLines(node: JsonNode, maxDepth = MAX_EXPAND_DEPTH): number {
  return node.t === 'scalar' ? 1 : countLinesAt(node.tape, node.at, maxDepth);
}

function countLinesAt(tape: Tape, at: number, levels: number): number {
  const end = placeAfter(tape, at);
  if (end === at + 2 || levels === 0) return 1;
  const key = keyMarks(tape, at);
  let count = 2;
  for (let value = at + 2 + key; value < end; value = placeAfter(tape, value) + key) {
    count += isContainer(tape, value) ? countLinesAt(tape, value, levels - 1) : 1;
  }
  return count;
}

export function formatJson(
  text: string,
  { tolerant }: { readonly tolerant?: boolean } = {},
): JsonFormatResult {
  let parsed: ParsedJson;
  try {
    parsed = parseJson(text, { tolerant });
  } catch (fault) {
    if (!(fault instanceof JsonSyntaxError)) throw fault;
    const { line, col, message, code } = fault;
    return refusal({ line, col, message, code }, []);
  }
  const count = countLines(parsed.node);
  if (!fitsViewLineBudget(count)) {
    const code = 'too-many-view-lines';
    return refusal({ line: 1, col: 1, message: ERROR_TEXT[code](String(count)), code }, parsed.notes);
  }
  return { ok: true, ...formatNode(parsed.node), error: null, notes: parsed.notes };
}

const refusal = (error: FormatError, notes: readonly JsonNote[]): JsonFormatResult => ({
  ok: false,
  lines: [],
  error,
  notes,
  truncated: false,
});
