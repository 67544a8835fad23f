/**
 * How a window reads and queries an open line file. What depends on the window's filter or sort goes through its view,
 * what is a fact of the file through the session, in the file's own line numbers.
 */

import type { EncodingChoice } from '../../bridge/families/encoding.ts';
import type { Handlers } from '../../bridge/handlers.ts';
import type { PageId } from '../../bridge/transport.ts';
import { type EncodingId, encodeTargets, labelOf, selectableEncodings } from '../../core/text/encodings.ts';
import { replyOf } from './replies.ts';
import type { FileService } from './service.ts';

export interface LineContext {
  readonly handlers: Pick<Handlers, 'handle'>;
  isPageAlive(page: PageId): boolean;
}

export function registerLineChannels(ctx: LineContext, { registry, asked, scanJobs }: FileService): void {
  const { handle } = ctx.handlers;
  /** Whole-file work ends with the window that asked for it. */
  const whileAlive = (page: PageId) => ({ shouldAbort: () => !ctx.isPageAlive(page) });

  handle('bigfile:read-lines', (page, { start, count, ...of }) =>
    asked.ofRows(page, of, { lines: [], originalLineNumbers: [] }, async (view) => {
      await view.readable(start, count);
      return view.readLines(start, count);
    }),
  );
  handle('bigfile:line-count', (page, of) =>
    asked.ofRows(page, of, { count: 0, exact: false }, (view) => view.lineCount()),
  );
  handle('bigfile:filter', (page, { query, ...of }) =>
    asked.change(page, of, { active: false, matched: 0 }, (view) => view.applyFilter(query)),
  );
  handle('bigfile:map-line', (page, { filteredIndex, originalLine = 0, ...of }) =>
    asked.ofRows(page, of, {}, (view) =>
      filteredIndex === undefined
        ? { filteredIndex: view.toFilteredIndex(originalLine) }
        : { originalLine: view.toOriginalLine(filteredIndex) },
    ),
  );

  /** While a person types, each search takes the place of the last one, which may still be far from its first hit. */
  handle('bigfile:search', (page, { path, shown, query, ...options }) => {
    const id = `search ${page} ${path}`;
    const job = scanJobs.beginScanJob(id, page, path);
    const shouldAbort = () => job?.canceled === true || !ctx.isPageAlive(page);
    return asked
      .ofLines(page, { path, shown }, { hits: [], truncated: false }, (session) =>
        session.search(query, { ...options, shouldAbort }),
      )
      .finally(() => scanJobs.endScanJob(id, job));
  });
  handle('bigfile:extract', (page, { path, shown, query, ...options }) =>
    asked.ofLines(page, { path, shown }, { lines: [], total: 0, truncated: false }, (session) =>
      session.extract(query, { ...options, ...whileAlive(page) }),
    ),
  );
  handle('bigfile:replace-preview', (page, { path, shown, query, replacement, ...options }) =>
    asked.ofLines(page, { path, shown }, { samples: [], lines: 0, occurrences: 0 }, (session) =>
      session.previewReplace(query, replacement, { ...options, ...whileAlive(page) }),
    ),
  );
  handle('bigfile:extend', (_page, { path, ...options }) =>
    replyOf({ grew: false }, () => registry.extend(path, options)),
  );
  handle('bigfile:promote', (page, { path }) =>
    replyOf({}, () => registry.readAhead(path, (file) => registry.openBigFile(path, page, file))),
  );

  handle('encoding:info', (_page, { path }) => replyOf({}, () => registry.sessionFor(path).encodingInfo()));
  handle('encoding:list', () => ({
    selectable: selectableEncodings().map(choice),
    targets: encodeTargets().map(choice),
  }));
  handle('encoding:set', (_page, { path, encoding }) =>
    replyOf({}, () => registry.setEncoding(path, encoding)),
  );
}

function choice(id: EncodingId): EncodingChoice {
  return { id, label: labelOf(id) };
}
