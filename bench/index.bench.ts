/** The line index of a big log, built as the main process builds it. */

import { LineIndex } from '../src/bigfile/line-index.ts';
import { race, withBigLog } from './big-log.ts';

export const name = 'Line index of a 1 GB log';

const SLICE_BYTES = 16 * 1024 * 1024;

export async function run(): Promise<void> {
  await withBigLog(['utf8'], async (log) => {
    await race('at most 1.5', ['wc', '-l', log!], async () => {
      const index = new LineIndex(log!);
      while (!(await index.buildAhead(SLICE_BYTES)).done);
      index.close();
      return index.lineCount;
    });
  });
}
