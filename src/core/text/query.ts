/**
 * The one definition of what a query is and what matches it. Search, filter, highlights, extraction and
 * replacement all take their verdict from here, so a count and the marks on screen never disagree. Every
 * operation works on one decoded line, which never holds a line feed but may end with a carriage return.
 */

import { isSelfSync } from './encodings.ts';

/** "plain" takes the text literally, "regex" as an expression in ECMA-262 syntax. */
const MATCH_MODES = ['plain', 'regex'] as const;

export type MatchMode = (typeof MATCH_MODES)[number];

/** Bounds the marks of one long line, and its hits where an expression finds them. Replacing has no such bound. */
export const MAX_MATCHES_PER_LINE = 1000;

/** The only form in which a query travels and is stored. */
export interface QuerySpec {
  readonly text: string;
  readonly mode: MatchMode;
  readonly ignoreCase: boolean;
}

/** A query as it arrives: fields may be absent or of any type; a bare string is a plain, case-sensitive query. */
export type QueryLike = string | { readonly [field in keyof QuerySpec]?: unknown } | null | undefined;

export interface CompiledQuery extends QuerySpec {
  /** The text isn't empty and the expression, where one is needed, compiled. */
  readonly ok: boolean;
  readonly empty: boolean;
  /** "bytes": a literal that may also be searched for in the raw bytes of the file. */
  readonly kind: 'bytes' | 'regex';
  /** Present when `ok` and `kind` is "regex". */
  readonly regex?: RegExp;
  /** The expression compiler's message. */
  readonly error?: string;
}

/** Indices into the line in UTF-16 code units, `end` exclusive. */
export interface LineMatch {
  readonly start: number;
  readonly end: number;
  /** The texts of the expression's groups; undefined for one that took no part in the match. */
  readonly groups: readonly (string | undefined)[];
}

export interface LineReplacement {
  readonly text: string;
  readonly count: number;
}

export interface QueryValidity {
  readonly state: 'empty' | 'ok' | 'error';
  readonly message: string;
}

const NO_GROUPS: readonly string[] = [];

/** Nothing is inferred from the text: what looks like an expression stays plain unless the mode says otherwise. */
export function normalizeQuery(query: QueryLike): QuerySpec {
  const { text, mode, ignoreCase } = typeof query === 'string' ? { text: query } : (query ?? {});
  return {
    text: typeof text === 'string' ? text : '',
    mode: mode === 'regex' ? 'regex' : 'plain',
    ignoreCase: ignoreCase === true,
  };
}

export function escapeRegExp(text: string): string {
  return text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
}

/** The expression for a literal text whose ordinary blanks find wide ones as well, several in a row, and the end of a line. */
export function withAnyBlanks(text: string): string {
  return escapeRegExp(text).replace(/ +/g, ({ length }) => `\\s{${length},}`);
}

/**
 * Compiles a query once for all lines of a request; never throws, since a half-typed expression is the normal
 * state while a person types. `encoding` is that of the file to be scanned; on decoded text leave it out.
 */
export function compileQuery(query: QueryLike, encoding?: string): CompiledQuery {
  const spec = normalizeQuery(query);
  if (spec.text === '') return { ...spec, ok: false, empty: true, kind: 'bytes' };
  if (spec.mode === 'plain' && !spec.ignoreCase && isSelfSync(encoding)) {
    return { ...spec, ok: true, empty: false, kind: 'bytes' };
  }
  const pattern = spec.mode === 'regex' ? spec.text : escapeRegExp(spec.text);
  try {
    const regex = new RegExp(pattern, spec.ignoreCase ? 'gi' : 'g');
    return { ...spec, ok: true, empty: false, kind: 'regex', regex };
  } catch (error) {
    return { ...spec, ok: false, empty: false, kind: 'regex', error: (error as Error).message };
  }
}

/** The matches of a line in order, not overlapping, from the one of number `first` on. An empty line has none, whatever the query. */
export function findMatches(
  line: string,
  compiled: CompiledQuery,
  limit = MAX_MATCHES_PER_LINE,
  first = 0,
): LineMatch[] {
  if (!compiled.ok || line === '') return [];
  return compiled.regex
    ? matchesOfExpression(line, compiled.regex, limit, first)
    : matchesOfText(line, compiled.text, limit, first);
}

function matchesOfText(line: string, text: string, limit: number, first: number): LineMatch[] {
  const matches: LineMatch[] = [];
  let start = line.indexOf(text);
  for (let ordinal = 0; start >= 0 && matches.length < limit; ordinal++) {
    const end = start + text.length;
    if (ordinal >= first) matches.push({ start, end, groups: NO_GROUPS });
    start = line.indexOf(text, end);
  }
  return matches;
}

function matchesOfExpression(line: string, regex: RegExp, limit: number, first: number): LineMatch[] {
  const matches: LineMatch[] = [];
  regex.lastIndex = 0;
  for (let ordinal = 0; matches.length < limit; ordinal++) {
    const match = regex.exec(line);
    if (!match) break;
    const end = match.index + match[0].length;
    const groups = match.length > 1 ? match.slice(1) : NO_GROUPS;
    if (ordinal >= first) matches.push({ start: match.index, end, groups });
    // An expression that matches nothing would find the same empty match for ever.
    if (end === match.index) regex.lastIndex = end + 1;
  }
  return matches;
}

/** Whether a line has a match. Unlike `findMatches` it asks the expression about an empty line too ("^$"). */
export function testLine(line: string, compiled: CompiledQuery): boolean {
  if (!compiled.ok) return false;
  if (!compiled.regex) return line.includes(compiled.text);
  compiled.regex.lastIndex = 0;
  return compiled.regex.test(line);
}

/** What replaces one match. Only an expression's template has references; a wrong one stays visible as typed. */
export function expandReplacement(
  template: string,
  match: { readonly text: string; readonly groups: readonly (string | undefined)[] },
  compiled: CompiledQuery,
): string {
  if (compiled.mode === 'plain' || !template.includes('$')) return template;
  return template.replace(/\$([$&]|\d\d?)/g, (token, reference: string) => {
    if (reference === '$') return '$';
    if (reference === '&') return match.text;
    const group = Number(reference);
    return group >= 1 && group <= match.groups.length ? (match.groups[group - 1] ?? '') : token;
  });
}

/** Replaces and counts every match of a line, however many there are. */
export function replaceInLine(line: string, compiled: CompiledQuery, template: string): LineReplacement {
  if (!compiled.ok || line === '') return { text: line, count: 0 };
  if (!compiled.regex) {
    const pieces = line.split(compiled.text);
    return { text: pieces.join(template), count: pieces.length - 1 };
  }
  let count = 0;
  const text = line.replace(compiled.regex, (matched: string, ...rest: unknown[]) => {
    count++;
    // The groups stand before the match's position, the only number among the arguments.
    const groups = rest.slice(
      0,
      rest.findIndex((argument) => typeof argument === 'number'),
    ) as (string | undefined)[];
    return expandReplacement(template, { text: matched, groups }, compiled);
  });
  return { text, count };
}

/** The query as shown to people. */
export function describeQuery(query: QueryLike): string {
  const { text, mode, ignoreCase } = normalizeQuery(query);
  const tags = [mode === 'regex' ? '正则' : '', ignoreCase ? '忽略大小写' : ''].filter(Boolean);
  return tags.length > 0 ? `${text}（${tags.join(' · ')}）` : text;
}

/** What to show beside a search field. An empty one has no error yet. */
export function validateQuery(query: QueryLike): QueryValidity {
  const compiled = compileQuery(query);
  if (compiled.empty) return { state: 'empty', message: '' };
  return compiled.ok
    ? { state: 'ok', message: '' }
    : { state: 'error', message: `正则有误：${compiled.error}` };
}
