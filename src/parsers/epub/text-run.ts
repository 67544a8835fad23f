/**
 * The text of one block while it is read. White space becomes single blanks, as readers know it from a page, and what
 * stands beside the text is led to the characters that are left.
 */

import type { LineBreak, ParagraphLook, TextPicture, TextSpan } from '../../core/book/document.ts';
import { firstWhere } from '../../core/book/first-where.ts';
import { collapseSpace } from '../markup.ts';
import type { PlaceLink } from './blocks.ts';

export interface SetText {
  readonly text: string;
  /** Null for nothing beside the text. */
  readonly look: Pick<ParagraphLook, 'breaks' | 'spans' | 'pictures'> | null;
  readonly links: readonly PlaceLink[];
  /** A line ended before the text, or behind it. */
  readonly beginsLine: boolean;
  readonly endsLine: boolean;
}

/** What stands beside the text, by places in the text as it is written. */
interface Beside {
  /** Those in preformatted text keep the room before the next line. */
  readonly breaks: { at: number; readonly lines: number; readonly isKept: boolean }[];
  readonly spans: TextSpan[];
  readonly pictures: TextPicture[];
  readonly links: PlaceLink[];
}

export class TextRun {
  /** UTF-16 units that were added since the last text was finished, white space included. */
  length = 0;
  /** How many texts were finished. */
  finished = 0;
  hasText = false;
  #pieces: string[] = [];
  #beside: Beside | null = null;

  /** Forgets white space between blocks. False when there is anything else. */
  clearBlank(): boolean {
    if (this.hasText || this.#beside) return false;
    if (this.length > 0) this.#pieces = [];
    this.length = 0;
    return true;
  }

  add(text: string): void {
    this.#pieces.push(text);
    this.length += text.length;
    this.hasText ||= /\S/.test(text);
  }

  /** The text goes on in another line: the next one, and another for each further end. 0 only sees to it that it does. */
  endLine(lines = 1): void {
    this.#open().breaks.push({ at: this.length, lines, isKept: false });
  }

  /** Adds text whose lines and indents are its own. */
  addPreformatted(text: string): void {
    for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', end + 1)) {
      this.#open().breaks.push({ at: this.length + end + 1, lines: 1, isKept: true });
    }
    this.add(text);
  }

  /** Up to here, if it doesn't say where it ends. */
  addSpan(span: Omit<TextSpan, 'end'> & Partial<Pick<TextSpan, 'end'>>): void {
    this.#open().spans.push({ end: this.length, ...span });
  }

  addPicture(picture: Omit<TextPicture, 'at'>): void {
    this.#open().pictures.push({ ...picture, at: this.length });
  }

  /** Up to here. */
  addLink(link: Omit<PlaceLink, 'end'>): void {
    this.#open().links.push({ ...link, end: this.length });
  }

  /** Takes away the white space at the end. */
  trimEnd(): void {
    for (let at = this.#pieces.length - 1; at >= 0; at -= 1) {
      const piece = this.#pieces[at]!;
      const trimmed = piece.trimEnd();
      this.#pieces[at] = trimmed;
      this.length -= piece.length - trimmed.length;
      if (trimmed) break;
    }
    const { breaks = [] } = this.#beside ?? {};
    for (let at = breaks.length - 1; at >= 0 && breaks[at]!.at > this.length; at -= 1) {
      breaks[at]!.at = this.length;
    }
  }

  /** What is added afterwards is another text. */
  finish(): SetText {
    const written = this.#pieces.length === 1 ? this.#pieces[0]! : this.#pieces.join('');
    const beside = this.#beside;
    this.#pieces = [];
    this.#beside = null;
    this.length = 0;
    this.hasText = false;
    this.finished += 1;
    const text = collapseSpace(written);
    return beside
      ? besideText(beside, written, text)
      : { text, look: null, links: [], beginsLine: false, endsLine: false };
  }

  #open(): Beside {
    this.#beside ??= { breaks: [], spans: [], pictures: [], links: [] };
    return this.#beside;
  }
}

function besideText(beside: Beside, written: string, text: string): SetText {
  const places = new Places(written);
  const ends = breaksOf(beside, written, places);
  const breaks = ends.filter(({ at }) => at > 0 && at < text.length);
  const spans = nested(
    beside.spans.map((span) => ({
      ...span,
      start: places.following(span.start),
      end: places.preceding(span.end),
    })),
  );
  /** The place of something that has no text. */
  const pointAt = (at: number) =>
    /\s/.test(written[at - 1] ?? '') ? places.following(at) : places.preceding(at);
  const pictures = beside.pictures.map(({ at, ...picture }) => ({ at: pointAt(at), ...picture }));
  const links = beside.links.map((link) => {
    const isBlank = written.slice(link.start, link.end).trim() === '';
    const start = isBlank ? pointAt(link.start) : places.following(link.start);
    return { ...link, start, end: isBlank ? start : places.preceding(link.end) };
  });
  const look = {
    ...(breaks.length > 0 && { breaks }),
    ...(spans.length > 0 && { spans }),
    ...(pictures.length > 0 && { pictures }),
  };
  return {
    text,
    look: Object.keys(look).length > 0 ? look : null,
    links,
    beginsLine: ends[0]?.at === 0,
    endsLine: ends.at(-1)?.at === text.length,
  };
}

function breaksOf({ breaks }: Beside, written: string, places: Places): LineBreak[] {
  const ends: LineBreak[] = [];
  for (const { at: end, lines, isKept } of breaks) {
    const at = places.following(end);
    const indent = isKept ? indentAt(written, end) : 0;
    const last = ends.at(-1);
    if (last?.at === at) ends[ends.length - 1] = { at, lines: last.lines + lines, indent };
    else ends.push({ at, lines, indent });
  }
  return ends.map((end) => ({ ...end, lines: Math.max(1, end.lines) }));
}

const TAB_WIDTH = 4;
const INDENT = /[^\S\n]*/y;

function indentAt(written: string, at: number): number {
  INDENT.lastIndex = at;
  const [blanks = ''] = INDENT.exec(written) ?? [];
  return blanks.replaceAll('\t', ' '.repeat(TAB_WIDTH)).length;
}

/** Sorted, each wholly within the one around it, and none empty. */
function nested(spans: readonly TextSpan[]): TextSpan[] {
  const around: TextSpan[] = [];
  // They were added where they end: of two that are the same stretch, the inner one came first.
  return spans
    .toReversed()
    .sort((a, b) => a.start - b.start || b.end - a.end)
    .flatMap((span) => {
      while (around.length > 0 && around.at(-1)!.end <= span.start) around.pop();
      const outer = around.at(-1);
      const end = Math.min(span.end, outer?.end ?? span.end);
      // A reading without what it is the reading of is text like any other.
      const isLost = (span.kind === 'rt' || span.kind === 'rp') && outer?.kind !== 'ruby';
      if (end <= span.start || isLost) return [];
      const within = { ...span, end };
      around.push(within);
      return [within];
    });
}

/** Leads places in a text as it is written to places in the same text with single blanks. */
class Places {
  readonly #words: { readonly start: number; readonly end: number; readonly at: number }[] = [];

  constructor(written: string) {
    let at = 0;
    for (const { 0: word, index: start } of written.matchAll(/\S+/g)) {
      this.#words.push({ start, end: start + word.length, at });
      at += word.length + 1;
    }
  }

  /** Where the next character stands. */
  following(offset: number): number {
    const word = this.#words[firstWhere(this.#words.length, (index) => this.#words[index]!.end > offset)];
    return word ? word.at + Math.max(0, offset - word.start) : this.preceding(offset);
  }

  /** The place behind the character before. */
  preceding(offset: number): number {
    const word =
      this.#words[firstWhere(this.#words.length, (index) => this.#words[index]!.start >= offset) - 1];
    return word ? word.at + Math.min(offset, word.end) - word.start : 0;
  }
}
