/**
 * Reads the markup of books as it is written: tag after tag, in a time that follows the length of the text whatever is
 * unclosed in it. Nothing is repaired, so that the same file always gives the same text.
 */

export interface Tag {
  /** In lower case, with its prefix; empty for the end of the document. */
  readonly name: string;
  /** As written, from the name to the end of the tag. */
  readonly attributes: string;
  readonly closing: boolean;
  readonly selfClosing: boolean;
  /** What stands between the tag before and this one, undecoded and without what is never shown. */
  readonly text: string;
  /** Where the tag stands in the source. */
  readonly from: number;
  readonly to: number;
}

/** A "<" that opens neither a whole tag nor something hidden is text. */
export function* readTags(source: string): Generator<Tag, void, undefined> {
  const endless: Endless = new Set();
  let text = '';
  let from = 0;
  let at = source.indexOf('<');
  while (at >= 0) {
    const before = text + source.slice(from, at);
    const piece = pieceAt(source, at, before, endless);
    if (piece) {
      from = piece.end;
      text = piece.tag ? '' : before;
      if (piece.tag) yield piece.tag;
    }
    at = source.indexOf('<', piece ? from : at + 1);
  }
  const [name, attributes, end] = ['', '', source.length];
  yield {
    name,
    attributes,
    closing: false,
    selfClosing: true,
    text: text + source.slice(from),
    from: end,
    to: end,
  };
}

/** Places of "<" from which no tag ends, and ends of hidden pieces that come no more: none is looked for twice. */
type Endless = Set<number | RegExp>;

interface Piece {
  readonly end: number;
  /** Null for what is never shown. */
  readonly tag: Tag | null;
}

const NAME = /[A-Za-z][\w:.-]*/y;

const HIDDEN: readonly (readonly [begin: RegExp, end: RegExp])[] = [
  [/<!--/y, /-->/g],
  [/<\?/y, /\?>/g],
  [/<!doctype\b/iy, />/g],
];
const HIDDEN_ELEMENTS = new Map([
  ['script', /<\/script\s*>/gi],
  ['style', /<\/style\s*>/gi],
]);

function pieceAt(source: string, at: number, text: string, endless: Endless): Piece | null {
  const closing = source[at + 1] === '/';
  const nameStart = at + (closing ? 2 : 1);
  const nameEnd = endOfMatch(NAME, source, nameStart);
  if (nameEnd < 0) {
    const hidden = HIDDEN.find(([begin]) => endOfMatch(begin, source, at) > 0);
    return hidden ? hiddenPiece(source, at, hidden[1], endless) : null;
  }
  const last = endOfTag(source, nameEnd, at, endless);
  if (last < 0) return null;
  const name = source.slice(nameStart, nameEnd).toLowerCase();
  const selfClosing = last > nameEnd && source[last - 1] === '/';
  const hiddenUntil = closing || selfClosing ? undefined : HIDDEN_ELEMENTS.get(name);
  const hidden = hiddenUntil && hiddenPiece(source, last, hiddenUntil, endless);
  if (hidden) return hidden;
  const attributes = source.slice(nameEnd, selfClosing ? last - 1 : last);
  const end = last + 1;
  return { end, tag: { name, attributes, closing, selfClosing, text, from: at, to: end } };
}

function hiddenPiece(source: string, from: number, until: RegExp, endless: Endless): Piece | null {
  const end = endless.has(until) ? -1 : endOfMatch(until, source, from);
  if (end < 0) endless.add(until);
  return end < 0 ? null : { end, tag: null };
}

/** Where the ">" stands that ends the tag opened at `start`, −1 without one. Quoted values may hold ">". */
function endOfTag(source: string, from: number, start: number, endless: Endless): number {
  if (endless.has(start)) return -1;
  let passed: number[] | undefined;
  for (let at = from; at < source.length; at += 1) {
    const character = source[at];
    if (character === '>') return at;
    if (character === '<') (passed ??= []).push(at);
    if (character === '"' || character === "'") {
      at = source.indexOf(character, at + 1);
      if (at < 0) break;
    }
  }
  for (const place of passed ?? []) endless.add(place);
  return -1;
}

/** −1 without a match; where it may stand, the flags of the expression say. */
function endOfMatch(expression: RegExp, source: string, from: number): number {
  expression.lastIndex = from;
  return expression.test(source) ? expression.lastIndex : -1;
}

const ATTRIBUTE = /\s*(?:([^\s"'=]+)\s*=\s*(?:"([^"]*)"|'([^']*)')|[^\s"']+|"[^"]*"|'[^']*')/y;

/** The value as written, its entities included; null without the attribute. Letter case of the name doesn't count. */
export function attrOf(attributes: string, name: string): string | null {
  // Most elements of a novel have none.
  if (attributes === '') return null;
  ATTRIBUTE.lastIndex = 0;
  for (let match = ATTRIBUTE.exec(attributes); match; match = ATTRIBUTE.exec(attributes)) {
    if (match[1]?.toLowerCase() === name) return match[2] ?? match[3] ?? '';
  }
  return null;
}

/** On one line, with single spaces. */
export function collapseSpace(text: string): string {
  // Most texts are so already, and to look is faster than to write them anew.
  return (/[^\S ]| {2}/.test(text) ? text.replace(/\s+/g, ' ') : text).trim();
}
