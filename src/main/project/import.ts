/**
 * Brings the annotations and display entries of another folder into a window's workspace, file by file. What the
 * workspace holds always stays; a file that can't be imported is told in the report and stops none of the others.
 */

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { annotationFileName, isImportRelSafe } from '../../core/project/file-keys.ts';
import { type ImportError, type ImportReport, importList } from '../../core/project/import-rules.ts';
import { relativeInProject } from '../../core/project/paths.ts';
import { entryOf } from '../../core/project/stored-json.ts';
import type { ScannedAnnotations } from './annotations.ts';
import { listProjectFiles } from './list-folders.ts';
import type { FileRecords } from './records.ts';
import type { ProjectStore } from './store.ts';

interface Tally {
  imported: number;
  skipped: number;
  readonly errors: ImportError[];
}

interface AnnotationTally extends Tally {
  conflicts: number;
  missing: number;
}

const LEGACY = '__legacy__';

/** What is imported into. */
export interface ImportTarget {
  readonly store: ProjectStore;
  /** By their real paths one folder may lie in the other: then a key means the same file here as there. */
  readonly sourceRoot: string;
  readonly targetRoot: string;
  recordsOf(path: string): FileRecords;
}

export async function importProject(source: ProjectStore, target: ImportTarget): Promise<ImportReport> {
  return {
    annotations: await importAnnotations(source, target),
    views: await importViews(source, target),
  };
}

async function importAnnotations(source: ProjectStore, target: ImportTarget): Promise<AnnotationTally> {
  const tally: AnnotationTally = { imported: 0, skipped: 0, conflicts: 0, missing: 0, errors: [] };
  const found = await source.readAllAnnotationsWithState();
  const documents = await legacyDocuments(source.root!, found);
  for (const [key, { list, state }] of found) {
    const rel = state === 'legacy' ? documents.get(key.slice(LEGACY.length)) : key;
    if (state === 'corrupted' || state === 'collision') tally.errors.push({ rel: key, error: state });
    else if (list.length === 0) tally.skipped++;
    else if (rel === undefined) tally.errors.push({ rel: key, error: 'legacy' });
    else await importDocument(target, rel, list, tally);
  }
  return tally;
}

async function importDocument(
  target: ImportTarget,
  rel: string,
  list: ScannedAnnotations['list'],
  tally: AnnotationTally,
): Promise<void> {
  const path = placeInTarget(target, rel);
  if (path === undefined) {
    tally.errors.push({ rel, error: 'out-of-target' });
    return;
  }
  if (path === null) {
    tally.skipped++;
    return;
  }
  const { store } = target;
  const current = await store.readAnnotations(path);
  const { merged, conflicts } = importList(current.list, list, store.now());
  const added = merged.length - current.list.length;
  if (added === 0) {
    tally.skipped++;
    return;
  }
  const reply = await store.writeAnnotations(path, merged, current.rev);
  if (reply !== false && reply.ok) {
    tally.imported += added;
    tally.conflicts += conflicts;
    if (!existsSync(path)) tally.missing += added;
  } else {
    const refusal = reply && !reply.conflict ? reply.error : 'write-failed';
    tally.errors.push({ rel, error: refusal });
  }
}

async function importViews(source: ProjectStore, target: ImportTarget): Promise<Tally> {
  const tally: Tally = { imported: 0, skipped: 0, errors: [] };
  const { map, state } = await source.readViews();
  if (state === 'corrupted') tally.errors.push({ rel: 'views.json', error: 'source-corrupted' });
  for (const rel of Object.keys(map)) {
    const entry = entryOf(map, rel);
    const path = placeInTarget(target, rel);
    if (!entry || path === null) tally.skipped++;
    else if (path === undefined) tally.errors.push({ rel, error: 'out-of-target' });
    else if (await hasOtherView(target, path, entry)) tally.skipped++;
    else if (await target.store.writeView(path, entry)) tally.imported++;
    else tally.errors.push({ rel, error: 'write-failed' });
  }
  return tally;
}

/** What was chosen here stays, wherever it is kept. */
async function hasOtherView(
  { store, recordsOf }: ImportTarget,
  path: string,
  entry: object,
): Promise<boolean> {
  if (await store.readView(path)) return true;
  const shown = existsSync(path) && (await recordsOf(path)('views', (store, path) => store.readView(path)));
  return Boolean(shown) && JSON.stringify(shown) !== JSON.stringify(entry);
}

/** Undefined for a key that climbs out of its folder or names an absolute place; null for a file of the source alone. */
function placeInTarget(
  { store, sourceRoot, targetRoot }: ImportTarget,
  rel: string,
): string | null | undefined {
  if (!isImportRelSafe(rel)) return undefined;
  const isNested = [relativeInProject(sourceRoot, targetRoot), relativeInProject(targetRoot, sourceRoot)];
  const isApart = isNested.every((key) => key === null);
  const key = isApart ? rel : relativeInProject(targetRoot, join(sourceRoot, rel));
  return key ? join(store.root!, key) : null;
}

/**
 * Which document each old annotation file belongs to. Such a file doesn't say so, but its name is made from the
 * document's key, so the folder's own files tell.
 */
async function legacyDocuments(
  root: string,
  found: ReadonlyMap<string, ScannedAnnotations>,
): Promise<ReadonlyMap<string, string>> {
  const needed = [...found.values()].some(({ state, list }) => state === 'legacy' && list.length > 0);
  const { items } = needed ? await listProjectFiles(root) : { items: [] };
  return new Map(items.map(({ rel }) => [annotationFileName(rel), rel]));
}
