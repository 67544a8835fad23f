/**
 * Queries that a person keeps, each with a note of what it is for. A keyword is the whole query: the same text finds
 * other lines as an expression, or when case counts. Lists are never changed, each change gives a new one.
 */

import { isRecord } from '../project/stored-json.ts';
import { normalizeQuery, type QueryLike, type QuerySpec } from '../text/query.ts';

/** One more is refused, never silently dropped. */
export const MAX_KEYWORDS = 60;
const MAX_NOTE_LENGTH = 80;

/** Stored with its fields in this order. */
export interface Keyword extends QuerySpec {
  readonly id: string;
  readonly text: string;
  readonly mode: QuerySpec['mode'];
  readonly ignoreCase: boolean;
  readonly note: string;
  /** Milliseconds since the epoch, as `usedAt`. */
  readonly createdAt: number;
  /** 0 before the first use. */
  readonly usedAt: number;
  readonly useCount: number;
}

export type Keywords = readonly Keyword[];

export interface Added {
  readonly list: Keywords;
  readonly added: boolean;
  /** For the person, when nothing was added. */
  readonly reason: string;
}

/** Two queries are the same search exactly when their ids are equal. */
export function queryIdOf(query: QueryLike): string {
  const { text, mode, ignoreCase } = normalizeQuery(query);
  return `${mode}:${ignoreCase ? 'i' : 's'}:${text}`;
}

export function addKeyword(list: Keywords, query: QueryLike, note = '', now = Date.now()): Added {
  const spec = normalizeQuery(query);
  const id = queryIdOf(spec);
  if (spec.text === '') return { list, added: false, reason: '空关键词不能收藏' };
  if (list.some((keyword) => keyword.id === id)) {
    const renewed = change(list, id, (old) => ({ note: cleanNote(note) || old.note, usedAt: now }));
    return { list: renewed, added: false, reason: '已存在，已更新备注' };
  }
  if (list.length >= MAX_KEYWORDS) {
    return { list, added: false, reason: `最多收藏 ${MAX_KEYWORDS} 条，请先删掉不用的` };
  }
  const keyword = { id, ...spec, note: cleanNote(note), createdAt: now, usedAt: 0, useCount: 0 };
  return { list: [...list, keyword], added: true, reason: '' };
}

export function updateNote(list: Keywords, id: string, note: unknown): Keywords {
  return change(list, id, () => ({ note: cleanNote(note) }));
}

export function removeKeyword(list: Keywords, id: string): Keywords {
  return list.filter((keyword) => keyword.id !== id);
}

export function markUsed(list: Keywords, id: string, now = Date.now()): Keywords {
  return change(list, id, ({ useCount }) => ({ usedAt: now, useCount: useCount + 1 }));
}

/** The keywords in use, the latest first; then those kept for later, the newest first. */
export function sortKeywords(list: Keywords): Keywords {
  return list.toSorted((a, b) => b.usedAt - a.usedAt || (a.usedAt > 0 ? 0 : b.createdAt - a.createdAt));
}

export function toQuery({ text, mode, ignoreCase }: Keyword): QuerySpec {
  return normalizeQuery({ text, mode, ignoreCase });
}

export function keywordLabel({ note, text }: Keyword): string {
  return note || text;
}

/** Reads whatever is stored: one bad entry must not cost the others. */
export function fromJSON(stored: unknown): Keywords {
  const list: Keyword[] = [];
  for (const entry of Array.isArray(stored) ? stored : []) {
    if (list.length === MAX_KEYWORDS) break;
    if (!isRecord(entry)) continue;
    const spec = normalizeQuery(entry);
    const id = queryIdOf(spec);
    if (spec.text === '' || list.some((keyword) => keyword.id === id)) continue;
    const [createdAt, usedAt, useCount] = [entry.createdAt, entry.usedAt, entry.useCount].map(countOf);
    list.push({
      id,
      ...spec,
      note: cleanNote(entry.note),
      createdAt: createdAt!,
      usedAt: usedAt!,
      useCount: useCount!,
    });
  }
  return list;
}

function change(list: Keywords, id: string, patch: (keyword: Keyword) => Partial<Keyword>): Keywords {
  return list.map((keyword) => (keyword.id === id ? { ...keyword, ...patch(keyword) } : keyword));
}

function cleanNote(note: unknown): string {
  return typeof note === 'string' ? note.trim().slice(0, MAX_NOTE_LENGTH) : '';
}

function countOf(value: unknown): number {
  return (typeof value === 'object' ? 0 : Number(value)) || 0;
}
