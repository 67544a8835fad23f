/**
 * How a window has the rows of its table sorted and filtered. The order of the lines in the file never changes.
 */

import { versionAt } from '../../bigfile/file-version.ts';
import type { Handlers } from '../../bridge/handlers.ts';
import { isSameVersion, stampOf } from '../../core/app/file-version.ts';
import type { RunTableWork } from '../table/work.ts';
import { replyOf } from './replies.ts';
import type { FileService } from './service.ts';

export interface TableRowsContext {
  readonly handlers: Pick<Handlers, 'handle'>;
  readonly tableWork: RunTableWork;
}

export function registerTableRowsChannels(ctx: TableRowsContext, { registry, asked }: FileService): void {
  const { handle } = ctx.handlers;
  const { viewOf } = registry;
  const work = ctx.tableWork;

  handle('table:sort', (page, { path, shown, ...request }) =>
    asked.change(page, { path, shown }, { active: false }, (view) => view.sortByColumn({ ...request, work })),
  );
  handle('table:filter-column', (page, { path, shown, ...request }) =>
    asked.change(page, { path, shown }, { active: false }, (view) =>
      view.setColumnFilter({ ...request, work }),
    ),
  );
  handle('table:order', (page, { path, shown, ...request }) =>
    asked.change(page, { path, shown }, { active: false }, (view) => view.orderRows({ ...request, work })),
  );
  handle('table:facet', (page, { path, shown, ...request }) =>
    asked.ofRows(page, { path, shown }, { values: [] }, (view) => view.facetOfColumn({ ...request, work })),
  );
  handle('table:reset-view', (page, of) =>
    asked.change(page, of, { active: false }, (view) => view.resetTableView()),
  );

  handle('table:file-stamp', (page, { path }) =>
    replyOf({}, () => {
      viewOf(page, path);
      const { stamp, version: read } = registry.sessionFor(path);
      const version = versionAt(path);
      return isSameVersion(version, read) ? stamp : version && stampOf(version);
    }),
  );
}
