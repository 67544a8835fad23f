/**
 * Where reading aloud resumes in each file, and the file that keeps it (`narration.json`). Apart from the reading
 * position: it has coordinates, writers and a pace of its own.
 */

import { fileText, isRecord, parseJson, type StoredMap, storedMap, versionOf } from './stored-json.ts';

export const NARRATION_VERSION = 1;
/** Records a workspace keeps; beyond it those updated longest ago go first. */
export const MAX_NARRATIONS = 500;

/** The place of one narrated sentence of a book. */
export interface DocAnchor {
  readonly chapter: number;
  readonly paragraph: number;
  readonly sentence: number;
}

export interface NarrationRecord {
  /** Milliseconds since the epoch; never counts as a change. */
  readonly updatedAt: number;
  readonly domain: 'text' | 'doc';
  /** The line of a text in which the narrated unit starts, from 0. */
  readonly line?: number;
  /** Where in that line, in UTF-16 units; absent for its beginning. */
  readonly col?: number;
  /** The narrated sentence of a book. */
  readonly anchor?: DocAnchor;
  readonly unitIndex?: number;
}

/** Records read from a file are unchecked. */
export interface NarrationTable {
  readonly version: number;
  readonly positions: StoredMap;
}

export interface ParsedNarration extends NarrationTable {
  readonly state: 'none' | 'empty' | 'ok' | 'corrupted';
}

export function emptyNarration(): NarrationTable {
  return { version: NARRATION_VERSION, positions: storedMap() };
}

export function parseNarrationFile(text: string): ParsedNarration {
  const parsed = parseJson(text);
  const root = parsed.ok ? parsed.value : null;
  if (!isRecord(root) || !isRecord(root.positions)) return { ...emptyNarration(), state: 'corrupted' };
  const positions = storedMap(root.positions);
  return { version: versionOf(root), positions, state: Object.keys(positions).length > 0 ? 'ok' : 'empty' };
}

export function serializeNarrationFile({ positions }: NarrationTable): string {
  return fileText({ version: NARRATION_VERSION, positions });
}

/** A new table with the record under the key, or the very same table when the position is invalid. */
export function recordPosition(
  table: NarrationTable,
  key: string,
  position: unknown,
  now: number,
): NarrationTable {
  const record = key === '' ? null : recordOf(position, now);
  if (!record) return table;
  const positions = storedMap(table.positions);
  positions[key] = record;
  return trimNarration({ version: NARRATION_VERSION, positions });
}

/** A new table without the key, or the same table when it holds none. */
export function clearPosition(table: NarrationTable, key: string): NarrationTable {
  if (!(key in table.positions)) return table;
  const positions = storedMap(table.positions);
  delete positions[key];
  return { version: NARRATION_VERSION, positions };
}

function recordOf(position: unknown, updatedAt: number): NarrationRecord | null {
  if (!isRecord(position)) return null;
  const { domain, anchor, unitIndex } = position;
  if (domain === 'text') {
    const { line, col } = position;
    return { updatedAt, domain, line: lineNumber(line), ...(isInteger(col) && col > 0 && { col }) };
  }
  if (domain !== 'doc' || !isPlaceInBook(anchor)) return null;
  const { chapter, paragraph, sentence } = anchor;
  return {
    updatedAt,
    domain,
    anchor: { chapter, paragraph, sentence: isInteger(sentence) ? sentence : 0 },
    ...(isInteger(unitIndex) && { unitIndex }),
  };
}

function isInteger(value: unknown): value is number {
  return Number.isInteger(value);
}

function isPlaceInBook(
  anchor: unknown,
): anchor is { chapter: number; paragraph: number; sentence?: unknown } {
  return isRecord(anchor) && isInteger(anchor.chapter) && isInteger(anchor.paragraph);
}

/** Anything that is no line number counts as the first line. */
function lineNumber(value: unknown): number {
  return Math.max(0, Number(value) | 0);
}

export function trimNarration(table: NarrationTable): NarrationTable {
  const keys = Object.keys(table.positions);
  if (keys.length <= MAX_NARRATIONS) return table;
  const positions = storedMap(table.positions);
  const byAge = keys.sort((a, b) => updateTime(positions[a]) - updateTime(positions[b]));
  for (const key of byAge.slice(0, keys.length - MAX_NARRATIONS)) delete positions[key];
  return { version: NARRATION_VERSION, positions };
}

function updateTime(record: unknown): number {
  return isRecord(record) ? Number(record.updatedAt) || 0 : 0;
}

/** Whether two records say the same but for the time they were made. */
export function sameNarrationEntry(a: unknown, b: unknown): boolean {
  if (!isRecord(a) || !isRecord(b)) return a === b;
  return contentText(a) === contentText(b);
}

function contentText(record: Record<string, unknown>): string {
  const members = Object.entries(record).filter(([key]) => key !== 'updatedAt');
  return JSON.stringify(members.sort(([a], [b]) => (a < b ? -1 : 1)));
}

/** The place for people, who count from 1. */
export function describeNarrationPosition(record: unknown): string {
  if (!isRecord(record)) return '';
  if (record.domain === 'text') {
    return Number.isFinite(Number(record.line)) ? `第 ${lineNumber(record.line) + 1} 行` : '上次的位置';
  }
  const { anchor } = record;
  return isPlaceInBook(anchor) ? `第 ${anchor.chapter + 1} 章第 ${anchor.paragraph + 1} 段` : '上次的位置';
}

export interface ClearPositionContext {
  /** Whether the page can reach the stored positions. */
  readonly bridge: boolean;
  readonly hasFile: boolean;
  /** Whether the open file has text that can be read aloud. */
  readonly hasText: boolean;
  /** Whether the open file is being read aloud: its record would be written again at once. */
  readonly narrating: boolean;
  readonly position: unknown;
  /** Whether its place was forgotten on purpose, so that it is heard from the beginning. */
  readonly cleared: boolean;
}

/** The settings row that shows where narration resumes and clears it. */
export function clearPositionRowFor(context: ClearPositionContext): { enabled: boolean; text: string } {
  const { bridge, hasFile, hasText, narrating, position, cleared } = context;
  if (!bridge) return { enabled: false, text: '当前环境不支持听书位置存储。' };
  if (!hasFile) return { enabled: false, text: '当前没有打开的文件。' };
  if (!hasText) return { enabled: false, text: '这种文件不能朗读。' };
  if (narrating) return { enabled: false, text: '正在朗读这本书，先停止朗读再清除。' };
  if (!position) {
    const next = cleared ? '下次会从头开始听。' : '下次从这一页的第一句开始听。';
    return { enabled: false, text: `这本书还没有续读位置，${next}` };
  }
  return { enabled: true, text: `上次听到${describeNarrationPosition(position)}，清除后从头开始听。` };
}
