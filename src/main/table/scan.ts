/**
 * Reads the tables of one folder and tells what was found: references, health, and what only a person can decide. Of the
 * cells it answers but a few samples. A folder larger than the budget is read in part, and the rest is named.
 */

import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type {
  AmbiguousGroup,
  ScanSuggestion,
  SkippedTable,
  TableScanResult,
} from '../../bridge/families/table.ts';
import { messageOf } from '../../core/app/faults.ts';
import { groupColumns } from '../../table/cell-structures.ts';
import {
  describeFolder,
  type FolderTables,
  fileSettings,
  TABLE_EXT,
  type TableFile,
  tableName,
} from '../../table/folder.ts';
import { lintScan, renderReport } from '../../table/health.ts';
import type { CsvProfile } from '../../table/profile.ts';
import { readTable, readTableHead } from './read.ts';

const MOST_FILES = 2000;
const MOST_BYTES = 64 * 1024 * 1024;
const MOST_ISSUES = 500;

/** What the main process keeps of a scan. */
export interface FolderScan {
  readonly result: TableScanResult;
  readonly report: string;
  readonly groups: readonly AmbiguousGroup[];
}

/** `dirRel`: the folder's path from the profile's, "" for that folder itself. */
export function scanDirectory(dir: string, profile: CsvProfile, dirRel: string): FolderScan {
  const names = tableNamesIn(dir).slice(0, MOST_FILES);
  const tables: TableFile[] = [];
  const skipped: SkippedTable[] = [];
  const errors: { file: string; message: string }[] = [];
  let bytes = 0;
  for (const file of names) {
    if (bytes >= MOST_BYTES) {
      skipped.push({ file, reason: 'over-budget' });
      continue;
    }
    try {
      const table = readTable(
        join(dir, file),
        fileSettings(profile, dirRel === '' ? file : `${dirRel}/${file}`),
      );
      if (table) tables.push(table);
      else skipped.push({ file, reason: 'too-large-or-not-file' });
      bytes += table?.bytes ?? 0;
    } catch (error) {
      errors.push({ file, message: messageOf(error) });
    }
  }
  const folder = describeFolder(tables, profile, dirRel);
  const { scope, ...report } = lintScan(folder);
  const { summary, bySeverity, byType } = report;
  return {
    result: {
      dir,
      tables: tables.length,
      columns: folder.columns.length,
      edges: [...folder.graph.edges, ...folder.graph.suspects].map(
        ({ fromTable, fromColumn, toTable, coverage, verdict, dangling }) => {
          const toFile = tables.find(({ file }) => tableName(file) === toTable)!.file;
          return { fromTable, fromColumn, toTable, toFile, coverage, verdict, dangling };
        },
      ),
      issues: report.issues.slice(0, MOST_ISSUES),
      summary,
      bySeverity,
      byType,
      scope,
      skipped,
      errors,
    },
    report: renderReport(report, scope),
    groups: ambiguousGroups(folder),
  };
}

function tableNamesIn(dir: string): string[] {
  return readdirSync(dir).filter((name) => TABLE_EXT.test(name));
}

const SAMPLES = 3;

function ambiguousGroups({ columns }: FolderTables): AmbiguousGroup[] {
  const open = columns.flatMap(({ file, key, analysis, values, confirmed }) =>
    analysis?.verdict === 'ambiguous' && !confirmed ? [{ file, col: key, analysis, values }] : [],
  );
  return groupColumns(open).map(({ members, ...group }) => ({
    ...group,
    count: members.length,
    members: members.map(({ file, col }) => ({ file, column: col })),
    samples: samplesOf(members.map(({ values }) => values)),
    spec: members[0]!.analysis.defaultSpec,
  }));
}

/** Values from all columns in turn, so that none speaks for the others. */
function samplesOf(columns: readonly (readonly string[])[]): string[] {
  const samples = new Set<string>();
  const longest = Math.max(...columns.map((values) => values.length));
  for (let row = 0; row < longest; row++) {
    for (const values of columns) {
      if (row < values.length) samples.add(values[row]!);
      if (samples.size === SAMPLES) return [...samples];
    }
  }
  return [...samples];
}

// Whether to offer it

const FEWEST_FILES = 5;
const PROBES = 12;

/** Folders of tables with several header lines are data that belongs together. Heads tell that as well as whole files. */
export function suggestScan(dir: string): ScanSuggestion {
  let names: string[];
  try {
    names = tableNamesIn(dir);
  } catch {
    return { show: false, fileCount: 0, reason: '目录不可读' };
  }
  const fileCount = names.length;
  const refuse = (reason: string): ScanSuggestion => ({ show: false, fileCount, reason });
  if (fileCount < FEWEST_FILES) return refuse(`同类文件仅 ${fileCount} 个`);
  const probed = names.slice(0, PROBES).flatMap((name) => {
    try {
      return readTableHead(join(dir, name))?.schema ?? [];
    } catch {
      return [];
    }
  });
  if (probed.length === 0) return refuse('抽查文件均不可读');
  const structured = probed.filter(({ header, typeRowIndex }) => header.length >= 2 || typeRowIndex !== null);
  if (structured.length < probed.length / 2) return refuse('抽查文件多为单行表头，不像配置表集合');
  return {
    show: true,
    fileCount,
    reason: `同目录有 ${fileCount} 个同构表，${structured.length}/${probed.length} 个抽查样本有多行表头`,
  };
}
