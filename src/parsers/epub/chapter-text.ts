/**
 * The text of one chapter document: blocks in reading order and the footnotes taken out of it. Text belongs to the
 * innermost open block. The order of the rules decides what a paragraph is, and every stored note stands on that.
 */

import type { ParagraphLook, TextSpanKind } from '../../core/book/document.ts';
import { decodeEntities } from '../../core/text/entities.ts';
import { attrOf, readTags, type Tag } from '../markup.ts';
import type { Block, ChapterText } from './blocks.ts';
import { findDrawings } from './drawings.ts';
import { ElementLengths } from './element-lengths.ts';
import { BLOCK_TAGS, INLINE_TAGS, OpenElements } from './elements.ts';
import { type Formula, findFormulas } from './formulas.ts';
import { type Frame, newFrame } from './frame.ts';
import { blockKind, fontSizePx, isBoldStyle, raisedBy } from './headings.ts';
import { HiddenParts } from './hidden.ts';
import { readLink, resolvePath } from './links.ts';
import { NoteRun } from './note-run.ts';
import { findNotes, type Note, type Notes } from './notes.ts';
import { type DocumentPicture, pictureOf } from './pictures.ts';
import { isReferenceMark, LABEL_MAX_LENGTH } from './references.ts';
import { Surroundings } from './surroundings.ts';
import type { TextRun } from './text-run.ts';

interface Inline {
  isOpen: boolean;
  readonly bold: boolean;
  readonly fontSize: number;
  readonly link: string | null;
  readonly isReference: boolean;
  /** What it makes of its text. */
  readonly kind: TextSpanKind | null;
  /** Where it begins: in which text of which run, behind how many blocks. */
  readonly run: TextRun;
  readonly text: number;
  readonly start: number;
  readonly blocks: number;
  /** How often visible text had been added when it opened. */
  readonly visible: number;
}

/** `path` is the document's entry name. */
export function xhtmlToBlocks(source: string, path = ''): ChapterText {
  const body = bodyOf([...readTags(source)]);
  // In most documents there are neither hidden parts nor formulas and drawings.
  const hiddenParts = /hidden/i.test(source) ? new HiddenParts(body) : null;
  const scan = new ChapterScan(path, findNotes(body, path), hiddenParts);
  const formulas = /math/i.test(source) ? findFormulas(body) : null;
  const drawings = /svg/i.test(source) ? findDrawings(body, source) : null;
  for (let at = 0; at < body.length; at += 1) {
    scan.take(body[at]!, at);
    const formula = formulas?.get(at);
    const drawing = drawings?.get(at);
    if (formula) scan.takeFormula(formula);
    if (drawing) scan.takePicture(drawing.picture);
    at = formula?.to ?? drawing?.to ?? at;
  }
  return scan.end();
}

/** The whole document when it has no body. */
function bodyOf(tags: readonly Tag[]): readonly Tag[] {
  const start = tags.findIndex(({ name, closing }) => name === 'body' && !closing);
  const end =
    start < 0 ? -1 : tags.findIndex(({ name, closing }, at) => at > start && name === 'body' && closing);
  return end < 0 ? tags : tags.slice(start + 1, end + 1);
}

const SPAN_TAGS: Readonly<Record<string, TextSpanKind>> = {
  sup: 'sup',
  sub: 'sub',
  ruby: 'ruby',
  rt: 'rt',
  rp: 'rp',
};

class ChapterScan {
  readonly #path: string;
  readonly #notes: Notes;
  readonly #hiddenParts: HiddenParts | null;
  readonly #blocks: Block[] = [];
  readonly #noteBlocks: Block[] = [];
  /** Gets the text outside all blocks. */
  readonly #ground = newFrame('', '', { id: null, from: 0, term: null });
  readonly #lengths = new ElementLengths();
  readonly #frames = new OpenElements<Frame>();
  /** Open inline elements by their tag, the innermost last. */
  readonly #inlines = new Map<string, Inline[]>();
  /** The elements that set a size; closed ones go when they come last. */
  readonly #sized: Inline[] = [];
  readonly #surroundings = new Surroundings();
  /** Ids that wait for the next block. */
  #ids: string[] = [];
  #boldDepth = 0;
  /** Open links to a place in this document. */
  #localLinks = 0;
  #visible = 0;
  /** What is read stands in a hidden part. */
  #isInHidden = false;
  /** The next note, or the one that is being read. */
  #nextNote = 0;
  #note: NoteRun | null = null;
  /** The tag at which a note begins or ends. */
  #boundary: number;

  constructor(path: string, notes: Notes, hiddenParts: HiddenParts | null) {
    this.#path = path;
    this.#notes = notes;
    this.#hiddenParts = hiddenParts;
    this.#boundary = notes.all[0]?.from ?? Number.POSITIVE_INFINITY;
  }

  /** The tag at this place in the document, and the text before it. */
  take(tag: Tag, at: number): void {
    const { name, closing } = tag;
    this.#isInHidden = this.#hiddenParts?.hasTextBefore(at) ?? false;
    this.#append(decodeEntities(tag.text));
    this.#isInHidden = this.#hiddenParts?.has(at) ?? false;
    if (at >= this.#boundary) this.#crossBoundary(at);
    if ((name === 'img' || name === 'image') && !closing) this.takePicture(pictureOf(tag, this.#path));
    else if (name === 'br') this.#endLine();
    else if (name === 'hr') this.#rule();
    else if (name === '') return;
    else if (INLINE_TAGS.has(name) && closing) this.#closeInline(name);
    else if (closing) this.#closeBlock(name);
    else if (BLOCK_TAGS.has(name) || name === 'aside') this.#openBlock(tag);
    else this.#openInline(tag);
    // Text that this tag has ended stood in what was around it before.
    if (!this.#note && !INLINE_TAGS.has(name)) this.#surroundings.take(tag);
  }

  /** Its characters are text; it is drawn from its source. */
  takeFormula({ texts, source }: Formula): void {
    const run = this.#run;
    const start = run.length;
    for (const text of texts) this.#append(decodeEntities(text));
    if (!this.#isHidden) run.addSpan({ start, kind: 'math', source });
  }

  end(): ChapterText {
    this.#frames.closeAll((frame) => this.#endFrame(frame));
    this.#flush();
    if (this.#note) this.#endNote();
    return { blocks: this.#blocks, notes: this.#noteBlocks, lengths: this.#lengths.byId };
  }

  get #frame(): Frame {
    return this.#frames.innermost ?? this.#ground;
  }

  /** Notes are shown wherever they stand: most are hidden only because readers show them beside their numbers. */
  get #isHidden(): boolean {
    return this.#isInHidden && !this.#note && !this.#frame.isNote;
  }

  /** Gets the text. */
  get #run(): TextRun {
    return this.#note ?? this.#frame.run;
  }

  /** A note ends here, or another begins, or both. */
  #crossBoundary(at: number): void {
    if (this.#note) this.#endNote();
    const next = this.#notes.all[this.#nextNote];
    if (next && at >= next.from) this.#beginNote(next);
    this.#boundary = (this.#note ? next?.to : next?.from) ?? Number.POSITIVE_INFINITY;
  }

  #beginNote(note: Note): void {
    this.#flush();
    this.#note = new NoteRun(note);
  }

  #endNote(): void {
    const note = this.#note!;
    const { text, look, links } = note.finish();
    const isNote = true;
    if (text !== note.mark)
      this.#noteBlocks.push({ kind: 'note', text, look, ids: this.#ids, links, isNote });
    this.#ids = [];
    this.#note = null;
    this.#nextNote += 1;
  }

  /** Null for one that doesn't show. */
  takePicture(picture: DocumentPicture | null): void {
    const anchor = this.#inlines.get('a')?.at(-1);
    // The number of the note takes its place.
    if (!picture || (anchor && this.#numberFor(anchor) !== undefined)) return;
    const { asset, alt, isSmall, sign } = picture;
    if (this.#note || isSmall || this.#localLinks > 0 || (picture.isNoteIcon && anchor)) {
      // Where there is no text, it becomes a paragraph.
      if (this.#isHidden && this.#run.hasText) return;
      this.#frame.isSeen ||= !this.#isHidden;
      this.#run.addPicture({ asset, alt, isSmall, ...(sign === 'note' && { isNote: true }) });
      return;
    }
    this.#flush();
    const frame = this.#frame;
    const block = { kind: 'fig', text: alt, asset, isHidden: this.#isHidden } as const;
    this.#emit(block, sign && { sign }, frame.line === 'text');
    frame.line ??= 'pictures';
  }

  #endLine(): void {
    this.#append(' ');
    if (!this.#isHidden) this.#run.endLine();
  }

  #rule(): void {
    if (this.#isHidden) return;
    if (this.#run.hasText) this.#run.endLine(2);
    else this.#surroundings.takeRule();
  }

  #openInline({ name, selfClosing, attributes }: Tag): void {
    const id = this.#addId(attributes);
    if (selfClosing) return;
    if (name === 'table') this.#lengths.beginTable(id, this.#blocks.length);
    const bold = name === 'b' || name === 'strong' || isBoldStyle(attributes);
    const link = name === 'a' ? attrOf(attributes, 'href') : null;
    const run = this.#run;
    const inline = {
      isOpen: true,
      bold,
      fontSize: fontSizePx(attributes),
      link,
      isReference: link !== null && isReferenceMark(attributes),
      kind: SPAN_TAGS[name] ?? raisedBy(attributes),
      run,
      text: run.finished,
      start: run.length,
      blocks: this.#blocks.length,
      visible: this.#visible,
    };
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
    const { bold, link, kind, run, text, start } = inline;
    inline.isOpen = false;
    if (bold) this.#boldDepth -= 1;
    if (link?.startsWith('#')) this.#localLinks -= 1;
    while (this.#sized.at(-1)?.isOpen === false) this.#sized.pop();
    if (kind && run === this.#run && text === run.finished) run.addSpan({ start, kind });
    if (!link) return;
    this.#note?.endLink();
    const number = this.#numberFor(inline);
    if (number !== undefined) {
      if (!this.#note) this.#run.trimEnd();
      const end = this.#run.length;
      this.#append(`[${number}]`);
      this.#endLink({ ...inline, start: Math.min(start, end) });
    } else this.#endLink(inline);
  }

  /** Keeps it, should it refer to a note. */
  #endLink({ link, isReference: isMarked, run, text, start, blocks, visible }: Inline): void {
    if (this.#surroundings.isInNav) return;
    const { path, fragment } = readLink(link!);
    if (!fragment && !isMarked) return;
    const target = { path: path === null ? this.#path : resolvePath(this.#path, path), fragment, isMarked };
    const last = this.#blocks.at(-1);
    if (last?.kind === 'fig' && this.#blocks.length > blocks && visible === this.#visible) {
      // It shows a picture, which has parted the text.
      this.#blocks[this.#blocks.length - 1] = { ...last, links: [{ ...target, start: 0, end: 0 }] };
    } else if (run === this.#run && text === run.finished && run.length - start < LABEL_MAX_LENGTH) {
      run.addLink({ ...target, start });
    }
  }

  /** The number of the note that a link leads to, unless the link shows something itself. */
  #numberFor({ link, visible }: Inline): number | undefined {
    return link && visible === this.#visible ? this.#notes.numberOf(link) : undefined;
  }

  #openBlock({ name, selfClosing, attributes }: Tag): void {
    this.#note?.endLine(0);
    this.#flush();
    this.#frame.line = null;
    // After the flush: the id belongs to this block, not to the text before it.
    const id = this.#addId(attributes);
    if (!selfClosing) {
      const begun = this.#lengths.begin(id, this.#blocks.length);
      this.#frames.open(newFrame(name, attributes, begun, this.#frame));
    }
  }

  #closeBlock(name: string): void {
    this.#frames.close(name, (frame) => this.#endFrame(frame));
    if (name === 'table') this.#lengths.endTable(this.#blocks.length);
  }

  #endFrame(frame: Frame): void {
    this.#flush();
    this.#lengths.end(frame.tag, frame.begun, this.#blocks.length);
  }

  #append(text: string): void {
    if (!text) return;
    if (/\S/.test(text)) this.#visible += 1;
    if (this.#note) {
      this.#note.add(text);
      return;
    }
    const frame = this.#frame;
    const start = frame.run.length;
    if (frame.isPreformatted) frame.run.addPreformatted(text);
    else frame.run.add(text);
    if (this.#isHidden) frame.run.addSpan({ start, kind: 'hidden' });
    else frame.isSeen ||= /\S/.test(text);
    if (this.#boldDepth > 0) frame.boldLength += text.length;
    frame.fontSize = Math.max(frame.fontSize, this.#sized.at(-1)?.fontSize ?? 0);
  }

  /** Text of a block that is interrupted by another becomes a block of its own. */
  #flush(): void {
    const frame = this.#frame;
    const { run } = frame;
    if (!run.clearBlank()) {
      const { length } = run;
      const { text, look, links, beginsLine, endsLine } = run.finish();
      if (beginsLine) frame.line = null;
      const joins = frame.line !== null;
      const isHidden = !frame.isSeen;
      if (text) {
        this.#emit({ kind: blockKind(text, frame, length), text, links, isHidden }, look, joins);
        frame.line = endsLine ? null : 'text';
      } else {
        // A picture that would stand within text is a figure where there is none.
        for (const { asset, alt } of look?.pictures ?? [])
          this.#emit({ kind: 'fig', text: alt, asset, isHidden }, null, joins);
      }
    }
    frame.boldLength = 0;
    frame.isSeen = false;
  }

  /** `set` is what its text says of its look. */
  #emit(block: Omit<Block, 'look' | 'ids'>, set: ParagraphLook | null, joins: boolean): void {
    const { kind, text, asset, links, isHidden } = block;
    const around = this.#surroundings.lookOf(kind, text, set?.breaks);
    const { quotations: inset } = this.#frame;
    const look =
      set || around || joins || inset > 0
        ? { ...around, ...(joins && { joins: 'line' as const }), ...(inset > 0 && { inset }), ...set }
        : null;
    const ids = this.#ids.length > 0 ? this.#ids : undefined;
    if (ids) this.#ids = [];
    const { isNote } = this.#frame;
    const { isInRow: isInTable } = this.#surroundings;
    // Named one by one: a spread would take longer than all the rest of a book.
    this.#blocks.push({ kind, text, asset, look, ids, links, isHidden, isNote, isInTable });
  }

  #addId(attributes: string): string | null {
    const id = attrOf(attributes, 'id');
    if (id) this.#ids.push(id);
    return id;
  }
}
