/** The lines of a compared table: in memory, or of a large one read as they are asked for. */

import { LineIndex } from '../../../bigfile/line-index.ts';
import type { ComparedTable } from '../../../table/diff/table.ts';
import type { ComparedFile } from './job.ts';

export interface TableLines extends Pick<ComparedTable, 'lineCount' | 'readLines'> {
  close(): void;
}

interface TableSource {
  readonly file: ComparedFile;
  readonly lineCount: number;
  readonly isLarge: boolean;
  /** Hears how far the file has been read. */
  onRead(line: number): void;
}

const LINES_AT_ONCE = 4096;

export function openTableLines({ file, lineCount, isLarge, onRead }: TableSource): TableLines {
  const index = new LineIndex(file.path, { encoding: file.encoding });
  index.build();
  if (isLarge) return { lineCount, readLines: groupedReader(index, onRead), close: () => index.close() };
  const lines: string[] = [];
  while (lines.length < lineCount) {
    const read = index.readLines(lines.length, Math.min(LINES_AT_ONCE, lineCount - lines.length));
    if (read.length === 0) break;
    for (const line of read) lines.push(line);
    onRead(lines.length);
  }
  index.close();
  return {
    lineCount: lines.length,
    readLines: (start, count) => lines.slice(start, start + count),
    close() {},
  };
}

const GROUP_LINES = 256;
const MAX_GROUPS = 64;

/** Rows that have moved are read one by one: their neighbours are likely to be asked for next. */
function groupedReader(index: LineIndex, onRead: TableSource['onRead']): ComparedTable['readLines'] {
  /** The one used longest ago comes first. */
  const groups = new Map<number, readonly string[]>();
  return (start, count) => {
    if (count > 1) {
      onRead(start);
      return index.readLines(start, count);
    }
    const group = Math.floor(start / GROUP_LINES);
    const lines = groups.get(group) ?? index.readLines(group * GROUP_LINES, GROUP_LINES);
    groups.delete(group);
    groups.set(group, lines);
    if (groups.size > MAX_GROUPS) groups.delete(groups.keys().next().value!);
    return lines.slice(start % GROUP_LINES, (start % GROUP_LINES) + 1);
  };
}
