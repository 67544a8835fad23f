/**
 * How the values of a column may be built: every structure that its separators and types allow, ranked by how well it tells
 * values from slips of the hand. The first one is a default; a person can always choose another.
 */

import { type Forms, formsOf } from './forms.ts';
import {
  type AtomType,
  type ColumnSpec,
  complexity,
  isAtom,
  isTrivial,
  parseBy,
  shapeSig,
  specName,
} from './grammar.ts';
import { generateMutants } from './mutants.ts';
import { holdsSeparator, isAnalysable } from './separators.ts';

/** Values that must hold a character for it to be a separator: a count, since few values may have more than one part. */
const SEPARATOR_MIN_COUNT = 2;
const SEPARATOR_MAX_CANDIDATES = 6;
/** The share of a column's values that a grammar must read. */
const FIT_GATE = 0.98;
/** Two structures that tell mistakes from values about equally well are a question to the person. */
const AMBIGUITY_MARGIN = 0.02;

export interface SeparatorObservation {
  readonly ch: string;
  /** Values that hold it. */
  readonly count: number;
  readonly ratio: number;
}

export interface SpecScore {
  /** The share of the values that it reads. */
  readonly fit: number;
  /** The share of the slips that it refuses; 0 when it doesn't pass. */
  readonly disc: number;
  readonly passed: boolean;
}

export interface SpecCandidate extends SpecScore {
  readonly spec: ColumnSpec;
  readonly name: string;
  readonly shape: string;
  readonly trivial: boolean;
  readonly structural: boolean;
  readonly cx: number;
}

export type Verdict = 'confident' | 'ambiguous' | 'tentative' | 'unknown';

export interface ColumnAnalysis {
  /** Structures, one of each shape. */
  readonly recommended: readonly SpecCandidate[];
  /** All that read the column. */
  readonly compatible: readonly SpecCandidate[];
  readonly all: readonly SpecCandidate[];
  readonly verdict: Verdict;
  /** Two structures between which only a person can decide. */
  readonly ambiguity: { readonly a: SpecCandidate; readonly b: SpecCandidate } | null;
  readonly defaultSpec: ColumnSpec;
  /** The best type for a whole cell; absent when there was nothing to look at. */
  readonly atomFallback?: SpecCandidate | null;
}

const RAW: ColumnSpec = { k: 'raw' };
const MOST_TUPLE_PARTS = { alone: 6, inList: 4 };

const analysable = (values: readonly string[]) => values.filter(isAnalysable).map((value) => value.trim());

export function observeSeparators(values: readonly string[]): SeparatorObservation[] {
  const texts = analysable(values);
  const counts = new Map<string, number>();
  for (const text of texts.filter(holdsSeparator)) {
    for (const ch of new Set(text)) counts.set(ch, (counts.get(ch) ?? 0) + 1);
  }
  return [...counts]
    .filter(([ch, count]) => count >= SEPARATOR_MIN_COUNT && ch.length === 1 && holdsSeparator(ch))
    .sort(([, a], [, b]) => b - a)
    .slice(0, SEPARATOR_MAX_CANDIDATES)
    .map(([ch, count]) => ({ ch, count, ratio: count / texts.length }));
}

/** The types that every token has, the most particular first. */
function observeLeafTypes(tokens: readonly string[]): AtomType[] {
  const filled = tokens.map((token) => token.trim()).filter((token) => token !== '');
  const types = (['int', 'float', 'uuid', 'bool'] as const).filter(
    (type) => filled.length > 0 && filled.every((token) => isAtom(type, token)),
  );
  return [...types, 'string'];
}

const atom = (t: AtomType): ColumnSpec => ({ k: 'atom', t });

/** All that the types and separators of a column allow, the same structure perhaps more than once. */
function* candidatesOf(
  texts: readonly string[],
  forms: readonly string[],
  separators: readonly string[],
): Generator<ColumnSpec> {
  yield* observeLeafTypes(forms).map(atom);
  const isMostly = (form: RegExp) => texts.filter((text) => form.test(text)).length > texts.length / 2;
  if (isMostly(/^[A-Za-z0-9+/]{16,}={0,2}$/)) {
    yield { k: 'decode', codec: 'base64', inner: { k: 'decode', codec: 'json' } };
    yield { k: 'decode', codec: 'base64' };
  }
  if (isMostly(/^[[{]/)) yield { k: 'decode', codec: 'json' };

  for (const outer of separators) {
    const parts = partsOf(forms, outer);
    const types = observeLeafTypes(parts);
    for (const type of types) yield { k: 'list', sep: outer, item: atom(type) };
    yield* tuplesOf(forms, outer, MOST_TUPLE_PARTS.alone, types);
    for (const inner of separators) {
      if (inner !== outer) yield* listsOf(parts, outer, inner, separators);
    }
  }
  yield RAW;
}

/** Each different part once: what is asked of them is whether some or all are so. */
const partsOf = (texts: readonly string[], sep: string) => [
  ...new Set(texts.flatMap((text) => text.split(sep))),
];

/** Tuples, where every text that is divided has the same number of parts. */
function* tuplesOf(
  texts: readonly string[],
  sep: string,
  mostParts: number,
  types: readonly AtomType[],
): Generator<ColumnSpec> {
  const counts = new Set(texts.map((text) => text.split(sep).length).filter((count) => count > 1));
  const [count = 0] = counts;
  if (counts.size !== 1 || count > mostParts) return;
  for (const type of types) yield { k: 'tuple', sep, items: new Array(count).fill(atom(type)) };
}

/** Lists whose items are divided once more. */
function* listsOf(
  parts: readonly string[],
  outer: string,
  inner: string,
  separators: readonly string[],
): Generator<ColumnSpec> {
  const list = (item: ColumnSpec): ColumnSpec => ({ k: 'list', sep: outer, item });
  const isDivided = parts.some((part) => part.includes(inner));
  if (isDivided) {
    const { keys, values } = pairTypes(parts, inner);
    for (const key of keys) {
      for (const val of values) yield list({ k: 'pair', sep: inner, key: atom(key), val: atom(val) });
    }
  }
  const leaves = partsOf(parts, inner);
  const types = observeLeafTypes(leaves);
  for (const type of types) yield list({ k: 'list', sep: inner, item: atom(type) });
  if (isDivided)
    for (const tuple of tuplesOf(parts, inner, MOST_TUPLE_PARTS.inList, types)) yield list(tuple);

  for (const innermost of separators) {
    if (innermost === outer || innermost === inner) continue;
    if (!leaves.some((leaf) => leaf.includes(innermost))) continue;
    const { keys, values } = pairTypes(leaves, innermost);
    const pair: ColumnSpec = { k: 'pair', sep: innermost, key: atom(keys[0]!), val: atom(values[0]!) };
    yield list({ k: 'list', sep: inner, item: pair });
  }
}

function pairTypes(parts: readonly string[], sep: string) {
  const split = parts.map((part) => part.split(sep));
  return {
    keys: observeLeafTypes(split.map(([key]) => key!)),
    values: observeLeafTypes(split.flatMap(([, value]) => value ?? [])),
  };
}

/** How many of the texts a spec reads. What it decodes is read as it stands, anything else by its form. */
function countRead(spec: ColumnSpec, texts: readonly string[], forms: Forms): number {
  if (spec.k === 'decode') return texts.filter((text) => parseBy(spec, text).ok).length;
  let read = 0;
  for (const [form, count] of forms) if (parseBy(spec, form).ok) read += count;
  return read;
}

function candidateOf(spec: ColumnSpec, name: string, scored: SpecScore): SpecCandidate {
  return {
    spec,
    name,
    shape: shapeSig(spec),
    trivial: isTrivial(spec),
    structural: spec.k !== 'atom' && spec.k !== 'raw',
    cx: complexity(spec),
    ...scored,
  };
}

function scoreAll(texts: readonly string[]): SpecCandidate[] {
  const separators = observeSeparators(texts).map(({ ch }) => ch);
  const forms = formsOf(texts, separators);
  const mutants = generateMutants(texts);
  const slips = formsOf(mutants, separators);
  const candidates = new Map<string, SpecCandidate>();
  for (const spec of candidatesOf(texts, [...forms.keys()], separators)) {
    const name = specName(spec);
    if (candidates.has(name)) continue;
    const fit = countRead(spec, texts, forms) / texts.length;
    const passed = fit >= FIT_GATE;
    const tells = passed && mutants.length > 0 && !isTrivial(spec);
    const disc = tells ? 1 - countRead(spec, mutants, slips) / mutants.length : 0;
    candidates.set(name, candidateOf(spec, name, { fit, disc, passed }));
  }
  return [...candidates.values()];
}

export function analyseColumn(values: readonly string[]): ColumnAnalysis {
  const texts = analysable(values);
  if (texts.length === 0) {
    return {
      recommended: [],
      compatible: [],
      all: [candidateOf(RAW, 'raw', { fit: 1, disc: 0, passed: true })],
      verdict: 'unknown',
      ambiguity: null,
      defaultSpec: RAW,
    };
  }

  const all = scoreAll(texts).sort(
    (a, b) => Number(b.passed) - Number(a.passed) || b.disc - a.disc || a.cx - b.cx,
  );
  const compatible = all.filter(({ passed }) => passed);
  const structures = compatible.filter(({ structural }) => structural);
  const recommended = structures.filter(
    ({ shape }, at) => structures.findIndex((each) => each.shape === shape) === at,
  );

  const [a, b] = recommended;
  const atomFallback = compatible.find(({ spec, trivial }) => spec.k === 'atom' && !trivial) ?? null;
  const isOpen = a && b && b.disc > 0 && a.disc - b.disc < AMBIGUITY_MARGIN;
  return {
    recommended,
    compatible,
    all,
    verdict: !a ? 'unknown' : isOpen ? 'ambiguous' : a.disc > 0 ? 'confident' : 'tentative',
    ambiguity: isOpen ? { a, b } : null,
    defaultSpec: (a ?? atomFallback)?.spec ?? RAW,
    atomFallback,
  };
}

export interface AnalysedColumn {
  readonly file: string;
  readonly col: string;
  readonly analysis: ColumnAnalysis;
}

export interface ColumnGroup<Column extends AnalysedColumn> {
  readonly key: string;
  readonly specName: string;
  readonly verdict: Verdict;
  readonly members: readonly Column[];
}

/** Columns that are asked about together: the same verdict on the same structure. */
export function groupColumns<Column extends AnalysedColumn>(
  columns: readonly Column[],
): ColumnGroup<Column>[] {
  const groups = new Map<string, Column[]>();
  for (const column of columns) {
    const key = `${column.analysis.verdict}::${specName(column.analysis.defaultSpec)}`;
    groups.set(key, [...(groups.get(key) ?? []), column]);
  }
  return [...groups]
    .map(([key, members]) => {
      const { verdict, defaultSpec } = members[0]!.analysis;
      return { key, specName: specName(defaultSpec), verdict, members };
    })
    .sort((a, b) => b.members.length - a.members.length);
}
