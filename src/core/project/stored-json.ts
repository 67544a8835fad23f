/**
 * What every stored JSON file shares: its text form, a parse that reports instead of throwing, and maps that
 * hold any file name as a key, `__proto__` included.
 */

import { messageOf } from '../app/faults.ts';

/** How a stored file was found. A file read as "corrupted" is never overwritten. */
export type ReadState = 'none' | 'empty' | 'ok' | 'legacy' | 'unsupported' | 'collision' | 'corrupted';

/**
 * A map from file key to value, without a prototype. Keys that are array indices come first in ascending order,
 * the others in the order they were added: stored files keep exactly this order.
 */
export type StoredMap<T = unknown> = Record<string, T>;

export type JsonResult =
  { readonly ok: true; readonly value: unknown } | { readonly ok: false; readonly message: string };

/** What the application stores is at most a few levels deep; what it hands on is walked level by level. */
const MAX_DEPTH = 100;

export function parseJson(text: string): JsonResult {
  try {
    const value: unknown = JSON.parse(text);
    return isDeeper(value, MAX_DEPTH)
      ? { ok: false, message: `嵌套超过 ${MAX_DEPTH} 层` }
      : { ok: true, value };
  } catch (error) {
    return { ok: false, message: messageOf(error) };
  }
}

/** Asks about each value before it calls itself: a file may hold hundreds of thousands. */
function isDeeper(value: unknown, levels: number): boolean {
  if (!isParent(value)) return false;
  if (levels === 0) return true;
  if (Array.isArray(value)) {
    for (const part of value) if (isParent(part) && isDeeper(part, levels - 1)) return true;
    return false;
  }
  for (const key in value) {
    const part = value[key];
    if (isParent(part) && isDeeper(part, levels - 1)) return true;
  }
  return false;
}

const isParent = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null;

/** Two-space JSON with one newline at the end: the form of every file of a project. */
export function fileText(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}

/** A JSON object; neither a list nor null. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** For turning a stored value into a text or a number: a record's own members can make that fail. */
export function scalarOf(value: unknown): unknown {
  return typeof value === 'object' && value !== null ? JSON.stringify(value) : value;
}

/** A copy of the source's members, or an empty map. */
export function storedMap<T>(source?: Readonly<Record<string, T>>): StoredMap<T> {
  return Object.assign(Object.create(null) as StoredMap<T>, source);
}

/** The value under the key when it is a record or a list; anything else counts as no entry. */
export function entryOf(map: StoredMap, key: string): object | null {
  const value = map[key];
  return typeof value === 'object' ? value : null;
}

/** The format version a stored file names; a file that names none is of version 1. */
export function versionOf(root: Readonly<Record<string, unknown>>): number {
  return typeof root.version === 'number' ? root.version : 1;
}
