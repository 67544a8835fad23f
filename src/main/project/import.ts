/**
 * Brings the annotations and display entries of another folder into a window's workspace, file by file. What the
 * workspace holds always stays; a file that can't be imported is told in the report and stops none of the others.
 */

import { join } from 'node:path';
import { type ImportError, type ImportReport, importList } from '../../core/project/import.ts';
import { entryOf } from '../../core/project/json.ts';
import { annotationFileName, isImportRelSafe } from '../../core/project/keys.ts';
import { isPathSafelyInside } from '../../core/project/paths.ts';
import type { ScannedAnnotations } from './annotations.ts';
import { listProjectFiles } from './listing.ts';
import type { ProjectStore } from './store.ts';

interface Tally {
  imported: number;
  skipped: number;
  readonly errors: ImportError[];
}

interface AnnotationTally extends Tally {
  conflicts: number;
}

const LEGACY = '__legacy__';

export async function importProject(source: ProjectStore, target: ProjectStore): Promise<ImportReport> {
  return {
    annotations: await importAnnotations(source, target),
    views: await importViews(source, target),
  };
}

async function importAnnotations(source: ProjectStore, target: ProjectStore): Promise<AnnotationTally> {
  const tally: AnnotationTally = { imported: 0, skipped: 0, conflicts: 0, errors: [] };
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
  target: ProjectStore,
  rel: string,
  list: ScannedAnnotations['list'],
  tally: AnnotationTally,
): Promise<void> {
  const path = placeInTarget(target.root!, rel);
  if (path === null) {
    tally.errors.push({ rel, error: 'out-of-target' });
    return;
  }
  const current = await target.readAnnotations(path);
  const { merged, conflicts } = importList(current.list, list, target.now());
  const added = merged.length - current.list.length;
  if (added === 0) {
    tally.skipped++;
    return;
  }
  const reply = await target.writeAnnotations(path, merged, current.rev);
  if (reply !== false && reply.ok) {
    tally.imported += added;
    tally.conflicts += conflicts;
  } else {
    const refusal = reply && !reply.conflict ? reply.error : 'write-failed';
    tally.errors.push({ rel, error: refusal });
  }
}

async function importViews(source: ProjectStore, target: ProjectStore): Promise<Tally> {
  const tally: Tally = { imported: 0, skipped: 0, errors: [] };
  const { map, state } = await source.readViews();
  if (state === 'corrupted') tally.errors.push({ rel: 'views.json', error: 'source-corrupted' });
  for (const rel of Object.keys(map)) {
    const entry = entryOf(map, rel);
    const path = placeInTarget(target.root!, rel);
    if (!entry) tally.skipped++;
    else if (path === null) tally.errors.push({ rel, error: 'out-of-target' });
    else if (await target.readView(path)) tally.skipped++;
    else if (await target.writeView(path, entry)) tally.imported++;
    else tally.errors.push({ rel, error: 'write-failed' });
  }
  return tally;
}

/** A key that climbs out of the folder or names an absolute place has none. */
function placeInTarget(root: string, rel: string): string | null {
  const path = join(root, rel);
  return isImportRelSafe(rel) && isPathSafelyInside(root, path) ? path : null;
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
