/** One changed line of a big log, saved in place as the main process does it: to a copy on the disk that takes its place. */

import { createFileRegistry } from '../src/main/files/open-files.ts';
import { createSaves } from '../src/main/save/in-place.ts';
import { race, withBigLog } from './big-log.ts';

export const name = 'Saving one changed line of a 1 GB log';

const LINE = 1_000_000;
const COPY = 'cp "$0" "$0~" && sync "$0~" && wc -c < "$0~"';

export async function run(): Promise<void> {
  await withBigLog(['utf8'], async (log) => {
    const path = log!;
    const registry = createFileRegistry({
      handlers: { push: () => undefined },
      logError: console.error,
      isPageAlive: () => false,
    });
    const { session } = registry.hold(path, () => {});
    await session.buildIndex();
    const saves = createSaves({
      registry,
      rebaseWatch() {},
      // Whoever has many programs open waits longer for the look at them.
      writerOf: async () => null,
      workspaces: {
        moveFog() {},
        recordsOf() {
          throw new Error('Nobody has read this log');
        },
      },
    });
    await race('at most 1.5', ['sh', '-c', COPY, path], async () => {
      // Another line of the same length.
      const text = session.readLine(LINE)!.replace(/\d$|s$/, (end) => (end === 's' ? '9' : 's'));
      const result = await saves.save(0 as never, {
        path,
        ops: [{ kind: 'replace', base: LINE, text }],
        expectStamp: null,
        baseLineCount: session.index.lineCount,
      });
      if (!result.ok || !result.saved) throw new Error('Not saved');
      return result.bytesWritten;
    });
    registry.closeAll();
  });
}
