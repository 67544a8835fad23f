/** Counting what a big log holds: a plain text in UTF-8, and expressions that ignore case in GB18030. */

import { startScanThreads } from '../src/bigfile/scan/threads.ts';
import { scanAllHits } from '../src/bigfile/search.ts';
import { race, SCAN_WORKER, withBigLog } from './big-log.ts';

export const name = 'Whole-file search in a 1 GB log';

/** Each matches once a line at most, so hits and lines are as many. The last has no word to look for first. */
const EXPRESSIONS = ['error.*连接超时', 'slow query cost=\\d{2}MS', '#\\d+5 \\w+ \\w+ COST=4\\d{3}ms$'];

export async function run(): Promise<void> {
  const runner = startScanThreads({ script: SCAN_WORKER });
  await withBigLog(['utf8', 'gb18030'], async (utf8, gb18030) => {
    await race('at most 1', ['grep', '-c', '-F', 'slow query', utf8!], async () => {
      const { matched } = await scanAllHits(utf8!, 'slow query', { runner });
      return matched;
    });
    for (const text of EXPRESSIONS) {
      await race('at most 2', ['grep', '-c', '-i', '-P', text, utf8!], async () => {
        const query = { text, mode: 'regex', ignoreCase: true };
        const { matched } = await scanAllHits(gb18030!, query, { runner, encoding: 'gb18030' });
        return matched;
      });
    }
  });
  await runner.close();
}
