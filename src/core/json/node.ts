/**
 * JSON as it was written: literals and keys keep their text, members keep their order, repeated keys stay. The parser
 * leaves one list of places in the source, the tape; nodes are views of it, made when someone looks. A text of tens of
 * megabytes so costs two numbers a value instead of several objects.
 */

/**
 * Two numbers a value or key, in source order: the offset where it starts, and, for a literal or key, the offset after
 * it, or, for a container, the place on the tape after its last descendant. Each member's key stands before its value.
 */
export interface Tape {
  readonly text: string;
  readonly marks: Int32Array;
}

export type ScalarKind = 'string' | 'number' | 'bool' | 'null';
export type JsonNode = JsonObject | JsonArray | JsonScalar;

export interface JsonEntry {
  /** The key as written, with its quotes and escapes; bare when it was written without quotes. */
  readonly keyRaw: string;
  readonly key: string;
  readonly value: JsonNode;
}

class JsonObject {
  readonly t = 'obj';
  private members: readonly JsonEntry[] | undefined;

  constructor(
    readonly tape: Tape,
    readonly at: number,
  ) {}

  get entries(): readonly JsonEntry[] {
    this.members ??= childPlaces(this.tape, this.at).map((at) => {
      const keyRaw = literalAt(this.tape, at);
      return { keyRaw, key: decodeKey(keyRaw), value: nodeAt(this.tape, at + 2) };
    });
    return this.members;
  }
}

class JsonArray {
  readonly t = 'arr';
  private elements: readonly JsonNode[] | undefined;

  constructor(
    readonly tape: Tape,
    readonly at: number,
  ) {}

  get items(): readonly JsonNode[] {
    this.elements ??= childPlaces(this.tape, this.at).map((at) => nodeAt(this.tape, at));
    return this.elements;
  }
}

class JsonScalar {
  readonly t = 'scalar';

  constructor(
    /** The literal exactly as written. */
    readonly raw: string,
    readonly kind: ScalarKind,
  ) {}

  get value(): string | number | boolean | null {
    if (this.kind === 'string') return decodeString(this.raw);
    if (this.kind === 'number') return Number(this.raw);
    return this.kind === 'null' ? null : this.raw === 'true';
  }
}

const KIND_BY_FIRST: Readonly<Record<string, ScalarKind>> = {
  '"': 'string',
  "'": 'string',
  t: 'bool',
  f: 'bool',
  n: 'null',
};

export function nodeAt(tape: Tape, at: number): JsonNode {
  const first = tape.text[tape.marks[at]!]!;
  if (first === '{') return new JsonObject(tape, at);
  if (first === '[') return new JsonArray(tape, at);
  return new JsonScalar(literalAt(tape, at), KIND_BY_FIRST[first] ?? 'number');
}

const literalAt = ({ text, marks }: Tape, at: number) => text.slice(marks[at], marks[at + 1]);

/** The places of a container's elements, or of its members' keys. */
function childPlaces(tape: Tape, at: number): number[] {
  const places: number[] = [];
  const end = tape.marks[at + 1]!;
  const key = keyMarks(tape, at);
  for (let place = at + 2; place < end; place = placeAfter(tape, place + key)) places.push(place);
  return places;
}

/** How much of the tape the key before each value of a container takes: nothing in an array. */
export const keyMarks = ({ text, marks }: Tape, at: number) => (text[marks[at]!] === '{' ? 2 : 0);

/** The place after a value and all it holds. */
export const placeAfter = (tape: Tape, at: number) => (isContainer(tape, at) ? tape.marks[at + 1]! : at + 2);

export function isContainer({ text, marks }: Tape, at: number): boolean {
  const first = text[marks[at]!];
  return first === '{' || first === '[';
}

const NAMED_ESCAPES: Readonly<Record<string, string>> = { b: '\b', f: '\f', n: '\n', r: '\r', t: '\t' };

/** The text of a string literal that the parser accepted. An escape without a meaning stands for its character. */
function decodeString(raw: string): string {
  const inner = raw.slice(1, -1);
  if (!inner.includes('\\')) return inner;
  return inner.replace(/\\(?:u([0-9a-fA-F]{4})|([\s\S]))/g, (_, hex: string | undefined, char: string) =>
    hex === undefined ? (NAMED_ESCAPES[char] ?? char) : String.fromCharCode(Number.parseInt(hex, 16)),
  );
}

export const decodeKey = (raw: string) => (raw[0] === '"' || raw[0] === "'" ? decodeString(raw) : raw);
