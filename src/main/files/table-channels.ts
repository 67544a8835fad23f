/**
 * How a window has the rows of its table sorted and filtered, and its changed cells saved. The order of the lines in the
 * file never changes.
 */

import { versionAt } from '../../bigfile/file-version.ts';
import { RewriteError } from '../../bigfile/rewrite.ts';
import type { Handlers } from '../../bridge/handlers.ts';
import { type FileVersion, stampOf } from '../../core/app/file-version.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';
import type { RunTableWork } from '../table/work.ts';
import { replyOf } from './replies.ts';
import { saveCells } from './save-cells.ts';
import type { FileService } from './service.ts';

export interface TableRowsContext {
  readonly handlers: Pick<Handlers, 'handle'>;
  readonly tableWork: RunTableWork;
  /** After the application itself has written the file. */
  rebaseWatch(path: string, version?: FileVersion | null): void;
}

export function registerTableRowsChannels(ctx: TableRowsContext, { registry }: FileService): void {
  const { handle } = ctx.handlers;
  const { viewOf } = registry;
  const work = ctx.tableWork;

  handle('table:sort', (page, { path, ...request }) =>
    replyOf({ active: false }, () => viewOf(page, path).sortByColumn({ ...request, work })),
  );
  handle('table:filter-column', (page, { path, ...request }) =>
    replyOf({ active: false }, () => viewOf(page, path).setColumnFilter({ ...request, work })),
  );
  handle('table:facet', (page, { path, ...request }) =>
    replyOf({ values: [] }, () => viewOf(page, path).facetOfColumn({ ...request, work })),
  );
  handle('table:reset-view', (page, { path }) =>
    replyOf({ active: false }, () => viewOf(page, path).resetTableView()),
  );

  handle('table:file-stamp', (page, { path }) =>
    replyOf({}, () => {
      viewOf(page, path);
      const version = versionAt(path);
      return version && stampOf(version);
    }),
  );
  handle('table:save-cells', async (page, { path, edits, expect }) => {
    try {
      const view = viewOf(page, path);
      // The window may close before the file is written.
      const hold = registry.hold(path, () => {});
      try {
        const touched = await saveCells(
          hold.session,
          new Map(edits.map(({ row, line }) => [row, line])),
          expect,
        );
        hold.session.reindex();
        view.resetTableView();
        const { version } = hold.session;
        const stamp = stampOf(version);
        ctx.rebaseWatch(path, version);
        registry.sendToViewsOf(path, 'book:content-replaced', { path, stamp, windowEnd: 0, delta: 0 });
        return { ok: true, touched, lost: 0, stamp, lineCount: hold.session.lineCount() };
      } finally {
        hold.release();
      }
    } catch (error) {
      return { ok: false, error: sentenceOf(error), ...(error instanceof RewriteError && error.details) };
    }
  });
}
