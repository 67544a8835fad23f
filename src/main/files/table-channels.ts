/**
 * How a window has the rows of its table sorted and filtered. The order of the lines in the file never changes.
 */

import { versionAt } from '../../bigfile/file-version.ts';
import type { Handlers } from '../../bridge/handlers.ts';
import { stampOf } from '../../core/app/file-version.ts';
import type { RunTableWork } from '../table/work.ts';
import { replyOf } from './replies.ts';
import type { FileService } from './service.ts';

export interface TableRowsContext {
  readonly handlers: Pick<Handlers, 'handle'>;
  readonly tableWork: RunTableWork;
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
}
