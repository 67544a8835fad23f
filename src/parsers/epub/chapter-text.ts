/**
 * The text of one chapter document: blocks in reading order and the footnotes taken out of it. Text belongs to the
 * innermost open block. The order of the rules decides what a paragraph is, and every stored note stands on that.
 */

import type { ParagraphKind } from '../../core/book/document.ts';
import { attrOf, collapseSpace, decodeEntities, readTags, type Tag } from '../markup.ts';
import { blockKind, fontSizePx, isBoldStyle, isCentredStyle } from './headings.ts';
import { readLink, resolvePath } from './links.ts';

export interface Block {
  readonly kind: ParagraphKind;
  readonly text: string;
  /** Of a figure: the entry name of its picture. */
  readonly asset?: string;
  /** Ids of the elements that begin here. */
  readonly ids?: readonly string[];
}

export interface ChapterText {
  readonly blocks: readonly Block[];
  /** In the order in which they end. */
  readonly notes: readonly string[];
}

const BLOCK_TAGS = new Set(
  (
    'p div h1 h2 h3 h4 h5 h6 li blockquote pre tr td th dd dt figcaption section article header footer ' +
    'caption'
  ).split(' '),
);
/** Their end tags close them; any other element that is no block stays open to the end of the document. */
const INLINE_TAGS = new Set(
  (
    'a b strong span em i u s sup sub small big font cite q abbr code kbd samp var mark label time nobr wbr ruby ' +
    'rt rp ins del img image br hr meta link base'
  ).split(' '),
);

const PICTURE = /\.(?:png|jpe?g|gif|webp|bmp|svg|avif)$/i;
/** Alternative texts that say nothing about the picture. */
const GENERIC_ALT = /^(?:cover(?:\s*image)?|image|img|picture|photo|插图|图片|封面|无|\d+)$/i;
/** A small picture that stands for the number of a footnote. */
const FOOTNOTE_ICON = /footnote|noteref|footer_note|note-?icon/i;
const ICON_MAX_WIDTH = 40;

interface Frame {
  readonly tag: string;
  readonly centred: boolean;
  /** The text inside it is a footnote. */
  readonly footnote: boolean;
  pieces: string[];
  length: number;
  boldLength: number;
  /** The largest seen since it opened. */
  fontSize: number;
}

interface Inline {
  isOpen: boolean;
  readonly bold: boolean;
  readonly fontSize: number;
  readonly link: string | null;
  /** How often visible text had been added when it opened. */
  readonly visible: number;
}

/** `path` is the document's entry name. */
export function xhtmlToBlocks(source: string, path = ''): ChapterText {
  const body = bodyOf([...readTags(source)]);
  const scan = new ChapterScan(path, footnoteNumbers(body));
  for (const tag of body) scan.take(tag);
  return scan.end();
}

/** The whole document when it has no body. */
function bodyOf(tags: readonly Tag[]): readonly Tag[] {
  const start = tags.findIndex(({ name, closing }) => name === 'body' && !closing);
  const end =
    start < 0 ? -1 : tags.findIndex(({ name, closing }, at) => at > start && name === 'body' && closing);
  return end < 0 ? tags : tags.slice(start + 1, end + 1);
}

/** By the element's id. A footnote may stand before or after the text that refers to it. */
function footnoteNumbers(tags: readonly Tag[]): ReadonlyMap<string, number> {
  const numbers = new Map<string, number>();
  for (const { name, closing, attributes } of tags) {
    if (name !== 'aside' || closing || !isFootnote(attributes)) continue;
    const id = attrOf(attributes, 'id');
    if (id && !numbers.has(id)) numbers.set(id, numbers.size + 1);
  }
  return numbers;
}

function isFootnote(attributes: string): boolean {
  return (
    /footnote|endnote/i.test(attrOf(attributes, 'epub:type') ?? '') ||
    /footnote|(?:^|[\s_-])note(?:$|[\s_-])/i.test(attrOf(attributes, 'class') ?? '')
  );
}

class ChapterScan {
  readonly #path: string;
  readonly #footnotes: ReadonlyMap<string, number>;
  readonly #blocks: Block[] = [];
  readonly #notes: string[] = [];
  /** Open blocks; the first gets the text outside them all. */
  readonly #frames: Frame[] = [newFrame('', '')];
  /** How many blocks of each tag are open. */
  readonly #openBlocks = new Map<string, number>();
  /** Open inline elements by their tag, the innermost last. */
  readonly #inlines = new Map<string, Inline[]>();
  /** Those that set a size; closed ones go when they come last. */
  readonly #sized: Inline[] = [];
  /** Open links to a place in this document. */
  #localLinks = 0;
  /** Ids that wait for the next block. */
  #ids: string[] = [];
  #boldDepth = 0;
  #visible = 0;
  /** The text of the footnote that is being read. */
  #note: string[] | null = null;

  constructor(path: string, footnotes: ReadonlyMap<string, number>) {
    this.#path = path;
    this.#footnotes = footnotes;
  }

  take(tag: Tag): void {
    const { name, closing, attributes } = tag;
    this.#append(decodeEntities(tag.text));
    if (name === 'aside' || (name === 'div' && !closing && isFootnote(attributes))) this.#footnote(tag);
    else if ((name === 'img' || name === 'image') && !closing) this.#figure(name, attributes);
    else if (name === 'br') this.#append(' ');
    else if (name === 'hr' || name === '') return;
    else if (INLINE_TAGS.has(name) && closing) this.#closeInline(name);
    else if (INLINE_TAGS.has(name) || (!closing && !BLOCK_TAGS.has(name))) this.#openInline(tag);
    else if (closing) this.#closeBlock(name);
    else this.#openBlock(tag);
  }

  end(): ChapterText {
    while (this.#frames.length > 1) this.#closeFrame();
    this.#flush();
    this.#endNote();
    return { blocks: this.#blocks, notes: this.#notes };
  }

  /** A footnote `div` is closed as any other block is; an `aside` is no block. */
  #footnote({ name, closing, selfClosing, attributes }: Tag): void {
    if (closing) {
      this.#endNote();
      return;
    }
    this.#flush();
    if (selfClosing) return;
    this.#note ??= [];
    if (name === 'div') this.#openFrame(name, attributes, true);
  }

  #endNote(): void {
    const text = collapseSpace(this.#note?.join(' ') ?? '');
    if (text) this.#notes.push(text);
    this.#note = null;
  }

  #figure(name: string, attributes: string): void {
    const reference =
      attrOf(attributes, 'src') || attrOf(attributes, 'xlink:href') || attrOf(attributes, 'href') || '';
    const { path } = readLink(reference);
    if (this.#note || !path || !PICTURE.test(path) || isIconWidth(attrOf(attributes, 'width'))) return;
    const isLinked = (this.#inlines.get('a')?.length ?? 0) > 0;
    if (FOOTNOTE_ICON.test(attributes) && (name === 'image' || isLinked)) return;
    if (this.#localLinks > 0) return;
    this.#flush();
    const alt = collapseSpace(decodeEntities(attrOf(attributes, 'alt') ?? ''));
    this.#emit({ kind: 'fig', text: GENERIC_ALT.test(alt) ? '' : alt, asset: resolvePath(this.#path, path) });
  }

  #openInline({ name, selfClosing, attributes }: Tag): void {
    this.#addId(attributes);
    if (selfClosing) return;
    const bold = name === 'b' || name === 'strong' || isBoldStyle(attributes);
    const link = name === 'a' ? attrOf(attributes, 'href') : null;
    const inline = { isOpen: true, bold, fontSize: fontSizePx(attributes), link, visible: this.#visible };
    if (bold) this.#boldDepth += 1;
    if (link?.startsWith('#')) this.#localLinks += 1;
    if (inline.fontSize > 0) this.#sized.push(inline);
    const open = this.#inlines.get(name);
    if (open) open.push(inline);
    else this.#inlines.set(name, [inline]);
  }

  #closeInline(name: string): void {
    const inline = this.#inlines.get(name)?.pop();
    if (!inline) return;
    const { bold, link, visible } = inline;
    inline.isOpen = false;
    if (bold) this.#boldDepth -= 1;
    if (link?.startsWith('#')) this.#localLinks -= 1;
    while (this.#sized.at(-1)?.isOpen === false) this.#sized.pop();
    // A reference that shows a number of its own needs none.
    const number =
      link && visible === this.#visible ? this.#footnotes.get(link.replace(/^#/, '')) : undefined;
    if (number === undefined) return;
    if (!this.#note) trimEnd(this.#frame);
    this.#append(`[${number}]`);
  }

  #openBlock({ name, selfClosing, attributes }: Tag): void {
    this.#flush();
    // After the flush: the id belongs to this block, not to the text before it.
    this.#addId(attributes);
    if (!selfClosing) this.#openFrame(name, attributes);
  }

  /** An end without a beginning closes nothing. */
  #closeBlock(name: string): void {
    const open = this.#openBlocks.get(name) ?? 0;
    while (open > 0 && this.#openBlocks.get(name) === open) this.#closeFrame();
  }

  #openFrame(name: string, attributes: string, footnote = false): void {
    this.#frames.push(newFrame(name, attributes, footnote));
    this.#openBlocks.set(name, (this.#openBlocks.get(name) ?? 0) + 1);
  }

  #closeFrame(): void {
    if (this.#frame.footnote) this.#endNote();
    this.#flush();
    const { tag } = this.#frames.pop()!;
    this.#openBlocks.set(tag, this.#openBlocks.get(tag)! - 1);
  }

  get #frame(): Frame {
    return this.#frames.at(-1)!;
  }

  #append(text: string): void {
    if (!text) return;
    if (this.#note) {
      this.#note.push(text);
      return;
    }
    const frame = this.#frame;
    frame.pieces.push(text);
    frame.length += text.length;
    if (this.#boldDepth > 0) frame.boldLength += text.length;
    if (/\S/.test(text)) this.#visible += 1;
    frame.fontSize = Math.max(frame.fontSize, this.#sized.at(-1)?.fontSize ?? 0);
  }

  /** Text of a block that is interrupted by another becomes a block of its own. */
  #flush(): void {
    if (this.#note) return;
    const frame = this.#frame;
    const text = collapseSpace(frame.pieces.join(''));
    if (text) this.#emit({ kind: blockKind(text, frame), text });
    frame.pieces = [];
    frame.length = 0;
    frame.boldLength = 0;
  }

  #emit(block: Block): void {
    this.#blocks.push(this.#ids.length > 0 ? { ...block, ids: this.#ids } : block);
    this.#ids = [];
  }

  #addId(attributes: string): void {
    const id = attrOf(attributes, 'id');
    if (id) this.#ids.push(id);
  }
}

function newFrame(tag: string, attributes: string, footnote = false): Frame {
  const centred = isCentredStyle(attributes);
  return { tag, centred, footnote, pieces: [], length: 0, boldLength: 0, fontSize: 0 };
}

/** A share of the page's width is no icon's. */
function isIconWidth(width: string | null): boolean {
  const pixels = width?.trim().endsWith('%') ? 0 : Number.parseInt(width ?? '', 10);
  return pixels >= 1 && pixels <= ICON_MAX_WIDTH;
}

function trimEnd(frame: Frame): void {
  for (let at = frame.pieces.length - 1; at >= 0; at -= 1) {
    const piece = frame.pieces[at]!;
    const trimmed = piece.trimEnd();
    frame.pieces[at] = trimmed;
    frame.length -= piece.length - trimmed.length;
    if (trimmed) return;
  }
}
