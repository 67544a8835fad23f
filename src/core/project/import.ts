/**
 * Bringing annotations of another folder into this one: nothing the target holds is changed, and importing the
 * same folder again adds nothing.
 */

import type { Annotation } from './annotations.ts';

export interface ImportError {
  /** The key it concerns. */
  readonly rel: string;
  readonly error: string;
}

export interface ImportReport {
  readonly annotations: {
    readonly imported: number;
    readonly skipped: number;
    readonly conflicts: number;
    /** Of the imported ones, those on files that the folder doesn't have. */
    readonly missing: number;
    readonly errors: readonly ImportError[];
  };
  readonly views: {
    readonly imported: number;
    readonly skipped: number;
    readonly errors: readonly ImportError[];
  };
}

export interface ImportedList {
  readonly merged: readonly Annotation[];
  /** How many of the added records are copies beside a different record of the same id. */
  readonly conflicts: number;
}

export function importList(
  target: readonly Annotation[],
  source: readonly Annotation[],
  now: number,
): ImportedList {
  const merged = [...target];
  const texts = new Set(target.map((record) => JSON.stringify(record)));
  const ids = new Set(target.map((record) => record?.id));
  const copies = new Set(target.filter(isImportedCopy).map(copyText));
  let conflicts = 0;
  for (const record of source) {
    if (texts.has(JSON.stringify(record))) continue;
    let added = record;
    if (record?.id && ids.has(record.id)) {
      const id = `${record.id}_imported_conflict_${now.toString(36)}`;
      added = { ...record, id, _conflictOf: record.id, _conflictSource: 'import' };
      if (copies.has(copyText(added))) continue;
      copies.add(copyText(added));
      conflicts++;
    }
    merged.push(added);
    texts.add(JSON.stringify(added));
    ids.add(added?.id);
  }
  return { merged, conflicts };
}

function isImportedCopy(record: Annotation | null): record is Annotation {
  return record?._conflictSource === 'import';
}

/** What a copy says, apart from the id it was given. */
function copyText(copy: Annotation): string {
  return JSON.stringify({ ...copy, id: '' });
}
