/** The first screen and the line estimate of a 10 GB file against those of a 10 KB file. */

import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { LineIndex } from '../src/bigfile/line-index.ts';

export const name = 'First screen of a 10 GB file';

const ROUNDS = 20;
/**
 * A line has 51 bytes in UTF-8, seven characters of three bytes and 30 of one, so 200 of them make
 * about 10 KB.
 */
const LINES = '第一屏的一行，every line is about this long\n'.repeat(200);

export async function run(): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'first-screen-'));
  try {
    const [small, large] = [path.join(folder, 'small'), path.join(folder, 'large')];
    writeFileSync(small, LINES);
    writeFileSync(large, LINES.repeat(100));
    // Lengthens the file to 10 GB with zero bytes, without writing them out. The text is its first
    // megabyte, which has to reach beyond what the first screen reads.
    truncateSync(large, 10e9);
    const fastest = { small: Number.POSITIVE_INFINITY, large: Number.POSITIVE_INFINITY };
    for (let round = 0; round < ROUNDS; round++) {
      fastest.small = Math.min(fastest.small, firstScreenMs(small));
      fastest.large = Math.min(fastest.large, firstScreenMs(large));
    }
    const more = fastest.large - fastest.small;
    console.log(`  ${more.toFixed(2)} ms more than that of a 10 KB file (aim: at most 5)`);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/**
 * Opening and closing the index are timed too. The check on the number of lines keeps a reading
 * that yields next to nothing from passing as a fast one; 100 is within the 200 lines of the small
 * file.
 */
function firstScreenMs(file: string): number {
  const started = performance.now();
  const index = new LineIndex(file);
  const { lines } = index.readFirstScreen(400);
  index.estimateLineCount();
  index.close();
  if (lines.length < 100) throw new Error(`The first screen has ${lines.length} lines`);
  return performance.now() - started;
}
