/** The comparisons of all windows. Each window has its own of every ordered pair of files, and they end with it. */

import { dirname } from 'node:path';
import type { DiffOpened, DiffOptions, DiffPair } from '../../bridge/families/diff.ts';
import type { Pusher } from '../../bridge/handlers.ts';
import type { PageId } from '../../bridge/transport.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import { relativeInProject } from '../../core/project/paths.ts';
import { fileSettings } from '../../table/folder.ts';
import type { FileSettings } from '../../table/profile.ts';
import { POLL_INTERVAL_MS } from '../app/file-watch.ts';
import { fileNameOf } from '../files/names.ts';
import type { FileRegistry } from '../files/open-files.ts';
import type { ProjectStore } from '../project/store.ts';
import type { Workspaces } from '../project/workspaces.ts';
import { PageRecords } from '../windows/records.ts';
import { Comparison, type ComparisonNotices, NOT_COMPARED } from './comparison.ts';
import type { StartDiff } from './thread.ts';

export interface ComparisonsContext {
  readonly handlers: Pusher;
  readonly logError: (message: string) => void;
  isPageAlive(page: PageId): boolean;
  readonly registry: FileRegistry;
  readonly startDiff: StartDiff;
  readonly workspaces: Pick<Workspaces, 'recordsOf'>;
  /** Where it is absent, comparisons end only by `close`. */
  readonly records?: PageRecords;
}

export interface Comparisons {
  /** Compares the files as they are on the disk now. */
  open(page: PageId, pair: DiffPair, options: DiffOptions): Promise<DiffOpened>;
  /** Fails for a pair that the window doesn't compare. */
  comparisonOf(page: PageId, pair: DiffPair): Comparison;
  /** What a window compares. */
  pairsOf(page: PageId): readonly DiffPair[];
  /** One pair of a window, all of a window, or everything. */
  close(page?: PageId, pair?: DiffPair): void;
}

export function createComparisons(ctx: ComparisonsContext): Comparisons {
  const { registry, startDiff } = ctx;
  const { push } = ctx.handlers;
  const comparisons = (ctx.records ?? new PageRecords()).part<readonly Comparison[]>((page) => close(page));
  let polling: NodeJS.Timeout | undefined;

  const find = (page: PageId, { pathA, pathB }: DiffPair) =>
    comparisons.get(page)?.find(({ paths }) => paths[0] === pathA && paths[1] === pathB);

  function create(page: PageId, pair: DiffPair): Comparison {
    const tableSettings = (path: string) => ctx.workspaces.recordsOf(page, path)('tables', settingsOf);
    const notices: ComparisonNotices = {
      progress: (progress) => push(page, 'diff:progress', { ...pair, ...progress }),
      done: (summary) => push(page, 'diff:done', { ...pair, summary }),
      failed(message, cancelled) {
        if (!cancelled) ctx.logError(`[diff] 对齐失败：${message}`);
        push(page, 'diff:error', { ...pair, message, cancelled });
      },
    };
    // With its sides exchanged a comparison goes on as it was. The page opens it before it closes the old one.
    const exchanged = find(page, { pathA: pair.pathB, pathB: pair.pathA });
    const paths = [pair.pathA, pair.pathB] as const;
    const comparison = new Comparison({ registry, startDiff, tableSettings }, paths, notices, exchanged);
    comparisons.set(page, [...(comparisons.get(page) ?? []), comparison]);
    polling ??= setInterval(tellOfChanges, POLL_INTERVAL_MS).unref();
    return comparison;
  }

  function drop(page: PageId, comparison: Comparison): void {
    const left = (comparisons.get(page) ?? []).filter((each) => each !== comparison);
    if (left.length > 0) comparisons.set(page, left);
    else comparisons.delete(page);
    comparison.close();
    if (comparisons.size > 0) return;
    clearInterval(polling);
    polling = undefined;
  }

  /** A window watches only the file that it has opened, and that one may lie under the comparison or not be there at all. */
  function tellOfChanges(): void {
    for (const [page, ofPage] of comparisons.entries()) {
      for (const comparison of ofPage) {
        void comparison.changedFiles().then((changes) => {
          for (const change of changes) push(page, 'file:changed', change);
        });
      }
    }
  }

  registry.onChanged((path) => {
    for (const comparison of [...comparisons.entries()].flatMap(([, ofPage]) => ofPage)) {
      if (comparison.paths.some((each) => isSameFilePath(each, path))) comparison.compareAgain();
    }
  });

  function close(page?: PageId, pair?: DiffPair): void {
    for (const each of page === undefined ? [...comparisons.entries()].map(([each]) => each) : [page]) {
      const wanted = pair ? [find(each, pair)] : [...(comparisons.get(each) ?? [])];
      for (const comparison of wanted) if (comparison) drop(each, comparison);
    }
  }

  return {
    async open(page, pair, options) {
      const known = find(page, pair);
      const comparison = known ?? create(page, pair);
      let isOpen = known !== undefined;
      try {
        const opened = await comparison.open(options);
        isOpen = true;
        return opened;
      } finally {
        // A window that has closed meanwhile would never let go of the files.
        if (!isOpen || !ctx.isPageAlive(page)) drop(page, comparison);
      }
    },
    comparisonOf(page, pair) {
      const comparison = find(page, pair);
      if (!comparison) throw new Error(NOT_COMPARED);
      return comparison;
    },
    pairsOf: (page) => (comparisons.get(page) ?? []).map(({ paths: [pathA, pathB] }) => ({ pathA, pathB })),
    close,
  };
}

/** What a person has settled about a table. */
async function settingsOf(store: ProjectStore, path: string): Promise<FileSettings> {
  const { profile } = await store.readCsvProfile();
  return fileSettings(profile, relativeInProject(store.root ?? dirname(path), path) || fileNameOf(path));
}
