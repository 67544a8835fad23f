/**
 * Where reading resumes in each file, and the file that keeps it (`positions.json`). Out-of-range values are
 * clamped, because a position is a hint; a missing or malformed one is dropped and never read as the beginning.
 */

import { type BookPlace, isBookPlace } from '../book/document.ts';
import { isPlausibleRelKey } from './file-keys.ts';
import { isRecord, parseJson, type StoredMap, storedMap, versionOf } from './stored-json.ts';

export const POSITIONS_VERSION = 1;
/** Dropped entries that get a message of their own. */
const MAX_ERRORS = 20;

export type ReadingPosition =
  /** `line` counts from 0. `offset`: rows into the line, which formatted JSON makes of it; absent at its first. */
  | { readonly kind: 'text'; readonly line: number; readonly offset?: number }
  /** `page` counts from 1. */
  | { readonly kind: 'pdf'; readonly page: number }
  /** `progress` runs from 0 to 1. The place is exact in any layout; positions of earlier versions lack it. */
  | { readonly kind: 'reader'; readonly progress: number; readonly place?: BookPlace };

export interface ParsedPositions {
  readonly positions: StoredMap<ReadingPosition>;
  readonly state: 'none' | 'empty' | 'ok' | 'unsupported' | 'corrupted';
  readonly errors: readonly string[];
}

export function normalizePosition(value: unknown): ReadingPosition | null {
  if (!isRecord(value)) return null;
  const { kind } = value;
  const number = finiteNumber(kind === 'text' ? value.line : kind === 'pdf' ? value.page : value.progress);
  if (number === null) return null;
  if (kind === 'text') {
    const line = Math.max(0, Math.floor(number));
    const offset = Math.floor(finiteNumber(value.offset) ?? 0);
    return offset > 0 ? { kind, line, offset } : { kind, line };
  }
  if (kind === 'pdf') return { kind, page: Math.max(1, Math.floor(number)) };
  if (kind === 'reader') {
    const progress = Math.min(1, Math.max(0, number));
    if (!isBookPlace(value.place)) return { kind, progress };
    const { chapter, paragraph, offset } = value.place;
    return { kind, progress, place: { chapter, paragraph, offset } };
  }
  return null;
}

function finiteNumber(value: unknown): number | null {
  const number = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : null;
}

/** Whether a stored value is a position in its normal form. */
export function isNormalPosition(value: unknown): boolean {
  const position = normalizePosition(value);
  return position !== null && JSON.stringify(value) === JSON.stringify(position);
}

/** One bad entry never costs the others: it is dropped, with a message for the first of them. */
export function parsePositions(text: string): ParsedPositions & { readonly version: number } {
  const nothing = { version: POSITIONS_VERSION, positions: storedMap<ReadingPosition>() };
  if (text.trim() === '') return { ...nothing, state: 'empty', errors: [] };
  const parsed = parseJson(text);
  if (!parsed.ok) {
    return { ...nothing, state: 'corrupted', errors: [`positions.json 不是合法 JSON：${parsed.message}`] };
  }
  const root = parsed.value;
  if (!isRecord(root)) {
    return { ...nothing, state: 'corrupted', errors: ['positions.json 根节点必须是对象'] };
  }

  const version = versionOf(root);
  const tooNew = version > POSITIONS_VERSION;
  const errors = tooNew
    ? [`positions.json 版本 ${version} 高于当前支持的 ${POSITIONS_VERSION}，部分条目可能被忽略`]
    : [];
  if (root.positions != null && !isRecord(root.positions)) {
    errors.push('positions.json 的 positions 不是对象，已忽略');
    return { ...nothing, version, state: 'corrupted', errors };
  }
  const { positions, dropped } = validEntries(root.positions ?? {});
  errors.push(...dropped.slice(0, MAX_ERRORS).map((key) => `positions["${key}"] 形状非法，已丢弃`));
  if (dropped.length > MAX_ERRORS) errors.push(`另有 ${dropped.length - MAX_ERRORS} 条非法位置已丢弃`);
  const state = tooNew ? 'unsupported' : Object.keys(positions).length > 0 ? 'ok' : 'empty';
  return { version, positions, state, errors };
}

function validEntries(entries: Readonly<Record<string, unknown>>): {
  positions: StoredMap<ReadingPosition>;
  dropped: string[];
} {
  const positions = storedMap<ReadingPosition>();
  const dropped: string[] = [];
  for (const [key, value] of Object.entries(entries)) {
    const position = isPlausibleRelKey(key) ? normalizePosition(value) : null;
    if (position) positions[key] = position;
    else dropped.push(key);
  }
  return { positions, dropped };
}
