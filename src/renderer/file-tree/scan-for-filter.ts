/**
 * Reads folders that nobody has opened yet, so that a filter finds files in them: breadth first, and so many that a
 * workspace of any size answers soon.
 */

import type { DirListing } from '../../core/project/shown-entries.ts';
import { FT_FILTER_MAX_DEPTH, FT_FILTER_MAX_DIRS, queryOf, type Tree } from './tree.ts';

export interface ScanWorld {
  readonly fetchDir: (rel: string) => Promise<DirListing>;
  /** False once the person looks for something else. */
  readonly isWanted: () => boolean;
  readonly onProgress: () => void;
}

/** Folders between two reports. */
const REPORT_EVERY = 8;

export async function scanForFilter(tree: Tree, world: ScanWorld): Promise<void> {
  const isWorthIt = queryOf(tree) !== '';
  tree.scan = isWorthIt ? 'running' : 'none';
  world.onProgress();
  if (!isWorthIt) return;

  const queue = [{ rel: '', depth: 0 }];
  let read = 0;
  for (const { rel, depth } of queue) {
    if (read === FT_FILTER_MAX_DIRS) break;
    const { status, entries } = await world.fetchDir(rel);
    if (!world.isWanted()) return;
    read++;
    if (status === 'ok' && depth < FT_FILTER_MAX_DEPTH) {
      for (const { type, rel } of entries) if (type === 'dir') queue.push({ rel, depth: depth + 1 });
    }
    if (read % REPORT_EVERY === 0) world.onProgress();
  }
  tree.scan = read < queue.length ? 'truncated' : 'none';
  world.onProgress();
}
