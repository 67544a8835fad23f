/** Everything a page can ask of files: opening them, reading and searching their lines, writing new ones. */

import { type LineContext, registerLineChannels } from './line-channels.ts';
import { registerSaveChannels, type SaveContext } from './new-file-channels.ts';
import { type OpenContext, registerOpenChannels } from './open-channels.ts';
import { registerScanChannels, type ScanContext } from './scan-channels.ts';
import type { FileService } from './service.ts';
import { registerTableRowsChannels, type TableRowsContext } from './sort-and-filter-channels.ts';

export type FileContext = LineContext & OpenContext & SaveContext & ScanContext & TableRowsContext;

export function registerFileChannels(ctx: FileContext, files: FileService): void {
  registerOpenChannels(ctx, files);
  registerLineChannels(ctx, files);
  registerScanChannels(ctx, files);
  registerSaveChannels(ctx, files);
  registerTableRowsChannels(ctx, files);
}
