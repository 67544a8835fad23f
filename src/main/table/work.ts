/** What is done with tables in threads of their own, by name. Arguments and answers travel between threads as copies. */

import { candidateMenu, describeTable } from '../../table/describe.ts';
import { fileSettings } from '../../table/folder.ts';
import type { CsvProfile } from '../../table/profile.ts';
import type { RunWork } from '../work-threads.ts';
import { readTable, type ShownTable } from './read.ts';
import { facetOf, rowsOf } from './rows.ts';
import { scanDirectory, suggestScan } from './scan.ts';

/** Where a table is, and the settings that its folder has for it. */
export interface TablePlace {
  readonly path: string;
  /** The file's path from the profile's folder. */
  readonly rel: string;
  readonly profile: CsvProfile;
  /** Absent for a file that no window shows. */
  readonly shown?: ShownTable | undefined;
}

function read({ path, rel, profile, shown }: TablePlace) {
  const table = readTable(path, fileSettings(profile, rel), shown);
  if (!table) throw new Error('文件过大或不可读');
  return table;
}

export const TABLE_WORK = {
  /** `columns`, `quotedLines`: as JSON. Of a table with thousands of columns, or of remarks, they are megabytes. */
  describe(place: TablePlace) {
    const { quotedLines, ...table } = read(place);
    const { columns, ...description } = describeTable(table, place.profile, place.rel);
    return {
      ...description,
      columns: JSON.stringify(columns),
      lineCount: table.schema.rows.length,
      quotedLines: JSON.stringify(quotedLines),
    };
  },
  candidates: (place: TablePlace, column: string) => candidateMenu(read(place).schema, column),
  scan: scanDirectory,
  suggest: suggestScan,
  rows: rowsOf,
  facet: facetOf,
} as const;

/** Does a piece of work elsewhere. */
export type RunTableWork = RunWork<typeof TABLE_WORK>;
