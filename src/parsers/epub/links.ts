/** How the documents of an archive name each other: references as written, and the entry names that they lead to. */

import { decodeEntities } from '../../core/text/entities.ts';

export interface Link {
  /** Null when the reference names no document, only a place in its own. */
  readonly path: string | null;
  readonly fragment: string;
}

/** Entities are decoded before the reference is cut: a numeric one holds a "#". */
export function readLink(reference: string): Link {
  const written = decodeEntities(reference);
  const hash = written.indexOf('#');
  const path = (hash < 0 ? written : written.slice(0, hash)).split('?', 1)[0];
  return {
    path: path ? decodePercent(path) : null,
    fragment: hash < 0 ? '' : decodePercent(written.slice(hash + 1)),
  };
}

/** The entry name that a reference leads to from the document `base`; empty for an empty reference. */
export function resolvePath(base: string, reference: string | null): string {
  if (!reference) return '';
  if (reference.startsWith('/')) return reference.slice(1);
  const path: string[] = [];
  for (const segment of [...base.split('/').slice(0, -1), ...reference.split('/')]) {
    if (segment === '..') path.pop();
    else if (segment && segment !== '.') path.push(segment);
  }
  return path.join('/');
}

function decodePercent(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
