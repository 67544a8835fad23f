/**
 * The stored fog progress as one part of bytes for each file. The whole can weigh many megabytes and is rewritten at
 * every save: this way only the file that changed is turned into text, and the others are written as they are.
 */

import { FOG_FILE_VERSION } from '../../core/project/fog-file.ts';
import { parseJson, type StoredMap } from '../../core/project/json.ts';

/** A member of the stored file's map with the comma before it. Equal bytes mean equal progress. */
export type FogPart = Buffer;

export function fogPart(key: string, blob: unknown): FogPart {
  // Two levels around the value give it the indentation it has in the file.
  const value = JSON.stringify([[blob]], null, 2).slice('[\n  [\n    '.length, -'\n  ]\n]'.length);
  return Buffer.from(`,\n    ${JSON.stringify(key)}: ${value}`);
}

/** The one key and value of a part. Throws when the part is no single member. */
export function memberOf(part: FogPart): [key: string, blob: unknown] {
  const parsed = parseJson(`{${part.subarray(1)}}`);
  const members = parsed.ok ? Object.entries(parsed.value as object) : [];
  if (members.length !== 1) throw new SyntaxError('not a single member');
  return members[0]!;
}

const HEAD = Buffer.from(`{\n  "version": ${FOG_FILE_VERSION},\n  "fogs": {`);
const TAIL = Buffer.from('\n  }\n}\n');
/** Deeper lines are indented further, and no JSON text holds a line break. */
const NEXT_MEMBER = ',\n    "';

export function* serializeFogFile(parts: Readonly<StoredMap<FogPart>>): Generator<Buffer> {
  const [first, ...others] = Object.values(parts);
  yield HEAD;
  if (first) yield first.subarray(1);
  yield* others;
  yield first ? TAIL : Buffer.from('}\n}\n');
}

/**
 * Cuts a file in the written form into what should be its parts, without parsing it; any other file has none. When
 * each of them is a single member, the file is valid and holds exactly these.
 */
export function* splitFogFile(file: Buffer): Generator<FogPart> {
  const end = file.length - TAIL.length;
  if (end <= HEAD.length || !file.subarray(0, HEAD.length).equals(HEAD)) return;
  if (!file.subarray(end).equals(TAIL)) return;
  for (let at = HEAD.length; at < end; ) {
    const next = file.indexOf(NEXT_MEMBER, at + 1);
    const part = file.subarray(at, next < 0 ? end : next);
    yield at === HEAD.length ? Buffer.concat([Buffer.from(','), part]) : part;
    at += part.length;
  }
}
