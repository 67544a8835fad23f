/**
 * The inner syntax of cells, as data: a `ColumnSpec` says how a column's values are built of lists, pairs and atoms. One
 * interpreter reads and writes them. That a value can't be read is an ordinary answer and never an exception.
 */

import { CODECS, type CodecName } from './encoded-cells.ts';

const ATOM_TYPES = ['int', 'float', 'bool', 'uuid', 'string'] as const;
export type AtomType = (typeof ATOM_TYPES)[number];

export type ColumnSpec =
  | { readonly k: 'atom'; readonly t: AtomType }
  | { readonly k: 'list'; readonly sep: string; readonly item: ColumnSpec }
  | { readonly k: 'tuple'; readonly sep: string; readonly items: readonly ColumnSpec[] }
  | { readonly k: 'pair'; readonly sep: string; readonly key: ColumnSpec; readonly val: ColumnSpec }
  | { readonly k: 'decode'; readonly codec: CodecName; readonly inner?: ColumnSpec | null }
  /** A person's word that there is nothing to read. */
  | { readonly k: 'raw' };

export type Parsed = { readonly ok: true; readonly v: unknown } | { readonly ok: false };

/** A pair's value. */
export interface PairValue {
  readonly k: unknown;
  readonly v: unknown;
}

const BOOLEANS = /^\s*([Tt]rue|TRUE|[Ff]alse|FALSE)\s*$/;

const ATOMS: Readonly<Record<AtomType, { readonly form: RegExp; readonly read: (text: string) => unknown }>> =
  {
    int: { form: /^\s*-?\d+\s*$/, read: Number },
    float: { form: /^\s*-?(?:\d+(?:\.\d+)?|\.\d+)\s*$/, read: Number },
    bool: { form: BOOLEANS, read: (text) => text.trim().toLowerCase() === 'true' },
    uuid: { form: /^\s*[0-9a-fA-F]{32}\s*$/, read: (text) => text },
    string: { form: /^/, read: (text) => text },
  };

export const isAtom = (type: AtomType, text: string) => ATOMS[type].form.test(text);
export const looksBoolean = (text: string) => isAtom('bool', text);

// Specs themselves

export type SpecCheck = { readonly ok: true } | { readonly ok: false; readonly reason: string };

const FINE: SpecCheck = { ok: true };

/** Specs come from files that people write by hand. */
export function validateSpec(spec: unknown): SpecCheck {
  const refuse = (reason: string): SpecCheck => ({ ok: false, reason });
  if (typeof spec !== 'object' || spec === null) return refuse('规格必须是对象');
  const fields = spec as Readonly<Record<string, unknown>>;
  const { k, t, sep, codec, inner } = fields;
  const allOf = (specs: readonly unknown[]) => specs.map(validateSpec).find(({ ok }) => !ok) ?? FINE;
  const isSeparated = k === 'list' || k === 'tuple' || k === 'pair';
  if (isSeparated && (typeof sep !== 'string' || sep === '')) return refuse(`${k} 缺少 sep`);
  switch (k) {
    case 'raw':
      return FINE;
    case 'atom':
      return ATOM_TYPES.includes(t as AtomType) ? FINE : refuse(`未知原子类型 ${t}`);
    case 'list':
      return validateSpec(fields.item);
    case 'tuple':
      return Array.isArray(fields.items) && fields.items.length >= 2
        ? allOf(fields.items)
        : refuse('tuple 至少要有 2 项');
    case 'pair':
      return allOf([fields.key, fields.val]);
    case 'decode':
      if (typeof codec !== 'string' || !Object.hasOwn(CODECS, codec)) return refuse(`未知 codec ${codec}`);
      return inner == null ? FINE : validateSpec(inner);
    default:
      return refuse(`未知原语 ${k}`);
  }
}

/** A spec as people read it, and what it is known by: "list(;)<pair(|)<int,float>>". */
export function specName(spec: ColumnSpec | null): string {
  switch (spec?.k) {
    case undefined:
      return '-';
    case 'raw':
      return 'raw';
    case 'atom':
      return spec.t;
    case 'list':
      return `list(${spec.sep})<${specName(spec.item)}>`;
    case 'pair':
      return `pair(${spec.sep})<${specName(spec.key)},${specName(spec.val)}>`;
    case 'tuple': {
      const names = spec.items.map(specName);
      const isUniform = names.every((name) => name === names[0]);
      return `tuple(${spec.sep})[${isUniform ? `${names[0]}×${names.length}` : names.join()}]`;
    }
    case 'decode':
      return `decode(${spec.codec})${spec.inner ? `<${specName(spec.inner)}>` : ''}`;
  }
}

/** What two specs have in common that differ only in separators and types. */
export function shapeSig(spec: ColumnSpec | null | undefined): string {
  switch (spec?.k) {
    case undefined:
      return '';
    case 'list':
      return `list>${shapeSig(spec.item)}`;
    case 'tuple':
      return `tuple${spec.items.length}`;
    case 'decode':
      return `decode>${spec.inner ? shapeSig(spec.inner) : 'raw'}`;
    case 'raw':
    case 'atom':
    case 'pair':
      return spec.k;
  }
}

/** How many parts it has: of two that do the same, the simpler one is meant. */
export function complexity(spec: ColumnSpec | null | undefined): number {
  switch (spec?.k) {
    case undefined:
      return 0;
    case 'list':
      return 1 + complexity(spec.item);
    case 'pair':
      return 1 + complexity(spec.key) + complexity(spec.val);
    case 'tuple':
      return spec.items.reduce((sum, item) => sum + complexity(item), 1);
    case 'decode':
      return 1 + complexity(spec.inner);
    default:
      return 1;
  }
}

/** It fits every text, so it says nothing. */
export function isTrivial(spec: ColumnSpec | null): boolean {
  return !spec || spec.k === 'raw' || (spec.k === 'atom' && spec.t === 'string');
}

// Reading and writing

/** Stands for a text that doesn't fit. */
const UNREADABLE = Symbol('unreadable');

/** The value of a text, or `UNREADABLE`. */
function read(spec: ColumnSpec, text: string): unknown {
  switch (spec.k) {
    case 'raw':
      return { _raw: text };
    case 'atom': {
      const atom = ATOMS[spec.t];
      return atom?.form.test(text) ? atom.read(text) : UNREADABLE;
    }
    case 'list':
      return text === '' ? [] : readAll(text.split(spec.sep), () => spec.item);
    case 'tuple': {
      const parts = text.split(spec.sep);
      return parts.length === spec.items.length ? readAll(parts, (i) => spec.items[i]!) : UNREADABLE;
    }
    case 'pair': {
      const at = text.indexOf(spec.sep);
      if (at < 0) return UNREADABLE;
      const k = read(spec.key, text.slice(0, at));
      const v = k === UNREADABLE ? k : read(spec.val, text.slice(at + spec.sep.length));
      return v === UNREADABLE ? v : { k, v };
    }
    case 'decode': {
      const decoded = CODECS[spec.codec]?.decode(text) ?? null;
      if (decoded === null) return UNREADABLE;
      return spec.inner && typeof decoded === 'string' ? read(spec.inner, decoded) : decoded;
    }
    default:
      return UNREADABLE;
  }
}

function readAll(parts: readonly string[], specOf: (index: number) => ColumnSpec): unknown {
  const values: unknown[] = [];
  for (let i = 0; i < parts.length; i++) {
    const value = read(specOf(i), parts[i]!);
    if (value === UNREADABLE) return UNREADABLE;
    values.push(value);
  }
  return values;
}

export function parseBy(spec: ColumnSpec, text: string): Parsed {
  const v = read(spec, text);
  return v === UNREADABLE ? { ok: false } : { ok: true, v };
}

/** The text of a value, or null where the spec can't write it. */
export function serializeBy(spec: ColumnSpec | null, value: unknown): string | null {
  try {
    return spec && write(spec, value);
  } catch {
    return null;
  }
}

function write(spec: ColumnSpec, value: unknown): string | null {
  switch (spec.k) {
    case 'raw':
      return typeof value === 'object' && value !== null && '_raw' in value ? String(value._raw) : null;
    case 'atom':
      // In the shortest form that reads back as the same number.
      return spec.t === 'bool' ? String(value === true) : String(value);
    case 'list':
      return Array.isArray(value)
        ? join(
            value.map((item) => write(spec.item, item)),
            spec.sep,
          )
        : null;
    case 'tuple':
      return Array.isArray(value) && value.length === spec.items.length
        ? join(
            value.map((item, i) => write(spec.items[i]!, item)),
            spec.sep,
          )
        : null;
    case 'pair': {
      if (typeof value !== 'object' || value === null) return null;
      const { k, v } = value as PairValue;
      return join([write(spec.key, k), write(spec.val, v)], spec.sep);
    }
    case 'decode': {
      const codec = CODECS[spec.codec];
      // What decoding made a structure of is JSON; only a text can have been read on by the inner spec.
      const isText = typeof value === 'string';
      const text = isText ? (spec.inner ? write(spec.inner, value) : value) : CODECS.json.encode(value);
      if (text === null || !codec) return null;
      return spec.codec === 'json' ? text : codec.encode(text);
    }
    default:
      return null;
  }
}

function join(parts: readonly (string | null)[], separator: string): string | null {
  return parts.includes(null) ? null : parts.join(separator);
}
