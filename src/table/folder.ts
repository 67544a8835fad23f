/**
 * What the tables of one folder are, taken together: their columns with the grammar in force, and who refers to whom. Works
 * on tables that were read already.
 */

import type { EncodingId } from '../core/text/encodings.ts';
import type { ColumnAnalysis } from './cell-structures.ts';
import { analyseValues, MAX_SAMPLE_PER_COLUMN } from './column-type.ts';
import type { ColumnSpec } from './grammar.ts';
import { type CsvProfile, type ResolvedColumn, type ResolvedFile, resolveFile } from './profile.ts';
import { buildGraph, detectKeyColumn, extractKeySet, type ReferenceGraph } from './references.ts';
import { columnValues, shownNames, type TableSchema } from './schema.ts';
import { columnName, settledColumns } from './settled-columns.ts';

export const TABLE_EXT = /\.[ct]sv$/i;

export interface TableFile {
  /** The name of the file, without its folder. */
  readonly file: string;
  readonly encoding: EncodingId;
  readonly encodingConfidence: 'profile' | 'user' | 'bom' | 'content' | 'guess';
  readonly schema: TableSchema;
  readonly bytes: number;
}

export interface ScanColumn {
  /** The file without its extension. */
  readonly table: string;
  readonly file: string;
  readonly column: string;
  /** Under which the profile keeps what is settled about it. */
  readonly key: string;
  readonly colIndex: number;
  readonly declaredType: string;
  /** The cells that are not blank, as they stand, and their lines in the file, from 1. */
  readonly values: readonly string[];
  readonly lineNumbers: readonly number[];
  readonly negated: boolean;
  readonly analysis?: ColumnAnalysis;
  readonly spec?: ColumnSpec;
  /** A person has settled the spec. */
  readonly confirmed: boolean;
}

export interface FolderTables {
  readonly tables: readonly TableFile[];
  readonly columns: readonly ScanColumn[];
  readonly graph: ReferenceGraph;
}

export const tableName = (file: string) => file.replace(TABLE_EXT, '');

/** Settings of a file: under its path in the project when there are any, else under its bare name. */
export function fileSettings(profile: CsvProfile, rel: string): ResolvedFile {
  const own = resolveFile(profile, rel);
  return own._hasFileOverride ? own : resolveFile(profile, baseOf(rel));
}

const baseOf = (rel: string) => rel.slice(rel.lastIndexOf('/') + 1);

export const isSettled = ({ source }: Pick<ResolvedColumn, 'source'>) =>
  source === 'confirmed' || source === 'manual';

/** `dirRel`: the folder's path in the project, "" for the project's own folder. */
export function describeFolder(
  tables: readonly TableFile[],
  profile: CsvProfile,
  dirRel: string,
): FolderTables {
  const relOf = (file: string) => (dirRel === '' ? file : `${dirRel}/${file}`);
  const columns = tables.map((table) => columnsOf(table, profile, relOf(table.file)));
  return {
    tables,
    columns: columns.flat(),
    graph: buildGraph(
      tables.map(({ file, schema }, at) => {
        const { keyColumn } = fileSettings(profile, relOf(file));
        const shown = shownNames(schema);
        const key = detectKeyColumn({ names: shown }, schema.dataRows, keyColumn);
        return {
          table: tableName(file),
          ...(key >= 0 && { keyColumn: columnName(shown[key]!, key) }),
          keys: key < 0 ? new Set<string>() : extractKeySet(columnValues(schema, key)),
          columns: columns[at]!.map(({ column: name, values }) => ({ name, values })),
        };
      }),
    ),
  };
}

function columnsOf({ file, schema }: TableFile, profile: CsvProfile, rel: string): ScanColumn[] {
  const { rows, headerDepth, declaredTypes } = schema;
  const names = shownNames(schema);
  const filled = names.map(() => ({ values: [] as string[], lineNumbers: [] as number[] }));
  for (let row = headerDepth; row < rows.length; row++) {
    for (const [col, text] of rows[row]!.entries()) {
      if (text.trim() === '') continue;
      filled[col]?.values.push(text);
      filled[col]?.lineNumbers.push(row + 1);
    }
  }
  const settled = settledColumns(profile, rel, schema, names);
  return names.flatMap((name, colIndex): ScanColumn[] => {
    const { values, lineNumbers } = filled[colIndex]!;
    if (values.length === 0) return [];
    const settings = settled[colIndex]!;
    const known = {
      table: tableName(file),
      file,
      column: columnName(name, colIndex),
      key: settings.key,
      colIndex,
      declaredType: declaredTypes[colIndex] ?? '',
      values,
      negated: settings.negated,
    };
    if (settings.negated) return [{ ...known, lineNumbers: [], confirmed: false }];
    if (settings.spec) {
      return [{ ...known, lineNumbers, spec: settings.spec, confirmed: isSettled(settings) }];
    }
    const analysis = analyseValues(values.slice(0, MAX_SAMPLE_PER_COLUMN), values, schema.delim);
    return [{ ...known, lineNumbers, analysis, spec: analysis.defaultSpec, confirmed: false }];
  });
}

export interface LocaleTable {
  readonly file: string;
  /** Texts by the id of their entry, in the order of the file. */
  readonly keys: ReadonlyMap<string, string>;
}

/** Tables of translations, which should have the same entries. */
export function collectLocales(tables: readonly Pick<TableFile, 'file' | 'schema'>[]): LocaleTable[] {
  return tables.flatMap(({ file, schema }) => {
    const names = schema.names.map((name) => name.toLowerCase());
    const [id, text] = [names.indexOf('id'), names.indexOf('i18n')];
    if (!/^locale[_-]?[a-z]{2}\.[ct]sv$/i.test(file) || id < 0 || text < 0) return [];
    const entries = schema.dataRows
      .map((cells) => [(cells[id] ?? '').trim(), (cells[text] ?? '').trim()] as const)
      .filter(([key]) => key !== '');
    return entries.length > 0 ? [{ file, keys: new Map(entries) }] : [];
  });
}
