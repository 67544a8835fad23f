/**
 * Gives the paragraphs of the open book what is seen of them: the text under its marks or its fog, signs in their line, and
 * figures above their words.
 */

import type { BookRange, DocumentModel, ParagraphPlace } from '../../core/book/document.ts';
import { lookOfSign, Signs } from '../../core/book/signs.ts';
import { narrowApostrophes } from '../dom/apostrophes.ts';
import type { Painter } from './chapters.ts';
import type { Figures } from './figures.ts';
import type { BookFog } from './fog.ts';
import type { BookMarks } from './marks.ts';
import { raiseNoteNumbers } from './note-numbers.ts';
import { becomeFigure, colourFound, fitInLine, markedText, replaceText } from './paragraphs.ts';

export class BookPainter implements Painter {
  /** What a search has found: it is coloured whenever its paragraph is painted. */
  found: BookRange | null = null;

  private doc: DocumentModel | null = null;
  private readonly signs: Signs;

  constructor(
    private readonly figures: Figures,
    private readonly fog: BookFog,
    private readonly marks: BookMarks,
  ) {
    this.signs = new Signs(figures.isHigh);
  }

  open(doc: DocumentModel | null): void {
    this.doc = doc;
  }

  paint(paragraph: HTMLElement, text: string, place: ParagraphPlace): void {
    const chapter = this.chapterOf(place);
    const sign = this.signs.at(chapter, place.paragraph);
    if (!sign && paragraph.matches('.sign')) becomeFigure(paragraph, this.figureAt(place)!, text);
    const content = this.fog.isOn ? this.fog.textOf(text, place) : markedText(text, this.marks.within(place));
    if (sign) content.prepend(this.veilBeside(place));
    const look = sign ? lookOfSign(sign) : chapter.looks?.[place.paragraph];
    replaceText(paragraph, content, look);
    if (look?.pictures) this.keepRooms(paragraph);
    raiseNoteNumbers(paragraph, this.doc!, place);
    narrowApostrophes(paragraph);
    if (this.found && isSameParagraph(place, this.found)) colourFound(paragraph, this.found);
  }

  /** Null for a sign as well, and for a picture that the book hides. */
  figureAt(place: ParagraphPlace): HTMLElement | null {
    const { assets, looks, paragraphs } = this.chapterOf(place);
    const asset = assets?.[place.paragraph];
    const isSeen = asset && !looks?.[place.paragraph]?.isHidden && !this.isSign(place);
    return isSeen ? this.figures.create(asset, paragraphs[place.paragraph]!) : null;
  }

  /** A picture may be known to be none only once its file has come. */
  isSign(place: ParagraphPlace): boolean {
    return this.signs.at(this.chapterOf(place), place.paragraph) !== null;
  }

  /** Those that are veiled with a paragraph's text. */
  signsBeside(place: ParagraphPlace): readonly ParagraphPlace[] {
    const signs = this.signs.beside(this.chapterOf(place), place.paragraph);
    return signs.map((paragraph) => ({ ...place, paragraph }));
  }

  private chapterOf({ chapter }: ParagraphPlace) {
    return this.doc!.chapters[chapter]!;
  }

  private keepRooms(paragraph: HTMLElement): void {
    for (const picture of paragraph.querySelectorAll<HTMLImageElement>('.glyph > img')) {
      this.figures.keepRoom(picture);
      fitInLine(picture.parentElement!);
    }
  }

  /** An empty piece that looks as the text beside a sign does: whoever clears that sees the sign as well. */
  private veilBeside({ chapter, paragraph }: ParagraphPlace): Node {
    const contents = this.doc!.chapters[chapter]!;
    const beside = this.fog.isOn ? this.signs.textBeside(contents, paragraph) : null;
    if (beside === null) return new Text();
    const pieces = this.fog.textOf(contents.paragraphs[beside]!, { chapter, paragraph: beside });
    const nearest = beside < paragraph ? pieces.lastChild : pieces.firstChild;
    return nearest instanceof Element ? nearest.cloneNode(false) : new Text();
  }
}

export function isSameParagraph(one: ParagraphPlace, other: ParagraphPlace): boolean {
  return one.chapter === other.chapter && one.paragraph === other.paragraph;
}
