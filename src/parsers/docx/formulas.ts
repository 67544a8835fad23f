/**
 * The text of a Word document's formulas. What stands higher or lower there is raised or lowered, a fraction has a "/", and
 * what Word draws by itself, such as roots and brackets, stands there as characters.
 */

import type { TextSpan } from '../../core/book/document.ts';
import { attrOf, type Tag } from '../markup.ts';

/** An open element of a formula: a fraction, say, or the part above its line. */
interface Part {
  readonly name: string;
  /** Characters that stand for what Word draws, by the names of the properties that choose them. */
  readonly signs: Map<string, string>;
  /** How many parts have begun in it. */
  parts: number;
  /** The piece before its text, which may become a bracket. */
  readonly begin: number;
  /** Several numbers or names stand in it, which need brackets beside a sign. */
  isCompound: boolean;
  readonly span: Span | null;
}

interface Span {
  readonly kind: TextSpan['kind'];
  /** The pieces in it. */
  readonly from: number;
  to: number;
}

const STRUCTURES = 'f ssup ssub ssubsup spre rad nary d func acc bar limlow limupp m mr eqarr'.split(' ');
const RAISED: Readonly<Record<string, TextSpan['kind']>> = { sup: 'sup', deg: 'sup', sub: 'sub', lim: 'sub' };
const PARTS = new Set([...STRUCTURES, ...Object.keys(RAISED), 'num', 'den', 'e', 'fname']);
const SIGNS = new Set(['chr', 'begchr', 'endchr', 'sepchr', 'type', 'pos']);

const ALWAYS_COMPOUND = new Set(['f', 'nary', 'func', 'm', 'eqarr']);
const NEVER_COMPOUND = new Set(['d', 'rad', ...Object.keys(RAISED)]);
const SINGLE = /^[\p{L}\p{M}\p{N}.,'′]*$/u;

/** A number or a name, which needs no brackets beside a sign. */
export const isSingle = (text: string): boolean => SINGLE.test(text.trim());

export class FormulaText {
  readonly #pieces: string[] = [];
  /** An outer one before those in it. */
  readonly #spans: Span[] = [];
  readonly #open: Part[] = [];
  /** The name of a function was the last: it stands apart from another name and from a number. */
  #isBehindName = false;

  add(text: string, kinds: readonly TextSpan['kind'][] = []): void {
    if (!text) return;
    if (this.#isBehindName && /^[\p{L}\p{N}]/u.test(text)) this.#pieces.push(' ');
    this.#isBehindName = false;
    const to = this.#pieces.push(text);
    for (const kind of kinds) this.#spans.push({ kind, from: to - 1, to });
    const part = this.#open.at(-1);
    if (part && !isSingle(text)) part.isCompound = true;
  }

  /** A tag of the formula, by its name without the prefix. */
  take(name: string, { closing, selfClosing, attributes }: Tag): void {
    if (SIGNS.has(name) && !closing) this.#open.at(-1)?.signs.set(name, attrOf(attributes, 'm:val') ?? '');
    if (!PARTS.has(name)) return;
    if (!closing) this.#begin(name);
    if ((closing || selfClosing) && this.#open.at(-1)?.name === name) this.#end(this.#open.pop()!);
  }

  /** `write` answers the length of the text that has the piece. */
  writeTo(write: (piece: string) => number): readonly TextSpan[] {
    const ends = [write(''), ...this.#pieces.map(write)];
    return this.#spans.map(({ kind, from, to }) => ({ start: ends[from]!, end: ends[to]!, kind }));
  }

  #draw(sign: string): void {
    if (!sign) return;
    this.#pieces.push(sign);
    this.#isBehindName = false;
  }

  #begin(name: string): void {
    const around = this.#open.at(-1);
    if (around) {
      around.parts += 1;
      this.#draw(signBefore(name, around));
    }
    if (around?.name === 'func' && name === 'e') this.#isBehindName = true;
    const kind = around?.name === 'limupp' && name === 'lim' ? 'sup' : RAISED[name];
    const span = kind ? { kind, from: this.#pieces.length, to: this.#pieces.length } : null;
    if (span) this.#spans.push(span);
    const begin = this.#pieces.push('') - 1;
    this.#open.push({ name, signs: new Map(), parts: 0, begin, isCompound: false, span });
  }

  #end(part: Part): void {
    const { name, begin, span } = part;
    const around = this.#open.at(-1);
    const needsBrackets = name === 'num' || name === 'den' || (name === 'e' && around?.name === 'rad');
    if (needsBrackets && part.isCompound) {
      this.#pieces[begin] = '(';
      this.#pieces.push(')');
    }
    this.#draw(signBehind(part));
    if (span) span.to = this.#pieces.length;
    const isCompound = ALWAYS_COMPOUND.has(name) || (part.isCompound && !NEVER_COMPOUND.has(name));
    if (around && isCompound) around.isCompound = true;
  }
}

/** The sign before a part of this name, which is the last that has begun in the one around it. */
function signBefore(name: string, { name: around, signs, parts }: Part): string {
  const isFirst = parts === 1;
  switch (around) {
    case 'f':
      return isFirst ? '' : signs.get('type') === 'noBar' ? ' ' : '/';
    case 'rad':
      return name === 'e' ? '√' : '';
    case 'nary':
      return isFirst ? (signs.get('chr') ?? '∫') : '';
    case 'd':
      return isFirst ? (signs.get('begchr') ?? '(') : (signs.get('sepchr') ?? '|');
    case 'mr':
      return isFirst ? '' : ' ';
    case 'm':
    case 'eqarr':
      return isFirst ? '' : '; ';
    default:
      return '';
  }
}

/** Accents stand on the character before them. */
function signBehind({ name, signs }: Part): string {
  if (name === 'd') return signs.get('endchr') ?? ')';
  if (name === 'acc') return signs.get('chr') ?? '\u0302';
  if (name === 'bar') return signs.get('pos') === 'top' ? '\u0305' : '\u0332';
  return '';
}
