/**
 * A stored map from the keys of files to what is kept about each, as the text of every member. One is read and replaced
 * without a look at the others, which are written as they are.
 */

import { setImmediate as nextTurn } from 'node:timers/promises';
import { fileText, parseJson, type StoredMap, storedMap } from '../../core/project/stored-json.ts';

export interface MapForm {
  /** What the map is called in its file, where it stands behind the format's version. */
  readonly name: string;
  readonly version: number;
  /** By their keys; else a new member comes last. Keys that are array indices lead in either case, as in every object. */
  readonly isSorted: boolean;
  /** Whether a member may stay as it stands. */
  isValid(key: string, value: unknown): boolean;
}

/** Milliseconds of work after which other requests get their turn. */
const SLICE_MS = 8;
/** What is handed to the system at a time. */
const PIECE_BYTES = 512 * 1024;

const COMMA = Buffer.from(',');
const END = Buffer.from('\n  }\n}\n');
const END_OF_EMPTY = Buffer.from('}\n}\n');
/** Deeper lines are indented further, and no JSON text holds a line break. */
const NEXT_MEMBER = ',\n    "';

export class MapText {
  readonly #form: MapForm;
  /** The place of each member, by its key. */
  readonly #ordinals: ReadonlyMap<string, number>;
  /** The text of each with the comma before it, also where it leads. */
  readonly #members: readonly Buffer[];

  private constructor(form: MapForm, ordinals: ReadonlyMap<string, number>, members: readonly Buffer[]) {
    this.#form = form;
    this.#ordinals = ordinals;
    this.#members = members;
  }

  /** Null for a file in another form than the written one, and for one with a member that may not stay. */
  static async read(form: MapForm, bytes: Buffer): Promise<MapText | null> {
    const head = headOf(form);
    const end = bytes.length - END.length;
    if (!bytes.subarray(0, head.length).equals(head)) return null;
    if (bytes.subarray(head.length).equals(END_OF_EMPTY)) return new MapText(form, new Map(), []);
    if (end <= head.length || !bytes.subarray(end).equals(END)) return null;
    const ordinals = new Map<string, number>();
    const members: Buffer[] = [];
    let sliceEnd = performance.now() + SLICE_MS;
    for (let [at, last] = [head.length, '']; at < end; ) {
      const next = bytes.indexOf(NEXT_MEMBER, at + 1);
      const text = bytes.subarray(at, next < 0 ? end : next);
      const member = members.length === 0 ? Buffer.concat([COMMA, text]) : text;
      const [key, value] = parseMember(member) ?? [];
      if (key === undefined || ordinals.has(key) || !form.isValid(key, value)) return null;
      if (members.length > 0 && comesBefore(key, last, form)) return null;
      ordinals.set(key, members.length);
      members.push(member);
      last = key;
      at += text.length;
      if (performance.now() < sliceEnd) continue;
      await nextTurn();
      sliceEnd = performance.now() + SLICE_MS;
    }
    return new MapText(form, ordinals, members);
  }

  static async of(form: MapForm, map: Readonly<StoredMap>): Promise<MapText> {
    const ordered = storedMap();
    for (const key of form.isSorted ? Object.keys(map).sort() : Object.keys(map)) ordered[key] = map[key];
    const text = fileText({ version: form.version, [form.name]: ordered });
    return (await MapText.read(form, Buffer.from(text)))!;
  }

  /** Undefined where nothing is kept under the key. */
  get(key: string): unknown {
    const ordinal = this.#ordinals.get(key);
    return ordinal === undefined ? undefined : parseMember(this.#members[ordinal]!)![1];
  }

  /** Undefined removes the member. Answers this very text when nothing is another one. */
  with(key: string, value: unknown): MapText {
    const ordinal = this.#ordinals.get(key);
    const member = value === undefined ? null : memberOf(key, value);
    if (ordinal === undefined) return member ? this.#insert(key, member) : this;
    if (!member) return this.#remove(ordinal);
    if (this.#members[ordinal]!.equals(member)) return this;
    return new MapText(this.#form, this.#ordinals, this.#members.with(ordinal, member));
  }

  #insert(key: string, member: Buffer): MapText {
    const keys = [...this.#ordinals.keys()];
    const next = keys.findIndex((other) => comesBefore(key, other, this.#form));
    const at = next < 0 ? keys.length : next;
    const ordinals = ordinalsOf(keys.toSpliced(at, 0, key));
    return new MapText(this.#form, ordinals, this.#members.toSpliced(at, 0, member));
  }

  #remove(ordinal: number): MapText {
    const ordinals = ordinalsOf([...this.#ordinals.keys()].toSpliced(ordinal, 1));
    return new MapText(this.#form, ordinals, this.#members.toSpliced(ordinal, 1));
  }

  /** The whole file. Each piece is to be written before the next one is asked for, which takes its place in memory. */
  *pieces(): Generator<Buffer> {
    const [first] = this.#members;
    yield headOf(this.#form);
    const piece = Buffer.allocUnsafe(PIECE_BYTES);
    let length = 0;
    for (const member of this.#members) {
      const text = member === first ? member.subarray(COMMA.length) : member;
      if (length + text.length > PIECE_BYTES) {
        yield piece.subarray(0, length);
        length = 0;
      }
      if (text.length > PIECE_BYTES) {
        yield text;
        continue;
      }
      piece.set(text, length);
      length += text.length;
    }
    yield piece.subarray(0, length);
    yield first ? END : END_OF_EMPTY;
  }
}

const headOf = ({ name, version }: MapForm) =>
  Buffer.from(`{\n  "version": ${version},\n  ${JSON.stringify(name)}: {`);

const ordinalsOf = (keys: readonly string[]) => new Map(keys.map((key, ordinal) => [key, ordinal]));

function memberOf(key: string, value: unknown): Buffer {
  // Two levels around the value give it the indentation it has in the file.
  const text = JSON.stringify([[value]], null, 2).slice('[\n  [\n    '.length, -'\n  ]\n]'.length);
  return Buffer.from(`,\n    ${JSON.stringify(key)}: ${text}`);
}

/** Null when the text is no single member. */
function parseMember(text: Buffer): [key: string, value: unknown] | null {
  const parsed = parseJson(`{${text.subarray(COMMA.length)}}`);
  const members = parsed.ok ? Object.entries(parsed.value as object) : [];
  return members.length === 1 ? members[0]! : null;
}

function comesBefore(key: string, other: string, { isSorted }: MapForm): boolean {
  const [index, otherIndex] = [indexOf(key), indexOf(other)];
  if (index < Number.POSITIVE_INFINITY || otherIndex < Number.POSITIVE_INFINITY) return index < otherIndex;
  return isSorted && key < other;
}

const MAX_INDEX = 2 ** 32 - 2;

/** Infinite for a key that is no array index. */
function indexOf(key: string): number {
  const isIndex = /^(?:0|[1-9]\d{0,9})$/.test(key) && Number(key) <= MAX_INDEX;
  return isIndex ? Number(key) : Number.POSITIVE_INFINITY;
}
