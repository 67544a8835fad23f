/**
 * Where the hits in a line of a table are once it is drawn in cells: in their values, which lack the quotes around them, and
 * between them.
 */

import type { HitRange } from '../../core/diff/find.ts';

export interface CellHits {
  /** The hits in the cells, by their column. */
  readonly inCells: readonly (readonly HitRange[])[];
  /** The hits in the separator behind each column. */
  readonly behind: readonly (readonly HitRange[])[];
}

export function hitsInCells(line: string, delim: string, hits: readonly HitRange[]): CellHits {
  const inCells: HitRange[][] = [[]];
  const behind: HitRange[][] = [[]];
  let length = 0;
  let isQuoted = line.startsWith('"');
  /** The character at `at` is the next one of a drawn text. */
  const cover = (ranges: HitRange[], at: number, place: number) => {
    for (const { start, len, index } of hits) {
      if (at < start || at >= start + len) continue;
      const last = ranges.at(-1);
      if (last?.index === index) ranges.splice(-1, 1, { ...last, len: place - last.start + 1 });
      else ranges.push({ start: place, len: 1, index });
    }
  };
  for (let at = isQuoted ? 1 : 0; at < line.length; at++) {
    const isQuote = isQuoted && line[at] === '"';
    if (isQuote && line[at + 1] !== '"') {
      isQuoted = false;
    } else if (line[at] === delim && !isQuoted) {
      cover(behind.at(-1)!, at, 0);
      inCells.push([]);
      behind.push([]);
      length = 0;
      isQuoted = line[at + 1] === '"';
      if (isQuoted) at++;
    } else {
      // Two quotes are one.
      if (isQuote) at++;
      cover(inCells.at(-1)!, at, length++);
    }
  }
  return { inCells, behind };
}
