/**
 * How the tables of a folder are to be read, as its people have settled it: a readable file beside the data that a team can
 * share. Inference may fill gaps, but never replaces what a person has decided.
 */

import type { EncodingId } from '../core/text/encodings.ts';
import type { CompareMode } from './compare.ts';
import { type ColumnSpec, validateSpec } from './grammar.ts';

export const SOURCE = { INFERRED: 'inferred', CONFIRMED: 'confirmed', MANUAL: 'manual' } as const;
export type Source = (typeof SOURCE)[keyof typeof SOURCE];

const PROFILE_VERSION = 1;

/** Every field is a deviation from what is found in the file itself. */
export interface FileSettings {
  readonly headerRows?: number | null;
  /** Null: the file has no row of types. */
  readonly typeRow?: number | null;
  readonly encoding?: EncodingId | null;
  readonly delim?: string | null;
  readonly freezeCols?: number | null;
  readonly keyColumn?: string | null;
  readonly _source?: Source;
}

export interface ColumnSettings {
  readonly spec?: ColumnSpec;
  /** The name of an entry of `grammars`, which counts where there is no `spec`. */
  readonly grammar?: string;
  readonly compareMode?: CompareMode;
  readonly display?: string;
  readonly _source?: Source;
}

/** Of header lines and frozen columns. More would leave no room for the data. */
const MOST_IN_SIGHT = 100;

type Check = (value: unknown) => boolean;
const isText: Check = (value) => typeof value === 'string';
const isCount: Check = (value) =>
  Number.isInteger(value) && Number(value) >= 0 && Number(value) <= MOST_IN_SIGHT;

/** People write settings by hand, and folders come from strangers. What is absent or null needs no check. */
const CHECKS: Readonly<Record<string, Check>> = {
  headerRows: isCount,
  typeRow: isCount,
  freezeCols: isCount,
  encoding: isText,
  delim: (value) => typeof value === 'string' && !/["\r\n]/.test(value),
  keyColumn: isText,
} satisfies Record<Exclude<keyof FileSettings, '_source'>, Check>;

type Named<Value> = Readonly<Record<string, Value>>;

export interface CsvProfile {
  readonly version: number;
  readonly syntax: string | null;
  readonly defaults: FileSettings;
  /** By path from the profile's folder, with "/". */
  readonly files: Named<FileSettings>;
  /** By file and name of the column. */
  readonly columns: Named<ColumnSettings>;
  /** Columns that are declared to have no structure. */
  readonly negations: readonly string[];
  readonly grammars: Named<ColumnSpec>;
}

export type ProfileChange =
  | { readonly profile: CsvProfile; readonly written: true }
  | { readonly profile: CsvProfile; readonly written: false; readonly reason: string };

export function emptyProfile(): CsvProfile {
  return {
    version: PROFILE_VERSION,
    syntax: null,
    defaults: {},
    files: {},
    columns: {},
    negations: [],
    grammars: {},
  };
}

/** By name and not by place: a column put between others leaves their settings where they are. */
export const columnKey = (file: string, column: string) => `${file}#${column}`;

const isObject = (value: unknown): value is Named<unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** One bad setting never costs the others; each that is dropped is told. */
export function parseProfile(text: string): {
  readonly profile: CsvProfile;
  readonly errors: readonly string[];
} {
  const empty = emptyProfile();
  let root: unknown;
  try {
    root = JSON.parse(text);
  } catch (error) {
    return { profile: empty, errors: [`档案不是合法 JSON：${(error as Error).message}`] };
  }
  if (!isObject(root)) return { profile: empty, errors: ['档案根节点必须是对象'] };

  const errors = leftOut(root, empty);
  const { version, syntax, defaults, negations } = root;
  if (Number(version) > PROFILE_VERSION) {
    errors.push(`档案版本 ${version} 高于当前支持的 ${PROFILE_VERSION}，部分设置可能被忽略`);
  }

  /** `faultOf` tells what is wrong with an entry, and null for a good one. */
  function entriesOf<Value>(group: string, faultOf: (value: unknown) => string | null): Named<Value> {
    const kept: [string, unknown][] = [];
    const entries = (root as Named<unknown>)[group];
    for (const [key, value] of Object.entries(isObject(entries) ? entries : {})) {
      const fault = faultOf(value);
      if (fault === null) kept.push([key, value]);
      else errors.push(`${group}["${key}"]${fault}`);
    }
    return Object.fromEntries(kept) as Named<Value>;
  }
  /** Settings of files, without those that are wrong. */
  function withoutWrong(settings: Named<unknown>, place: string): FileSettings {
    const right = Object.entries(settings).filter(([name, value]) => {
      const isRight = value === null || !Object.hasOwn(CHECKS, name) || CHECKS[name]!(value);
      if (!isRight) errors.push(`${place}.${name} 的值不合法，已忽略`);
      return isRight;
    });
    return Object.fromEntries(right);
  }
  const faultOfSpec = (spec: unknown) => {
    const check = validateSpec(spec);
    return check.ok ? null : check.reason;
  };
  const notAnObject = ' 不是对象，已忽略';

  const files = entriesOf<Named<unknown>>('files', (value) => (isObject(value) ? null : notAnObject));
  const profile: CsvProfile = {
    version: typeof version === 'number' ? version : PROFILE_VERSION,
    syntax: typeof syntax === 'string' ? syntax : null,
    defaults: isObject(defaults) ? withoutWrong(defaults, 'defaults') : {},
    files: Object.fromEntries(
      Object.entries(files).map(([key, settings]) => [key, withoutWrong(settings, `files["${key}"]`)]),
    ),
    columns: entriesOf('columns', (value) => {
      if (!isObject(value)) return notAnObject;
      const fault = value.spec == null ? null : faultOfSpec(value.spec);
      return fault && `.spec 不合法：${fault}，已忽略该规格`;
    }),
    negations: Array.isArray(negations) ? negations.filter((key) => typeof key === 'string') : [],
    grammars: entriesOf('grammars', (value) => {
      const fault = faultOfSpec(value);
      return fault && ` 不合法：${fault}，已忽略`;
    }),
  };
  return { profile, errors };
}

/** What a profile has no place for, or not in this form. It must be told: writing the profile would lose it. */
function leftOut(root: Named<unknown>, empty: CsvProfile): string[] {
  const formOf = (value: unknown) => (Array.isArray(value) ? 'list' : typeof value);
  const known: Named<unknown> = { ...empty, syntax: '' };
  return Object.entries(root).flatMap(([field, value]) => {
    if (!Object.hasOwn(known, field)) return `${field} 不是档案的设置，已忽略`;
    const isWrong = value !== null && formOf(value) !== formOf(known[field]);
    const hasWrong =
      field === 'negations' && Array.isArray(value) && value.some((key) => formOf(key) !== 'string');
    return isWrong || hasWrong ? `${field} 的格式不对，已忽略` : [];
  });
}

/** Always in the same order, so that saving makes no differences but the meant ones. */
export function serializeProfile(profile: CsvProfile | null | undefined): string {
  const { version, syntax, defaults, files, columns, negations, grammars } = {
    ...emptyProfile(),
    ...profile,
  };
  const sorted = (entries: object) =>
    Object.fromEntries(Object.entries(entries).sort(([a], [b]) => (a < b ? -1 : 1)));
  const ordered = {
    version,
    syntax,
    defaults: sorted(defaults),
    files: sorted(files),
    columns: sorted(columns),
    negations: [...negations].sort(),
    grammars: sorted(grammars),
  };
  return `${JSON.stringify(ordered, null, 2)}\n`;
}

export interface ResolvedFile extends FileSettings {
  readonly _hasFileOverride: boolean;
}

export function resolveFile({ defaults, files }: CsvProfile, fileName: string): ResolvedFile {
  const own = ownEntry(files, fileName) ?? {};
  return { ...defaults, ...own, _hasFileOverride: Object.keys(own).length > 0 };
}

/** Whether a person has settled anything about this file or one of its columns; defaults hold for others too. */
export function hasSettingsOf({ files, columns, negations }: CsvProfile, fileName: string): boolean {
  const ofColumns = columnKey(fileName, '');
  return (
    ownEntry(files, fileName) !== undefined ||
    [...Object.keys(columns), ...negations].some((key) => key.startsWith(ofColumns))
  );
}

export interface ResolvedColumn {
  readonly spec: ColumnSpec | null;
  readonly compareMode: CompareMode | null;
  readonly display: string | null;
  readonly source: Source | null;
  /** Counts before any spec. */
  readonly negated: boolean;
}

export function resolveColumn(profile: CsvProfile, fileName: string, colName: string): ResolvedColumn {
  const key = columnKey(fileName, colName);
  const { spec, grammar, compareMode, display, _source } = ownEntry(profile.columns, key) ?? {};
  const shared = grammar === undefined ? undefined : ownEntry(profile.grammars, grammar);
  return {
    spec: spec ?? shared ?? null,
    compareMode: compareMode ?? null,
    display: display ?? null,
    source: _source ?? null,
    negated: profile.negations.includes(key),
  };
}

export function setColumn(
  profile: CsvProfile | null,
  fileName: string,
  colName: string,
  patch: Omit<ColumnSettings, 'grammar' | '_source'>,
  source: Source = SOURCE.INFERRED,
): ProfileChange {
  const of = profile ?? emptyProfile();
  const key = columnKey(fileName, colName);
  const old = ownEntry(of.columns, key);
  if (isProtected(old, source)) return refuse(of, PROTECTED);
  const check = patch.spec === undefined ? null : validateSpec(patch.spec);
  if (check && !check.ok) return refuse(of, `规格不合法：${check.reason}`);
  const columns = { ...of.columns, [key]: { ...old, ...patch, _source: source } };
  // Who chooses a structure has changed his mind about the column having none.
  const isChosen = patch.spec !== undefined && source !== SOURCE.INFERRED;
  const negations = isChosen ? of.negations.filter((each) => each !== key) : of.negations;
  return { profile: { ...of, columns, negations }, written: true };
}

export function setFile(
  profile: CsvProfile | null,
  fileName: string,
  patch: Omit<FileSettings, '_source'>,
  source: Source = SOURCE.INFERRED,
): ProfileChange {
  const of = profile ?? emptyProfile();
  const old = ownEntry(of.files, fileName);
  if (isProtected(old, source)) return refuse(of, PROTECTED);
  const files = { ...of.files, [fileName]: { ...old, ...patch, _source: source } };
  return { profile: { ...of, files }, written: true };
}

export function addNegation(profile: CsvProfile | null, fileName: string, colName: string): CsvProfile {
  const of = profile ?? emptyProfile();
  return { ...of, negations: [...new Set([...of.negations, columnKey(fileName, colName)])] };
}

const PROTECTED = '已有用户确认的设置，推断不覆盖';

function isProtected(old: { readonly _source?: Source } | undefined, source: Source): boolean {
  return source === SOURCE.INFERRED && (old?._source === SOURCE.CONFIRMED || old?._source === SOURCE.MANUAL);
}

function refuse(profile: CsvProfile, reason: string): ProfileChange {
  return { profile, written: false, reason };
}

/** Keys are names from outside: "constructor" is one of them. */
function ownEntry<Value>(entries: Named<Value>, key: string): Value | undefined {
  return Object.hasOwn(entries, key) ? entries[key] : undefined;
}
