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
    /** How many of the imported ones are on files that the folder doesn't have. */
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
  const merging = new MergedList(now);
  for (const record of target) merging.keep(record);
  for (const record of source) merging.bring(record);
  return { merged: merging.list, conflicts: merging.conflicts };
}

/** A list while others are brought into it, record by record. */
export class MergedList {
  readonly list: Annotation[] = [];
  conflicts = 0;
  readonly #texts = new Set<string>();
  readonly #ids = new Set<string>();
  readonly #copies = new Set<string>();

  constructor(private readonly now: number) {}

  /** A record of the target, before any other is brought. */
  keep(record: Annotation): void {
    this.#add(record, JSON.stringify(record));
    if (isImportedCopy(record)) this.#copies.add(copyText(record));
  }

  has(record: Annotation): boolean {
    return this.#texts.has(JSON.stringify(record));
  }

  bring(record: Annotation): void {
    const text = JSON.stringify(record);
    if (this.#texts.has(text)) return;
    if (!record?.id || !this.#ids.has(record.id)) {
      this.#add(record, text);
      return;
    }
    const id = `${record.id}_imported_conflict_${this.now.toString(36)}`;
    const copy = { ...record, id, _conflictOf: record.id, _conflictSource: 'import' };
    if (this.#copies.has(copyText(copy))) return;
    this.#copies.add(copyText(copy));
    this.conflicts += 1;
    this.#add(copy, JSON.stringify(copy));
  }

  #add(record: Annotation, text: string): void {
    this.list.push(record);
    this.#texts.add(text);
    this.#ids.add(record?.id);
  }
}

function isImportedCopy(record: Annotation | null): record is Annotation {
  return record?._conflictSource === 'import';
}

/** What a copy says, apart from the id it was given. */
function copyText(copy: Annotation): string {
  return JSON.stringify({ ...copy, id: '' });
}
