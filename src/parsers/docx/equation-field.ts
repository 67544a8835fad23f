/**
 * What an EQ field draws, as far as plain text can say it. Word keeps only its code: in Chinese documents mostly characters
 * over each other, such as a tick in a box or a number in a ring. A formula that would read as another one, as the root of 3
 * would read 3, shows nothing.
 */

import { isSingle } from './formulas.ts';

/** A function, or a mere bracket, with the texts in it that commas part. */
interface Call {
  /** A letter; empty for a bracket. */
  readonly name: string;
  readonly options: string;
  readonly texts: string[];
  /** One of its texts stands higher or lower than the others. */
  hasRaised: boolean;
}

const TOKEN = /(?:\\([a-z])((?:\\[a-z]+ *\d*)*) *)?\(|[),;]|\\[(),;]|[^\\(),;]+|\\/gi;
/** A longer code draws no sign. */
const LONGEST_CODE = 300;
/** Stands where plain text can't say what is drawn. */
const UNSAID = '\\';

/** Empty for any other field. `before` is the character in front of it. */
export function signOfField(code: string, before = ''): string {
  const [, equation = ''] = /^\s*eq\s+(.*)$/is.exec(code) ?? [];
  if (code.length > LONGEST_CODE) return '';
  const open = [newCall()];
  add(open[0]!, before);
  const drawing = equation.replace(/\\\* *(?:"[^"]*"|\S+)/g, '').trim();
  for (const [token, name, options] of drawing.matchAll(TOKEN)) {
    const call = open.at(-1)!;
    const isInCall = open.length > 1;
    if (name || token === '(') open.push(newCall(name, options));
    else if (token === ')' && isInCall) {
      open.pop();
      add(open.at(-1)!, drawn(call, open.at(-1)!));
    } else if (/^[,;]$/.test(token) && isInCall) call.texts.push('');
    else add(call, token.replace(/^\\(?=.)/, ''));
  }
  const [whole, unclosed] = open;
  const text = whole!.texts[0]!.slice(before.length);
  return unclosed || text.includes(UNSAID) ? '' : text;
}

const newCall = (name = '', options = ''): Call => ({
  name: name.toLowerCase(),
  options,
  texts: [''],
  hasRaised: false,
});

function add({ texts }: Call, text: string): void {
  texts[texts.length - 1] += text;
}

/** Letters, numbers and signs of a formula. */
const CALCULATED = /^[\p{Script=Latin}\p{Script=Greek}\d\s.'′*+±−=<>≤≥≠-]*$/u;

/** `around` is the function that it stands in. */
function drawn({ name, options, texts, hasRaised }: Call, around: Call): string {
  const parts = texts.map((text) => text.trim());
  switch (name) {
    case '':
      return `(${texts.join(',')})`;
    case 'f': {
      // 2 and a half aren't 21 halves.
      const blank = /\d$/.test(around.texts.at(-1)!) ? ' ' : '';
      return `${blank}${parts.map((part) => (isSingle(part) ? part : `(${part})`)).join('/')}`;
    }
    case 's':
      around.hasRaised = true;
      return around.name === 'o' ? parts.join('') : UNSAID;
    case 'a':
    case 'o': {
      // Not on each other but one above the other, as the numbers behind a letter are, or two equations.
      const areLines = name === 'a' || hasRaised || /\\al/i.test(options);
      const isFormula = areLines && parts.every((part) => CALCULATED.test(part));
      return overlaid(parts) ?? overlaid(parts.toReversed()) ?? (isFormula ? UNSAID : parts.join(''));
    }
    case 'd':
    case 'x':
      return parts.join('');
    default:
      return UNSAID;
  }
}

/** By what stands in the ring. */
const RINGED = new Map(
  [...'①②③④⑤⑥⑦⑧⑨⑩⑪⑫⑬⑭⑮⑯⑰⑱⑲⑳㊀㊁㊂㊃㊄㊅㊆㊇㊈㊉'].map((sign) => [sign.normalize('NFKC'), sign] as const),
);

function overlaid([around = '', within = '']: readonly string[]): string | undefined {
  if (/^[○〇◯]$/.test(around)) return RINGED.get(within.normalize('NFKC'));
  if (!/^[□☐▢]$/.test(around)) return undefined;
  return /^[√✓✔]$/.test(within) ? '☑' : /^[×✕✗xX]$/.test(within) ? '☒' : undefined;
}
