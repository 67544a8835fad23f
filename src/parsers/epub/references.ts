/**
 * Tells which links of a book refer to its notes, and which paragraphs each means. A reference is marked as one, or shows no
 * more than a number, a sign or a picture and leads to what is marked as a note or leads back. All other links are text.
 */

import type { BookReference, Passage } from '../../core/book/document.ts';
import { firstWhere } from '../../core/book/first-where.ts';
import { attrOf } from '../markup.ts';
import type { Block, PlaceLink } from './blocks.ts';

/** The text of a document where it stands in the book. */
export interface LinkedText {
  readonly path: string;
  readonly chapter: number;
  readonly blocks: readonly Block[];
  /** The first block of each element with an id. */
  readonly anchors: ReadonlyMap<string, number>;
  /** How many blocks the element has, if there are several. */
  readonly lengths: ReadonlyMap<string, number>;
}

const REFERENCE_MARK = /noteref|footnote-?ref/i;
const NOTE_MARK = /footnote|endnote|rearnote/i;

export const isReferenceMark = (attributes: string): boolean => REFERENCE_MARK.test(marksOf(attributes));
export const isNoteMark = (attributes: string): boolean => NOTE_MARK.test(marksOf(attributes));

function marksOf(attributes: string): string {
  // Few elements have any.
  if (!/note/i.test(attributes)) return '';
  return ['epub:type', 'role', 'class'].map((name) => attrOf(attributes, name)).join(' ');
}

/** What a reference shows. */
export const LABEL_MAX_LENGTH = 40;
/** A number or a sign, also in brackets. A picture alone leaves it empty. */
export const SHORT_LABEL =
  /^[\s[(（［〔【]*(?:(?:(?:[注註]\s*)?[\d０-９]{1,4}|[*＊†‡§¶※#]+|[①-⑳]|[注註]|[a-z]|[ivxlc]+|[\])）］〕】])[\s\])）］〕】]*)?$/i;
/** Before its own number, a note may have a bracket or a word for it. */
const NO_TEXT = /^[^\p{L}\p{N}]*(?:[注註][^\p{L}\p{N}]*)?$/u;
/** Nobody reads a longer note beside its number. */
const MOST_PARAGRAPHS = 100;

interface Found {
  readonly link: PlaceLink;
  readonly from: number;
  readonly text: LinkedText;
  readonly note: Passage;
}

/** The references to notes, by the blocks in which they stand. */
export function findReferences(texts: readonly LinkedText[]): ReadonlyMap<Block, readonly BookReference[]> {
  const links = linksOf(texts);
  const sources = sourcesOf(links);
  const byChapter = new Map(texts.map((text) => [text.chapter, text]));

  const references = new Map<Block, BookReference[]>();
  for (const found of links) {
    const { link, from, text, note } = found;
    const block = text.blocks[from]!;
    const target = byChapter.get(note.chapter)!.blocks[note.from]!;
    if (block === target || !isReference(found, block, target, sources)) continue;
    const reference = { ...withBrackets(block.text, link), note: withoutNumber(note, byChapter) };
    const before = references.get(block);
    if (!before) references.set(block, [reference]);
    else if (before.at(-1)!.end <= reference.start) before.push(reference);
  }
  return references;
}

function isReference(found: Found, block: Block, target: Block, sources: Sources): boolean {
  const { link, from, text, note } = found;
  if (isHeading(block)) return false;
  if (link.isMarked) return true;
  if (isHeading(target) || !SHORT_LABEL.test(block.text.slice(link.start, link.end))) return false;
  if (target.isNote && !block.isNote) return true;
  const isLater = note.chapter > text.chapter || (note.chapter === text.chapter && note.from > from);
  // What leads back from a note is none, also at its end.
  return (isLater || !block.isNote) && isBehindText(block, link) && leadsBack(found, block, sources);
}

/** The blocks of one chapter that have links to a block of another, in their order. */
type Sources = ReadonlyMap<string, readonly number[]>;

function sourcesOf(links: readonly Found[]): Sources {
  const sources = new Map<string, number[]>();
  for (const { text, from, note } of links) {
    const key = keyOf(text.chapter, note.chapter, note.from);
    const known = sources.get(key);
    if (known) known.push(from);
    else sources.set(key, [from]);
  }
  return sources;
}

function keyOf(chapter: number, toChapter: number, toBlock: number): string {
  return `${chapter}>${toChapter}:${toBlock}`;
}

function leadsBack({ from, text, note }: Found, { look }: Block, sources: Sources): boolean {
  // A picture has parted its text: the id may stand before it.
  const places = look?.joins === 'line' ? [from, from - 1] : [from];
  return places.some((place) => {
    const blocks = sources.get(keyOf(note.chapter, text.chapter, place)) ?? [];
    return (blocks[firstWhere(blocks.length, (at) => blocks[at]! >= note.from)] ?? note.to) < note.to;
  });
}

function linksOf(texts: readonly LinkedText[]): readonly Found[] {
  const byPath = new Map(texts.map((text) => [text.path, text] as const).toReversed());
  return texts.flatMap((text) =>
    text.blocks.flatMap(({ links = [] }, from) =>
      links.flatMap((link) => {
        const target = byPath.get(link.path);
        const first = link.fragment ? target?.anchors.get(link.fragment) : 0;
        if (!target || first === undefined || !target.blocks[first]) return [];
        // Without an id the whole document is meant, which only a marked reference does.
        const whole = link.isMarked ? target.blocks.length : 1;
        const length = link.fragment ? (target.lengths.get(link.fragment) ?? 1) : whole;
        const to = first + Math.min(length, MOST_PARAGRAPHS, target.blocks.length - first);
        return [{ link, from, text, note: { chapter: target.chapter, from: first, to } }];
      }),
    ),
  );
}

function isHeading({ kind }: Block): boolean {
  return kind === 'h2' || kind === 'h3';
}

/** Whether text stands before a link: where two lead to each other, the other one begins the note. */
function isBehindText({ text, look }: Block, { start }: PlaceLink): boolean {
  return look?.joins === 'line' || !NO_TEXT.test(text.slice(0, start));
}

const BRACKETS = ['[]', '［］', '〔〕', '【】', '()', '（）'];

/** The place of a link, with the brackets that stand around it. */
function withBrackets(
  text: string,
  { start, end }: PlaceLink,
): { readonly start: number; readonly end: number } {
  const isWithin = end > start && BRACKETS.includes(`${text[start - 1]}${text[end]}`);
  return isWithin ? { start: start - 1, end: end + 1 } : { start, end };
}

/** Some notes have their number in a paragraph of its own. */
function withoutNumber(note: Passage, texts: ReadonlyMap<number, LinkedText>): Passage {
  const { text } = texts.get(note.chapter)!.blocks[note.from]!;
  const isNumber = note.to - note.from > 1 && text !== '' && SHORT_LABEL.test(text);
  return isNumber ? { ...note, from: note.from + 1 } : note;
}
