/**
 * New files made from an open one or from rows a page holds. The person names each in the system's save dialog: no page
 * chooses where a file is written, and none is written over the file it comes from.
 */

import { dirname, resolve } from 'node:path';
import { writeLines } from '../../bigfile/copies.ts';
import { refuseSource } from '../../bigfile/new-file.ts';
import type { Asked } from '../../bridge/families/in-force.ts';
import type { SaveAsReply } from '../../bridge/families/replies.ts';
import type { Handlers } from '../../bridge/handlers.ts';
import type { PageId } from '../../bridge/transport.ts';
import type { Part } from '../windows/records.ts';
import { suggestName } from './names.ts';
import { replyOf } from './replies.ts';
import type { FileService } from './service.ts';
import type { BigFileSession } from './session.ts';

export interface SaveContext {
  readonly handlers: Pick<Handlers, 'handle'>;
  /** The system's save dialog; null when it was cancelled. `proposed` may be a whole path. */
  askSavePath(page: PageId, proposed: string): Promise<string | null>;
  /** The file whose lines the window shows as an extract; null for any other window. */
  extractSourceOf(page: PageId): string | null;
  /** The file each window shows. */
  readonly windowActiveFile: Pick<Part<string>, 'get'>;
}

export function registerSaveChannels(ctx: SaveContext, { registry, asked }: FileService): void {
  const { handle } = ctx.handlers;

  /** Asks beside the source, where a person looks for the new file. */
  async function saveAs<Figures extends object>(
    page: PageId,
    source: string | null,
    name: string,
    write: (path: string) => Promise<Figures>,
  ): Promise<SaveAsReply<Figures>> {
    return replyOf({}, async () => {
      const path = await ctx.askSavePath(page, source ? resolve(dirname(source), name) : name);
      if (!path) return { canceled: true };
      return { ...(await write(path)), path, canceled: false };
    });
  }

  /** Made of the whole source, which is read once the person has chosen a name. Their window may show another file by then. */
  async function saveCopy<Figures extends object>(
    page: PageId,
    source: Asked,
    name: string,
    write: (session: BigFileSession, path: string) => Promise<Figures>,
  ): Promise<SaveAsReply<Figures>> {
    return replyOf({}, () =>
      registry.whileHeld(source.path, (hold) =>
        saveAs(page, source.path, name, async (path) => {
          // Matches and numbers of other lines fit no more.
          asked.expectLines(source);
          return write(hold.session, path);
        }),
      ),
    );
  }

  handle('bigfile:extract-save', (page, { path, shown, query, withLineNumbers, defaultName }) =>
    saveCopy(page, { path, shown }, defaultName ?? suggestName(path, 'extract'), (session, target) =>
      session.saveExtract(query, target, { withLineNumbers }),
    ),
  );

  handle('bigfile:replace-save', (page, { path, shown, query, replacement, onlyLines, defaultName }) =>
    saveCopy(page, { path, shown }, defaultName ?? suggestName(path, 'replaced'), (session, target) =>
      session.runReplace(query, replacement, target, { onlyLines }),
    ),
  );

  handle('bigfile:save-rows', (page, { rows, withLineNumbers, defaultName = 'extract.txt' }) => {
    const source = ctx.extractSourceOf(page);
    const shown = source ?? ctx.windowActiveFile.get(page);
    return saveAs(page, source, defaultName, async (target) => {
      if (shown) await refuseSource(shown, target);
      return writeLines(target, Array.isArray(rows) ? rows : [], { withLineNumbers });
    });
  });

  handle('encoding:transcode', (page, { path, target, defaultName }) =>
    saveCopy(page, { path }, defaultName ?? suggestName(path, target), (session, newPath) =>
      session.transcode(newPath, target),
    ),
  );
}
