/**
 * What the page keeps by itself, for all windows of the machine: one JSON object a key, read and written whole. What can't
 * be read counts as empty, and a write that fails costs only the memory: reading never stops for it.
 */

import { isRecord, parseJson } from '../../core/project/stored-json.ts';

export type PageStorage = Pick<Storage, 'getItem' | 'setItem'>;

/** Stored before a page knows of it: any value may stand there. */
export type StoredRecord = Record<string, unknown>;

export function readRecord(storage: PageStorage, key: string): StoredRecord {
  const parsed = parseJson(storage.getItem(key) ?? '{}');
  return parsed.ok && isRecord(parsed.value) ? { ...parsed.value } : {};
}

export function writeRecord(storage: PageStorage, key: string, record: object): void {
  try {
    storage.setItem(key, JSON.stringify(record));
  } catch (error) {
    console.warn(`[page] ${key}：${error}`);
  }
}

/** Sets one entry, or takes it away. */
export function writeEntry(storage: PageStorage, key: string, name: string, value: unknown): void {
  const { [name]: _, ...rest } = readRecord(storage, key);
  writeRecord(storage, key, value === undefined ? rest : { ...rest, [name]: value });
}
