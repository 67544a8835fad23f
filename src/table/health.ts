/**
 * What may be wrong with the tables of a folder. A value is an error only against what a person has confirmed; against what
 * was merely found it is worth a look, and what is undecided is a question.
 */

import type { SpecCandidate, Verdict } from './cell-structures.ts';
import { isNumberIn } from './column-type.ts';
import { defaultCompareMode, roundTrip } from './compare.ts';
import { collectLocales, type FolderTables, type LocaleTable, type ScanColumn } from './folder.ts';
import { type ColumnSpec, specName } from './grammar.ts';
import { type ReferenceGraph, sharesWord } from './references.ts';

export type Severity = 'error' | 'warn' | 'pending' | 'info';
/** In the order of a report. */
const SEVERITIES: readonly Severity[] = ['error', 'warn', 'pending', 'info'];

/** What a person can do about each kind of issue. */
const ACTIONS = {
  'spec-violation': ['fix-value', 'mark-exception', 'change-spec'],
  'roundtrip-mismatch': ['fix-value', 'relax-compare', 'change-spec'],
  'dangling-ref': ['fix-value', 'check-target-table'],
  'suspect-ref': ['confirm-target', 'pick-other-target', 'not-a-reference'],
  'decl-mismatch': ['fix-declaration', 'accept-inferred', 'ignore'],
  'encoding-outlier': ['convert-to-mainstream', 'keep-as-is'],
  'spec-ambiguous': ['pick-option', 'not-structural'],
  'locale-missing': ['fill-missing', 'ignore'],
} as const;

export type IssueType = keyof typeof ACTIONS;

export interface LintIssue {
  readonly type: IssueType;
  readonly severity: Severity;
  readonly message: string;
  readonly actions: readonly string[];
  readonly table?: string;
  readonly column?: string;
  /** From 1; `lines` has 5 at most. */
  readonly line?: number;
  readonly lines?: readonly number[];
  readonly count?: number;
  readonly value?: string;
  readonly back?: string;
  readonly spec?: string;
  readonly target?: string;
  readonly values?: readonly string[];
  readonly coverage?: number;
  readonly runnerUp?: { readonly table: string; readonly coverage: number };
  readonly declared?: string;
  readonly inferred?: string;
  readonly mainstream?: string;
  readonly files?: readonly { readonly file: string; readonly encoding: string }[];
  readonly options?: readonly Pick<SpecCandidate, 'name' | 'spec' | 'disc'>[];
  readonly missingCount?: number;
  readonly emptyCount?: number;
  readonly missingKeys?: readonly string[];
  readonly emptyKeys?: readonly string[];
}

const issue = (
  type: IssueType,
  severity: Severity,
  message: string,
  more: Partial<LintIssue> = {},
): LintIssue => ({ type, severity, message, actions: ACTIONS[type], ...more });

const MOST_LINES = 5;
const MOST_VALUES = 10;
const MOST_FILES = 30;
const MOST_KEYS = 20;
const LONGEST_VALUE = 120;
/** What is longer is no type, whatever row it stands in. */
const LONGEST_TYPE = 200;

// Values

export interface ColumnCheck {
  readonly table: string;
  readonly column: string;
  readonly spec: ColumnSpec;
  readonly values: readonly string[];
  readonly lineNumbers?: readonly number[];
  readonly confirmed: boolean;
  readonly compareMode?: string | null;
  /** Different wrong values after which the walk stops. */
  readonly limit?: number;
}

interface Fold {
  readonly back: string | null;
  count: number;
  readonly lines: number[];
}

export function checkColumnAgainstSpec({
  table,
  column,
  spec,
  values,
  lineNumbers = [],
  confirmed,
  compareMode,
  limit = 20,
}: ColumnCheck): LintIssue[] {
  const violations = new Map<string, Fold>();
  const mismatches = new Map<string, Fold>();
  const mode = compareMode ?? defaultCompareMode(spec);
  let stopped = false;
  for (const [at, value] of values.entries()) {
    const isKnown = violations.has(value) || mismatches.has(value);
    if (violations.size + mismatches.size >= limit && !isKnown) {
      stopped = true;
      break;
    }
    if (value.trim() === '' || (mode === 'numeric' && isNumberIn(spec, value))) continue;
    const result = roundTrip(spec, value, mode);
    if (result.ok || result.reason === 'serialize-failed') continue;
    const folds = result.reason === 'parse-failed' ? violations : mismatches;
    const fold = folds.get(value) ?? { back: result.back ?? null, count: 0, lines: [] };
    folds.set(value, fold);
    fold.count++;
    if (fold.lines.length < MOST_LINES && lineNumbers[at] !== undefined) fold.lines.push(lineNumbers[at]);
  }

  const name = specName(spec);
  const issueOf = (type: IssueType, severity: Severity, message: string, value: string, fold: Fold) => {
    const place = placeOf(fold, stopped);
    return issue(type, severity, place ? `${message}（${place}）` : message, {
      table,
      column,
      ...(fold.lines.length > 0 && { line: fold.lines[0]! }),
      lines: fold.lines,
      count: fold.count,
      value: value.length > LONGEST_VALUE ? `${value.slice(0, LONGEST_VALUE - 3)}…` : value,
      spec: name,
    });
  };
  return [
    ...[...violations].map(([value, fold]) =>
      issueOf('spec-violation', confirmed ? 'error' : 'warn', `不符合规格 ${name}`, value, fold),
    ),
    ...[...mismatches].map(([value, fold]) => {
      const message = `解析后回写不一致（原 "${value}" → "${fold.back}"）`;
      return { ...issueOf('roundtrip-mismatch', 'warn', message, value, fold), back: fold.back ?? '' };
    }),
  ];
}

/** Where the walk has stopped, there may be more. */
function placeOf({ lines, count }: Fold, stopped: boolean): string {
  const many = `${stopped ? '至少 ' : ''}${count} 处`;
  if (lines.length === 0) return count > 1 ? many : '';
  return count > lines.length ? `第 ${lines.join(', ')} 行等 ${many}` : `第 ${lines.join(', ')} 行`;
}

// Everything else

function checkReferences({ edges, suspects }: ReferenceGraph): LintIssue[] {
  const factsOf = (edge: ReferenceGraph['edges'][number]) => ({
    table: edge.fromTable,
    column: edge.fromColumn,
    target: edge.toTable,
    values: edge.dangling.slice(0, MOST_VALUES),
    coverage: edge.coverage,
  });
  return [
    ...edges
      .filter(({ dangling }) => dangling.length > 0)
      .map((edge) =>
        issue(
          'dangling-ref',
          sharesWord(edge.fromColumn, edge.toTable) ? 'error' : 'warn',
          `引用 ${edge.toTable} 时有 ${edge.total - edge.hit} 个 ID 不存在`,
          factsOf(edge),
        ),
      ),
    ...suspects.map((edge) => {
      const message = `疑似引用 ${edge.toTable}，覆盖率仅 ${(100 * edge.coverage).toFixed(1)}%`;
      return issue('suspect-ref', 'warn', message, {
        ...factsOf(edge),
        ...(edge.runnerUp && { runnerUp: edge.runnerUp }),
      });
    }),
  ];
}

function checkDeclaration({
  table,
  column,
  declaredType,
  inferredSpec,
  verdict,
}: {
  readonly table: string;
  readonly column: string;
  readonly declaredType: string;
  readonly inferredSpec: ColumnSpec | null;
  readonly verdict: Verdict;
}): LintIssue | null {
  const declared = declaredType.trim();
  if (declared === '' || declared.length > LONGEST_TYPE) return null;
  if (!inferredSpec || verdict === 'unknown' || verdict === 'tentative') return null;
  const saysStructure = /[[\]<>]|\(.*[:;].*\)/.test(declared);
  const hasStructure = ['list', 'tuple', 'pair'].includes(inferredSpec.k);
  if (saysStructure === hasStructure) return null;
  const inferred = specName(inferredSpec);
  const message = hasStructure
    ? `声明为标量 ${declared}，但数据有内部结构 ${inferred}`
    : `声明为结构 ${declared}，但数据看起来是单值`;
  return issue('decl-mismatch', 'info', message, { table, column, declared, inferred });
}

function checkEncodings(files: readonly { readonly file: string; readonly encoding: string }[]): LintIssue[] {
  const counts = new Map<string, number>();
  for (const { encoding } of files) counts.set(encoding, (counts.get(encoding) ?? 0) + 1);
  const [mainstream, most] = [...counts].reduce((best, each) => (each[1] > best[1] ? each : best), ['', 0]);
  const outliers = files.filter(({ encoding }) => encoding !== mainstream);
  if (files.length < 3 || most < files.length / 2 || outliers.length === 0) return [];
  const message = `${outliers.length} 个文件的编码与目录主流（${mainstream}）不一致`;
  const named = outliers.slice(0, MOST_FILES).map(({ file, encoding }) => ({ file, encoding }));
  return [issue('encoding-outlier', 'warn', message, { mainstream, files: named })];
}

function collectPending(columns: readonly Pick<ScanColumn, 'table' | 'column' | 'analysis'>[]): LintIssue[] {
  return columns.flatMap(({ table, column, analysis }) => {
    if (analysis?.verdict !== 'ambiguous' || !analysis.ambiguity) return [];
    const options = [analysis.ambiguity.a, analysis.ambiguity.b].map(({ name, spec, disc }) => ({
      name,
      spec,
      disc,
    }));
    const message = `两种解析方式区分力相同，需选择：${options.map(({ name }) => name).join(' 或 ')}`;
    return [issue('spec-ambiguous', 'pending', message, { table, column, options })];
  });
}

function checkLocales(locales: readonly LocaleTable[]): LintIssue[] {
  const filled = locales.filter(({ keys }) => keys.size > 0);
  if (filled.length < 2) return [];
  const union = new Set(filled.flatMap(({ keys }) => [...keys.keys()]));
  return filled.flatMap(({ file, keys }) => {
    const missing = [...union].filter((key) => !keys.has(key));
    const empty = [...keys].filter(([, text]) => text.trim() === '').map(([key]) => key);
    if (missing.length + empty.length === 0) return [];
    const message = `缺 ${missing.length} 条，空值 ${empty.length} 条（并集 ${union.size} 条）`;
    return issue('locale-missing', missing.length > 0 ? 'warn' : 'info', message, {
      table: file,
      missingCount: missing.length,
      emptyCount: empty.length,
      missingKeys: missing.slice(0, MOST_KEYS),
      emptyKeys: empty.slice(0, MOST_KEYS),
    });
  });
}

// The report

export interface LintScope {
  /** Tables that were read. */
  readonly files: number;
  readonly columns: number;
  readonly confirmedSpecs: number;
}

export interface LintReport {
  readonly issues: readonly LintIssue[];
  readonly bySeverity: Readonly<Record<string, number>>;
  readonly byType: Readonly<Record<string, number>>;
  /** Most issues first. */
  readonly byTable: readonly { readonly table: string; readonly count: number }[];
  readonly summary: string;
}

export function lintScan(scan: FolderTables): LintReport & { readonly scope: LintScope } {
  const places = new Map<string, number>();
  for (const { table, column } of scan.columns) {
    places.set(`${table}\n${column}`, (places.get(`${table}\n${column}`) ?? 0) + 1);
  }
  /** Two columns of one name are told apart by their place. */
  const labelled = scan.columns.map((each) => {
    const isAlone = places.get(`${each.table}\n${each.column}`) === 1;
    return isAlone ? each : { ...each, column: `${each.column}（第 ${each.colIndex + 1} 列）` };
  });

  const perColumn = labelled.flatMap((each) => {
    const { spec, analysis, confirmed } = each;
    if (each.negated || !spec) return [];
    // A structure that refuses nothing proves nothing.
    const found =
      analysis?.verdict === 'tentative' ? [] : checkColumnAgainstSpec({ ...each, spec, confirmed });
    const declaration =
      analysis &&
      checkDeclaration({ ...each, inferredSpec: analysis.defaultSpec, verdict: analysis.verdict });
    return declaration ? [...found, declaration] : found;
  });
  const report = buildReport([
    perColumn,
    checkReferences(scan.graph),
    checkEncodings(scan.tables),
    collectPending(labelled),
    checkLocales(collectLocales(scan.tables)),
  ]);
  const scope = {
    files: scan.tables.length,
    columns: scan.columns.length,
    confirmedSpecs: scan.columns.filter(({ confirmed }) => confirmed).length,
  };
  return { ...report, scope };
}

function buildReport(lists: readonly (readonly LintIssue[])[]): LintReport {
  const byName = new Intl.Collator('zh-CN').compare;
  const issues = lists
    .flat()
    .sort(
      (a, b) =>
        SEVERITIES.indexOf(a.severity) - SEVERITIES.indexOf(b.severity) ||
        byName(a.table ?? '', b.table ?? ''),
    );
  const countBy = (nameOf: (each: LintIssue) => string | undefined) => {
    const counts = new Map<string, number>();
    for (const each of issues) {
      const name = nameOf(each);
      if (name !== undefined) counts.set(name, (counts.get(name) ?? 0) + 1);
    }
    return counts;
  };
  const bySeverity = Object.fromEntries(countBy(({ severity }) => severity));
  const { error = 0, warn = 0, pending = 0 } = bySeverity;
  return {
    issues,
    bySeverity,
    byType: Object.fromEntries(countBy(({ type }) => type)),
    byTable: [...countBy(({ table }) => table)]
      .map(([table, count]) => ({ table, count }))
      .sort((a, b) => b.count - a.count),
    summary:
      error + warn + pending === 0 ? '未发现问题' : `${error} 个错误 · ${warn} 个可疑 · ${pending} 项待确认`,
  };
}

const TITLES: Readonly<Record<Severity, string>> = {
  error: '错误 —— 已确认规格下的确定问题',
  warn: '可疑 —— 需要看一眼',
  pending: '待确认 —— 不是错误，是需要拍板的决定',
  info: '提示',
};
const WIDTH = 52;
const MOST_PRINTED = { issues: 200, values: 8, tables: 15 };

export function renderReport(report: LintReport, scope: Partial<LintScope> = {}): string {
  const heading = (title: string) => [title, '-'.repeat(WIDTH)];
  const lines = ['配置表体检报告', '='.repeat(WIDTH), '', `结论：${report.summary}`, ''];
  const { files, columns, confirmedSpecs } = scope;
  if (files !== undefined || columns !== undefined) {
    lines.push(...heading('检查范围'));
    if (files !== undefined) lines.push(`  文件：${files} 个`);
    if (columns !== undefined) lines.push(`  列：${columns} 个`);
    if (confirmedSpecs !== undefined) {
      lines.push(`  已确认规格的列：${confirmedSpecs} 个（只有这些的违规算「错误」）`);
    }
    lines.push(
      '',
      ...heading('已知盲区（不在检查范围内）'),
      '  · 改后仍合语法的手误，如 0.3 写成 0.03',
      '  · 二进制表（.bytes）与代码中的引用',
      '  · 富文本标签、URL、转义混排内部的结构',
      '',
    );
  }
  for (const severity of SEVERITIES) {
    const group = report.issues.filter((each) => each.severity === severity);
    if (group.length === 0) continue;
    lines.push(...heading(`${TITLES[severity]}（${group.length}）`));
    lines.push(...group.slice(0, MOST_PRINTED.issues).flatMap(printed));
    const rest = group.length - MOST_PRINTED.issues;
    if (rest > 0) lines.push(`  …… 另有 ${rest} 条`);
    lines.push('');
  }
  if (report.byTable.length > 0) {
    lines.push(...heading('问题最多的表'));
    for (const { table, count } of report.byTable.slice(0, MOST_PRINTED.tables)) {
      lines.push(`  ${String(count).padStart(4)}  ${table}`);
    }
  }
  return lines.join('\n');
}

function printed({
  type,
  table,
  column,
  line,
  message,
  values = [],
  value,
  files = [],
}: LintIssue): string[] {
  const place = column ? `${table}.${column}` : (table ?? '');
  const text = [`  [${type}] ${place}${line === undefined ? '' : `  行${line}`}`, `      ${message}`];
  if (values.length > 0) text.push(`      涉及值：${values.slice(0, MOST_PRINTED.values).join(', ')}`);
  if (value) text.push(`      当前值：${value}`);
  for (const { file, encoding } of files) text.push(`      ${file}（${encoding}）`);
  return text;
}
