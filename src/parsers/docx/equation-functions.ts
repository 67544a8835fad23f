/**
 * What the functions in the code of an EQ field draw. Signs over each other read as the sign, and words as they follow each
 * other; all else is a formula.
 */

import {
  accented,
  atLevel,
  bracketed,
  fraction,
  lineOf,
  type Piece,
  root,
  summed,
  textPiece,
} from './linear-formula.ts';

/** A function with its arguments, or a bracket, which has one argument and no name. */
export interface Call {
  readonly name: string;
  readonly options: string;
  readonly lines: Piece[][];
}

interface Arguments {
  readonly texts: readonly string[];
  readonly lines: readonly (readonly Piece[])[];
  readonly options: string;
  /** The function in which this one stands. */
  readonly around: string;
}

const whole = (text: string): Piece => ({ text, kind: 'whole' });
const chain = (text: string): Piece => ({ text, kind: 'chain' });

/** What the notation has nothing for stays as the code says it. */
export function drawn({ name, options, lines }: Call, around: string): Piece {
  if (!name) return whole(`(${lineOf(lines[0]!)})`);
  const seen = lines.map(trimmed);
  const texts = seen.map((line) => lineOf(line));
  const piece = FUNCTIONS[name]?.({ texts, lines: seen, options, around });
  return piece ?? whole(`\\${name}${options}(${texts.join(',')})`);
}

/** Without the blanks around it. */
export function trimmed(pieces: readonly Piece[]): readonly Piece[] {
  const isSeen = ({ text }: Piece) => text.trim() !== '';
  const [first, last] = [pieces.findIndex(isSeen), pieces.findLastIndex(isSeen)];
  return pieces.slice(Math.max(0, first), last + 1).map(({ text, ...piece }, at) => {
    const behind = at === 0 ? text.trimStart() : text;
    return { ...piece, text: at === last - first ? behind.trimEnd() : behind };
  });
}

/** A line to write on. */
const EMPTY_LINE = '____';

const FUNCTIONS: Readonly<Record<string, (call: Arguments) => Piece | null>> = {
  a: arrayOf,
  b: bracketsOf,
  d: ({ texts, options }) => textPiece(/\\li/i.test(options) ? EMPTY_LINE : texts.join('')),
  f: ({ texts }) => (texts.length === 2 ? chain(fraction(texts[0]!, texts[1]!)) : null),
  i: sumOf,
  l: ({ texts }) => textPiece(texts.join(',')),
  o: overlaid,
  r: ({ texts }) => (texts.length < 3 ? chain(root(texts.at(-1)!, texts.at(-2))) : null),
  s({ texts, options }) {
    const within = texts.join('; ');
    return { text: atLevel(/\\do/i.test(options) ? '_' : '^', within), kind: 'raised', within };
  },
  x: boxed,
};

/** Letters, numbers and signs of a formula. */
const CALCULATED =
  /^[\p{Script=Latin}\p{Script=Greek}\p{Nd}\p{Sm}\p{Pd}\s.,;:'′¯ˆ˜˙*·°%/\\^_(){}[\]（）【】]*$/u;
const RELATION = /[=＝<＜>＞≤≥≠≈√^_]/;
const NAME = /[\p{L}\p{Nd}]/u;

const isFormula = (texts: readonly string[]): boolean =>
  texts.every((text) => CALCULATED.test(text)) || texts.some((text) => RELATION.test(text));

function arrayOf({ texts, lines, options, around }: Arguments): Piece {
  if (around !== 'b' && !isFormula(texts)) return whole(texts.join(''));
  const columns = Math.max(1, Number(/\\co *(\d+)/i.exec(options)?.[1] ?? 1));
  const cells = texts.map((text, at) =>
    /[,;] |；/.test(text) || lines[at]!.at(-1)?.kind === 'begun' ? `(${text})` : text,
  );
  const rows = Array.from({ length: Math.ceil(cells.length / columns) }, (_, row) =>
    cells.slice(row * columns, (row + 1) * columns).join(', '),
  );
  // Chinese equations above others end with a comma themselves.
  const text = rows.reduce((above, row) =>
    above.endsWith('，') ? `${above.slice(0, -1)}；${row}` : `${above}; ${row}`,
  );
  return { text, kind: cells.length > 1 ? 'row' : 'text' };
}

const CLOSING: Readonly<Record<string, string>> = { '(': ')', '[': ']', '{': '}', '<': '>' };

function bracketsOf({ texts, options }: Arguments): Piece {
  const signs = new Map(
    Array.from(options.matchAll(/\\([lrb])c *\\(.)/gi), ([, side, sign]) => [side!.toLowerCase(), sign!]),
  );
  const both = signs.get('b') ?? (signs.size > 0 ? '' : '(');
  const left = (signs.get('l') ?? both).trim();
  const right = (signs.get('r') ?? CLOSING[both] ?? both).trim();
  const kind = right ? (left ? 'whole' : 'row') : left ? 'begun' : 'text';
  return { text: `${left}${texts.join(',')}${right}`, kind };
}

function sumOf({ texts, options }: Arguments): Piece | null {
  const [from, to, text, ...more] = texts;
  if (text === undefined || more.length > 0) return null;
  const [, own] = /\\[fv]c *\\(.)/i.exec(options) ?? [];
  const sign = own ?? (/\\su/i.test(options) ? '∑' : /\\pr/i.test(options) ? '∏' : '∫');
  return chain(summed(sign, from!, to!, text));
}

const OVERLINE = '¯';

function boxed({ texts, options }: Arguments): Piece {
  const text = texts.join(',');
  if (!isFormula(texts)) return whole(text);
  const sides = new Set(options.toLowerCase().match(/to|bo|le|ri/g));
  if (sides.size === 1 && sides.has('to')) return accented(text, OVERLINE);
  return whole(sides.size === 2 && sides.has('le') && sides.has('ri') ? `|${text}|` : `【${text}】`);
}

/** Signs that read as an operator behind a letter, by what they are above one. */
const ACCENTS = new Map(
  ['-－−–—―ˉ¯', '→→', '^∧ˆ', '~～˜', '.·•˙'].flatMap((signs) => {
    const accent = signs.slice(-1);
    return Array.from(signs, (sign) => [sign, accent] as const);
  }),
);

/** An argument that may stand higher or lower than the others: then `level` is "^" or "_". */
interface Layer {
  readonly text: string;
  readonly level: string;
}

type Layers = readonly Layer[];

function overlaid({ lines, options }: Arguments): Piece | null {
  const layers = lines.map((line): Layer => {
    const [piece] = line;
    const isLevel = line.length === 1 && piece?.within !== undefined;
    return isLevel ? { text: piece.within!, level: piece.text.charAt(0) } : { text: lineOf(line), level: '' };
  });
  const texts = layers.map(({ text }) => text);
  const sign = [layers, layers.toReversed()].map((each) => signOf(each) ?? accentedOf(each)).find(Boolean);
  if (sign) return sign;
  const areWords = texts.every((text) => /^\p{L}{3}[\p{L}\s]*$/u.test(text));
  const hasFormula = texts.some((text) => NAME.test(text)) && texts.every((text) => CALCULATED.test(text));
  return areWords || !hasFormula ? whole(texts.join('')) : stacked(layers, options);
}

/** What stands above and below something, or behind a letter. */
function stacked(layers: Layers, options: string): Piece | null {
  // Two numbers behind a letter are aligned so, and the upper one comes first.
  const areNumbers = layers.length === 2 && /\\al/i.test(options) && layers.every(({ level }) => !level);
  const levelled = areNumbers ? layers.map(({ text }, at) => ({ text, level: '^_'.charAt(at) })) : layers;
  const at = (wanted: string) => levelled.filter(({ level }) => level === wanted).map(({ text }) => text);
  const [bases, above, below] = [at(''), at('^'), at('_')];
  if ([bases, above, below].some(({ length }) => length > 1)) return null;
  const [base] = bases;
  // An n above an x isn't its power.
  const up = base !== undefined && NAME.test(base) ? '^^' : '^';
  const levels = atLevel('_', below[0] ?? '') + atLevel(up, above[0] ?? '');
  if (base === undefined) return { text: levels, kind: 'raised' };
  return levels ? chain((NAME.test(base) ? bracketed(base) : base) + levels) : textPiece(base);
}

function accentedOf([base, sign]: Layers): Piece | undefined {
  const accent = ACCENTS.get(sign?.text ?? '');
  const isBase = base?.level === '' && NAME.test(base.text) && CALCULATED.test(base.text);
  return accent && isBase && sign?.level !== '_' ? accented(base.text, accent) : undefined;
}

/** By what stands in the ring. */
const RINGED = new Map(
  [...'①②③④⑤⑥⑦⑧⑨⑩⑪⑫⑬⑭⑮⑯⑰⑱⑲⑳㊀㊁㊂㊃㊄㊅㊆㊇㊈㊉'].map((sign) => [sign.normalize('NFKC'), sign] as const),
);

function signOf([around, within]: Layers): Piece | undefined {
  const sign = around && within && signWith(around.text, within.text);
  return sign ? whole(sign) : undefined;
}

function signWith(around: string, within: string): string | undefined {
  if (/^[○〇◯]$/.test(around)) return RINGED.get(within.normalize('NFKC'));
  if (/^[□☐▢]$/.test(around))
    return /^[√✓✔]$/.test(within) ? '☑' : /^[×✕✗xX]$/.test(within) ? '☒' : undefined;
  return around === '=' && within === '/' ? '≠' : undefined;
}
