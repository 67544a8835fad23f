/**
 * Reads JSON text into nodes that keep it as written. The strict dialect is standard JSON; the tolerant one also reads
 * comments, single quotes, bare keys, trailing commas, a leading plus, leading zeros and unknown escapes, and notes
 * each. The first fault ends the parse. Time grows with the length of the text, whatever stands in it.
 */

import {
  type DialectCode,
  ERROR_TEXT,
  type JsonErrorCode,
  type JsonNote,
  type JsonNoteCode,
  JsonSyntaxError,
  NOTE_TEXT,
} from './faults.ts';
import { MAX_PARSE_DEPTH } from './json-limits.ts';
import { decodeKey, type JsonNode, nodeAt } from './node.ts';
import { lineColAt, lineColOf, lineStartsOf } from './position.ts';

export interface JsonParseOptions {
  readonly tolerant?: boolean;
}

export interface ParsedJson {
  readonly node: JsonNode;
  /** In the order they were found. */
  readonly notes: readonly JsonNote[];
}

/** The object that last held a key, and the offset after the key's first occurrence there. */
interface SeenKey {
  object: number;
  end: number;
}

interface Reader {
  readonly text: string;
  readonly tolerant: boolean;
  readonly notes: JsonNote[];
  /** The tape being written; its first `size` numbers are in use. */
  marks: Int32Array;
  size: number;
  /** Where each key was last met, by depth: of all objects of one depth only one is open at a time. */
  readonly keys: Map<string, SeenKey>[];
  pos: number;
  /** Objects begun so far. */
  objects: number;
  /** Built for the first note; a text without notes never needs it. */
  lineStarts: readonly number[] | null;
}

const LITERALS = ['true', 'false', 'null'];

const TAB = 9;
const LINE_FEED = 10;
const RETURN = 13;
const SPACE = 32;
const DOUBLE_QUOTE = 34;
const SINGLE_QUOTE = 39;
const PLUS = 43;
const COMMA = 44;
const MINUS = 45;
const DOT = 46;
const SLASH = 47;
const ZERO = 48;
const COLON = 58;
const OPEN_BRACKET = 91;
const BACKSLASH = 92;
const CLOSE_BRACKET = 93;
const LETTER_E = 101;
const OPEN_BRACE = 123;
const CLOSE_BRACE = 125;

/** The bit that turns a capital Latin letter into the small one. */
const LOWER_CASE = 32;

/** Room for the tape of a short row; it doubles when full. */
const INITIAL_MARKS = 64;

/** The longest run of digits that always fits a safe integer. */
const SAFE_DIGITS = 15;

export function parseJson(text: string, options: JsonParseOptions = {}): ParsedJson {
  const reader: Reader = {
    text,
    tolerant: options.tolerant ?? false,
    notes: [],
    marks: new Int32Array(INITIAL_MARKS),
    size: 0,
    keys: [],
    pos: 0,
    objects: 0,
    lineStarts: null,
  };
  readValue(reader, 0);
  skipBlanks(reader);
  if (reader.pos < text.length) fail(reader, 'trailing-content', reader.pos);
  return { node: nodeAt({ text, marks: reader.marks }, 0), notes: reader.notes };
}

function fail(reader: Reader, code: JsonErrorCode, pos: number, what = ''): never {
  const { line, col } = lineColOf(reader.text, pos);
  throw new JsonSyntaxError(ERROR_TEXT[code](what), code, pos, line, col);
}

function note(reader: Reader, code: JsonNoteCode, pos: number, what = '', firstPos = 0): void {
  reader.lineStarts ??= lineStartsOf(reader.text);
  const firstLine = lineColAt(reader.lineStarts, firstPos).line;
  reader.notes.push({
    ...lineColAt(reader.lineStarts, pos),
    message: NOTE_TEXT[code](what, firstLine),
    code,
    pos,
  });
}

/** Writes two numbers to the tape and returns their place. */
function mark(reader: Reader, first: number, second: number): number {
  const at = reader.size;
  if (at === reader.marks.length) {
    const grown = new Int32Array(2 * at);
    grown.set(reader.marks);
    reader.marks = grown;
  }
  reader.marks[at] = first;
  reader.marks[at + 1] = second;
  reader.size = at + 2;
  return at;
}

/** What standard JSON forbids and the tolerant dialect reads. */
function deviation(reader: Reader, code: DialectCode, pos: number, what = ''): void {
  if (!reader.tolerant) fail(reader, code, pos, what);
  note(reader, code, pos, what);
}

function skipBlanks(reader: Reader): void {
  const { text } = reader;
  let { pos } = reader;
  for (;;) {
    let code = text.charCodeAt(pos);
    while (code === SPACE || code === LINE_FEED || code === RETURN || code === TAB)
      code = text.charCodeAt(++pos);
    if (code !== SLASH) break;
    const end = commentEnd(reader, pos);
    if (end === pos) break;
    pos = end;
  }
  reader.pos = pos;
}

/** The offset after the comment that starts at `pos`; `pos` itself when there is none. */
function commentEnd(reader: Reader, pos: number): number {
  const { text } = reader;
  const mark = text[pos + 1];
  if (mark !== '/' && mark !== '*') return pos;
  deviation(reader, 'comment', pos);
  const end = mark === '/' ? text.indexOf('\n', pos) : text.indexOf('*/', pos + 2);
  if (mark === '/') return end === -1 ? text.length : end;
  if (end === -1) fail(reader, 'unclosed-comment', pos);
  return end + 2;
}

function readValue(reader: Reader, depth: number): void {
  if (depth > MAX_PARSE_DEPTH) fail(reader, 'too-deep', reader.pos);
  skipBlanks(reader);
  const { text, pos } = reader;
  if (pos >= text.length) fail(reader, 'unexpected-end', pos);
  const code = text.charCodeAt(pos);
  if (code === DOUBLE_QUOTE || code === SINGLE_QUOTE) readString(reader);
  else if (code === OPEN_BRACE) readObject(reader, depth);
  else if (code === OPEN_BRACKET) readArray(reader, depth);
  else if (isDigit(code) || (code === MINUS && isDigit(text.charCodeAt(pos + 1)))) readNumber(reader);
  else readWord(reader);
}

function readWord(reader: Reader): void {
  const { text, pos } = reader;
  const stands = (word: string) => text.startsWith(word, pos);
  for (const literal of LITERALS) {
    if (!stands(literal)) continue;
    reader.pos += literal.length;
    mark(reader, pos, reader.pos);
    return;
  }
  if (stands('undefined')) fail(reader, 'undefined-literal', pos);
  if (stands('NaN')) fail(reader, 'nan-literal', pos);
  if (stands('Infinity') || stands('-Infinity')) fail(reader, 'infinity-literal', pos);
  for (const word of ['True', 'False']) if (stands(word)) fail(reader, 'python-bool', pos, word);
  if (stands('None')) fail(reader, 'python-none', pos);
  if (!stands('-') && !stands('+') && !stands('.')) fail(reader, 'unexpected-char', pos, text[pos]);
  readNumber(reader);
}

interface ContainerKind {
  readonly close: number;
  readonly name: string;
  readonly unclosed: JsonErrorCode;
  readonly noComma: JsonErrorCode;
}

const OBJECT: ContainerKind = {
  close: CLOSE_BRACE,
  name: '对象',
  unclosed: 'unclosed-object',
  noComma: 'expect-comma-or-brace',
};
const ARRAY: ContainerKind = {
  close: CLOSE_BRACKET,
  name: '数组',
  unclosed: 'unclosed-array',
  noComma: 'expect-comma-or-bracket',
};

function readObject(reader: Reader, depth: number): void {
  const { text } = reader;
  const start = reader.pos++;
  const object = ++reader.objects;
  const at = mark(reader, start, 0) + 1;
  skipBlanks(reader);
  let more = text.charCodeAt(reader.pos) !== CLOSE_BRACE;
  while (more) {
    const key = readKey(reader, start, object, depth);
    skipBlanks(reader);
    if (text.charCodeAt(reader.pos) !== COLON) fail(reader, 'expect-colon', reader.pos, key);
    reader.pos++;
    readValue(reader, depth + 1);
    more = passComma(reader, start, OBJECT);
  }
  reader.pos++;
  reader.marks[at] = reader.size;
}

function readArray(reader: Reader, depth: number): void {
  const { text } = reader;
  const start = reader.pos++;
  const at = mark(reader, start, 0) + 1;
  skipBlanks(reader);
  let more = text.charCodeAt(reader.pos) !== CLOSE_BRACKET;
  while (more) {
    if (reader.pos >= text.length) fail(reader, 'unclosed-array', start);
    readValue(reader, depth + 1);
    more = passComma(reader, start, ARRAY);
  }
  reader.pos++;
  reader.marks[at] = reader.size;
}

/** Between two values; false at the bracket that closes the container. */
function passComma(
  reader: Reader,
  start: number,
  { close, name, unclosed, noComma }: ContainerKind,
): boolean {
  const { text } = reader;
  skipBlanks(reader);
  const code = text.charCodeAt(reader.pos);
  if (code === close) return false;
  if (reader.pos >= text.length) fail(reader, unclosed, start);
  if (code !== COMMA) fail(reader, noComma, reader.pos, text[reader.pos]);
  reader.pos++;
  skipBlanks(reader);
  if (text.charCodeAt(reader.pos) !== close) return true;
  deviation(reader, 'trailing-comma', reader.pos, name);
  return false;
}

/** Reads the key at the cursor, notes a repeated one, and returns its text. */
function readKey(reader: Reader, objectStart: number, object: number, depth: number): string {
  const { text, pos } = reader;
  if (pos >= text.length) fail(reader, 'unclosed-object', objectStart);
  const code = text.charCodeAt(pos);
  if (code === DOUBLE_QUOTE || code === SINGLE_QUOTE) readString(reader);
  else if (isKeyStart(code)) readBareKey(reader);
  else fail(reader, 'expect-key', pos);
  const end = reader.pos;
  const key = decodeKey(text.slice(pos, end));
  const table = (reader.keys[depth] ??= new Map());
  const seen = table.get(key);
  if (seen === undefined) table.set(key, { object, end });
  else if (seen.object === object) note(reader, 'duplicate-key', end, key, seen.end);
  else {
    seen.object = object;
    seen.end = end;
  }
  return key;
}

function readBareKey(reader: Reader): void {
  const { text, pos } = reader;
  let end = pos + 1;
  while (isKeyStart(text.charCodeAt(end)) || isDigit(text.charCodeAt(end))) end++;
  deviation(reader, 'unquoted-key', pos, text.slice(pos, end));
  mark(reader, pos, end);
  reader.pos = end;
}

/** Passes over the string at the cursor. */
function readString(reader: Reader): void {
  const { text, pos: start } = reader;
  const quote = text.charCodeAt(start);
  if (quote === SINGLE_QUOTE) deviation(reader, 'single-quote', start);
  let pos = start + 1;
  while (pos < text.length) {
    const code = text.charCodeAt(pos);
    if (code > BACKSLASH) pos++;
    else if (code === quote) {
      reader.pos = pos + 1;
      mark(reader, start, pos + 1);
      return;
    } else if (code === BACKSLASH) pos = escapeEnd(reader, pos);
    else if (code === LINE_FEED) fail(reader, 'newline-in-string', pos);
    else pos++;
  }
  fail(reader, 'unclosed-string', start);
}

function escapeEnd(reader: Reader, pos: number): number {
  const { text } = reader;
  const char = text[pos + 1];
  if (char === undefined) return fail(reader, 'dangling-escape', pos);
  if (char === 'u') {
    if (!/^[0-9a-fA-F]{4}$/.test(text.slice(pos + 2, pos + 6))) fail(reader, 'bad-unicode-escape', pos);
    return pos + 6;
  }
  if (!'"\'\\/bfnrt'.includes(char)) deviation(reader, 'bad-escape', pos, char);
  return pos + 2;
}

function readNumber(reader: Reader): void {
  const { text, pos: start } = reader;
  const sign = text.charCodeAt(start);
  if (sign === PLUS) deviation(reader, 'leading-plus', start);
  const digits = sign === PLUS || sign === MINUS ? start + 1 : start;
  let pos = digitsEnd(text, digits);
  const count = pos - digits;
  if (count > 1 && text.charCodeAt(digits) === ZERO) {
    deviation(reader, 'leading-zero', digits, text.slice(digits, pos));
  }
  let whole = true;
  if (text.charCodeAt(pos) === DOT) {
    whole = false;
    const fraction = pos + 1;
    pos = digitsEnd(text, fraction);
    if (pos === fraction) fail(reader, 'trailing-dot', pos);
  }
  if ((text.charCodeAt(pos) | LOWER_CASE) === LETTER_E) {
    whole = false;
    const sign = text.charCodeAt(pos + 1);
    const exponent = sign === PLUS || sign === MINUS ? pos + 2 : pos + 1;
    pos = digitsEnd(text, exponent);
    if (pos === exponent) fail(reader, 'bad-exponent', pos);
  }
  if (count === 0) fail(reader, 'bad-number', start, text.slice(start, pos));
  if (whole && count > SAFE_DIGITS) noteLostDigits(reader, start, text.slice(start, pos));
  mark(reader, start, pos);
  reader.pos = pos;
}

function noteLostDigits(reader: Reader, start: number, raw: string): void {
  const value = Number(raw);
  if (Number.isFinite(value) && !Number.isSafeInteger(value)) note(reader, 'unsafe-integer', start, raw);
}

function digitsEnd(text: string, from: number): number {
  let pos = from;
  while (isDigit(text.charCodeAt(pos))) pos++;
  return pos;
}

const isDigit = (code: number) => code >= ZERO && code < ZERO + 10;

/** A Latin letter, "_" or "$". */
function isKeyStart(code: number): boolean {
  return (code >= 97 && code <= 122) || (code >= 65 && code <= 90) || code === 95 || code === 36;
}
