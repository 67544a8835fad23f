/** Compares two files as tables, or by their lines where no key tells their rows apart. */

import { MAX_ALIGN_LINES } from '../../../core/diff/alignment-limits.ts';
import { compareTables } from '../../../table/diff/compare.ts';
import { type ComparedTable, RecordsOverLines } from '../../../table/diff/table.ts';
import { TooManyColumns } from '../../../table/schema.ts';
import { COL_MAX_WIDTH, columnWidthsOfLines, WIDTH_SAMPLE_ROWS } from '../../../table/widths.ts';
import { readTableHeader } from '../../table/read.ts';
import { type Both, type DiffJob, type DiffResult, resultOf, type TableResult } from './job.ts';
import { compareLineFiles } from './lines.ts';
import { passedOverIn } from './passed-over.ts';
import type { Report } from './report.ts';
import { openTableLines, type TableLines } from './table-lines.ts';

type TableJob = Extract<DiffJob, { mode: 'table' }>;

/** The most that both files may have together for their lines to be kept in memory. */
const MAX_MEMORY_BYTES = 256 * 1024 * 1024;

/** What no row of compared tables tells of. */
const OF_TABLES = ['order', 'numbers', 'quotes', 'blank-lines', 'line-ends'] as const;
/**
 * No column has the index -1, so nothing can be taken for a key column.
 */
const NO_KEY = { aCol: -1, bCol: -1, name: null, reliable: false } as const;
const NO_COLUMNS = { matched: [], order: [], overlap: 0 } as const;
const NO_TABLE: TableResult = {
  columns: NO_COLUMNS,
  key: NO_KEY,
  widths: null,
  marks: [],
  delims: [',', ','],
  depth: 0,
  degraded: true,
  degradedReason: null,
  recommend: null,
};

/**
 * Opens both tables and compares them by key. Whatever stands in the way of that leads to a
 * comparison by lines, with the reason kept in `degradedReason`.
 */
export function compareTableFiles(job: TableJob, report: Report): DiffResult {
  const { files, lineCounts } = job;
  // The sizes count together but the line counts singly, and one long file is enough for both to
  // be read on demand.
  const isLarge =
    files[0].size + files[1].size > MAX_MEMORY_BYTES || Math.max(...lineCounts) > MAX_ALIGN_LINES;
  // Small tables are read whole when opened; large ones report only while their lines are asked
  // for. Side 0 takes the progress from 0 to 0.45, side 1 from 0.45 to 0.9.
  const phases = isLarge ? (['key-a', 'key-b'] as const) : (['read-a', 'read-b'] as const);
  const open = (side: 0 | 1) =>
    openTableLines({
      file: files[side],
      lineCount: lineCounts[side],
      isLarge,
      onRead: (line) => report(phases[side], line, lineCounts[side], 0.45 * side, 0.45),
    });
  const lines: TableLines[] = [];
  try {
    lines.push(open(0), open(1));
    return compareOpened(job, [tableOf(job, 0, lines[0]!), tableOf(job, 1, lines[1]!)], isLarge, report);
  } catch (error) {
    // These two errors mean that the files don't suit a comparison as tables, though their lines
    // can still be compared. Any other error goes on to the caller.
    if (error instanceof TooManyColumns) return compareLines(job, NO_TABLE, 'too-wide', report);
    if (error instanceof RecordsOverLines) return compareLines(job, NO_TABLE, 'multi-line', report);
    throw error;
  } finally {
    // Runs after the fallbacks too, as their results are worked out before `finally`.
    for (const each of lines) each.close();
  }
}

/** A header that can't be read leaves the table without names, and so without a key. */
function tableOf({ files, settings }: TableJob, side: 0 | 1, lines: TableLines): ComparedTable {
  const { path, encoding } = files[side];
  // `encoding` comes last and so wins over one in the settings; below, the opened lines win over
  // the header's fields in the same way.
  const header = readTableHeader(path, { ...settings[side], encoding });
  return { ...(header ?? { depth: 0, names: [], synthetic: false, delim: ',' }), ...lines };
}

function compareOpened(
  job: TableJob,
  [a, b]: Both<ComparedTable>,
  isLarge: boolean,
  report: Report,
): DiffResult {
  const { compare, keyColumnName, isForced, files } = job;
  const found = compareTables(a, b, { compare, keyColumnName, isLarge, isForced });
  // What is taken out here is passed on separately or turned into widths; the rest goes into the
  // table's result unchanged.
  const { runs, stats, keyWidths, passedOver, ...about } = found;
  const { key } = about;
  const table: TableResult = {
    ...about,
    widths: [widthsOf(a, key.aCol, keyWidths[0]), widthsOf(b, key.bCol, keyWidths[1])],
    delims: [a.delim, b.delim],
    degraded: !key.reliable,
    degradedReason: null,
  };
  // Without runs the rows could not be matched, and the lines are compared instead.
  if (runs) {
    const whole = { truncated: false, coarse: false, blockAligned: false };
    const all = passedOverIn(files, stats, passedOver, OF_TABLES);
    return resultOf('table', { runs, ...whole }, { stats, table, passedOver: all });
  }
  // A large table gives up its columns and key as well; a smaller one keeps what was found about
  // them.
  return isLarge
    ? compareLines(job, { ...table, columns: NO_COLUMNS, key: NO_KEY }, 'too-large', report)
    : compareLines(job, table, 'no-key', report);
}

function compareLines(
  { files, ignore }: TableJob,
  table: TableResult,
  degradedReason: TableResult['degradedReason'],
  report: Report,
): DiffResult {
  // Spread last, so that these replace what the table said: widths and a recommendation don't
  // apply to rows that are plain lines.
  const asLines = { widths: null, recommend: null, degraded: true, degradedReason };
  return { ...compareLineFiles(files, ignore, report), table: { ...table, ...asLines } };
}

/** Ids grow along a table: the first rows don't tell how wide they get. */
function widthsOf(table: ComparedTable, keyCol: number, keyWidth: number): readonly number[] {
  // Starts after the header rows, of which there are `depth`.
  const first = table.readLines(table.depth, WIDTH_SAMPLE_ROWS);
  return columnWidthsOfLines(first, table.delim, table.names).map((width, col) =>
    col === keyCol ? Math.max(width, Math.min(COL_MAX_WIDTH, keyWidth)) : width,
  );
}
