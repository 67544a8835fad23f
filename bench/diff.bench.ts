/*
 * Builds a log in memory, writes it, edits the same array in place and writes it again as the
 * second version. The order matters: the first file has to be on the disk before the edits begin.
 */
import { writeFileSync } from 'node:fs';
import { raceWithDiff } from './comparing.ts';

export const name = 'Comparing two logs of 500,000 lines with 1,000 edits';

const LINES = 500_000;
const EDITS = 1000;

export const run = () => raceWithDiff({ aim: 3, rounds: 5, write: writeVersions });

/** Every third edit changes a line, removes one or adds one. */
function writeVersions(a: string, b: string): void {
  const lines = Array.from(
    { length: LINES },
    (_, i) =>
      `2026-03-10 12:10:${10 + (i % 50)}.${100 + (i % 900)} [INFO] 网关 #${i} 处理请求 cost=${i % 997}ms`,
  );
  writeFileSync(a, `${lines.join('\n')}\n`);
  for (let edit = 0; edit < EDITS; edit++) {
    // Edits are 500 lines apart, shifted by 0 to 6, so no two meet on a line. Edit 8 falls on 8 *
    // 500 + 1 = 4001 and, as 8 % 3 is 2, adds a line after it.
    const line = edit * Math.floor(LINES / EDITS) + (edit % 7);
    if (edit % 3 === 0) lines[line] = lines[line]!.replace('处理', '拒绝');
    else lines[line] = edit % 3 === 1 ? '' : `${lines[line]}\nnew line ${edit}`;
  }
  // An empty string marks a removed line. No generated line is empty, so the filter drops just
  // those.
  writeFileSync(b, `${lines.filter((line) => line !== '').join('\n')}\n`);
}
