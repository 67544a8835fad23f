/**
 * The chapters of the open book, each in a box of its own that begins on a new page; one that is far too long has several.
 * A box is drawn when it is needed and laid out apart from all others: turning a page costs the same in a tale and in a
 * novel of three million characters, whatever its chapters are.
 */

import type { DocumentModel, ParagraphPlace, Passage } from '../../core/book/document.ts';
import { drawnTitle, estimateLines, isLatin, isPlate } from '../../core/book/length.ts';
import { partsOf, partWith } from '../../core/book/parts.ts';
import { signAt } from '../../core/book/signs.ts';
import { MARGIN } from '../../core/paper/line-length.ts';
import { totalPages } from '../../core/paper/page-measures.ts';
import { element } from '../dom/element.ts';
import type { ChapterBox } from './chapter-box.ts';
import { fitFormulas } from './formula.ts';
import { pullUpLastCharacters } from './last-lines.ts';
import type { Paper } from './paper.ts';
import { headingElement, inLines, paragraphElement } from './paragraphs.ts';

export interface Painter {
  /** Gives a paragraph its text. */
  paint(paragraph: HTMLElement, text: string, place: ParagraphPlace): void;
  createFigure(asset: string, alt: string): HTMLElement;
}

export class Chapters {
  boxes: readonly ChapterBox[] = [];
  private doc: DocumentModel = { title: '', chapters: [] };
  private paper: Paper | undefined;

  constructor(
    readonly content: HTMLElement,
    private readonly painter: Painter,
  ) {}

  open(doc: DocumentModel): void {
    this.doc = doc;
    this.boxes = partsOf(doc).map(createBox);
    this.content.replaceChildren();
    this.attachScrolled();
    // Decides on hyphens and on the shape of quotation marks.
    this.content.lang = isLatin(doc) ? 'en' : 'zh-CN';
  }

  /** Gives up what is drawn; it is drawn again when it is needed. */
  clear(): void {
    this.open(this.doc);
  }

  /** For another paper. Lengths are estimates until the chapters are laid out on it. */
  layOut(paper: Paper): void {
    this.paper = paper;
    this.attachScrolled();
    const perLine = (paper.measure / paper.fontSize) * (this.content.lang === 'en' ? 2 : 1);
    for (const box of this.boxes) {
      const paragraphs = this.doc.chapters[box.chapter]!.paragraphs.slice(box.from, box.to);
      const lines = estimateLines({ paragraphs }, perLine);
      const pages = Math.ceil(lines / (paper.lines * paper.layout.columns));
      setLength(box, paper, paper.isPaged ? pages : lines * paper.lineHeight);
      box.isMeasured = false;
    }
  }

  /** No length is an estimate. */
  get isMeasured(): boolean {
    return this.boxes.every((box) => box.isMeasured && box.isPainted);
  }

  /** The longest box's pages. */
  get longest(): number {
    return this.boxes.reduce((most, { length }) => Math.max(most, length), 0);
  }

  /** The index of the box with this paragraph; −1 for a chapter that the book doesn't have. */
  indexOf(place: ParagraphPlace): number {
    return partWith(this.boxes, place);
  }

  /** A picture in this paragraph has changed the room that the text takes. */
  forgetLength(place: ParagraphPlace): void {
    this.boxes[this.indexOf(place)]!.isMeasured = false;
  }

  /** The box as it is to be seen: drawn, painted and laid out. */
  ready(index: number): ChapterBox {
    const box = this.boxes[index]!;
    if (!box.element.parentNode) this.attach(index);
    if (!box.paragraphs) this.draw(box);
    if (!box.isPainted) {
      for (const paragraph of box.paragraphs!) this.paint(paragraph);
      box.isPainted = true;
    }
    if (!box.isMeasured) measure(box, this.paper!);
    return box;
  }

  /** Null for a paragraph that the book doesn't have. */
  paragraph(place: ParagraphPlace): HTMLElement | null {
    const index = this.indexOf(place);
    return index < 0
      ? null
      : (this.ready(index).paragraphs![place.paragraph - this.boxes[index]!.from] ?? null);
  }

  /** Null also for one that isn't drawn. */
  drawnParagraph(place: ParagraphPlace): HTMLElement | null {
    const box = this.boxes[this.indexOf(place)];
    return box?.paragraphs?.[place.paragraph - box.from] ?? null;
  }

  /** The title above a chapter's text. Null where the text has it itself, or there is none. */
  heading(chapter: number): HTMLElement | null {
    const index = this.indexOf({ chapter, paragraph: 0 });
    return index < 0 ? null : this.ready(index).flow.querySelector<HTMLElement>('h2.chapter');
  }

  paint(paragraph: HTMLElement): void {
    const place = placeOf(paragraph);
    const { dir } = paragraph;
    // While the text is to decide, the browser asks all of it anew for each piece that comes.
    paragraph.dir = '';
    this.painter.paint(paragraph, this.doc.chapters[place.chapter]!.paragraphs[place.paragraph]!, place);
    paragraph.dir = dir;
  }

  /** Every paragraph looks different now, and takes the same room. */
  paintAnew(): void {
    for (const box of this.boxes) box.isPainted = false;
  }

  /** Lays out boxes from one on until the time is up. False when none is left. */
  measureSome(from: number, ms: number): boolean {
    const deadline = performance.now() + ms;
    const { length } = this.boxes;
    for (let step = 0; step < length; step++) {
      const index = (from + step) % length;
      const { isMeasured, isPainted } = this.boxes[index]!;
      if (isMeasured && isPainted) continue;
      if (performance.now() > deadline) return true;
      this.ready(index);
    }
    return false;
  }

  /** In a scroll the length of every box counts, drawn or not. */
  private attachScrolled(): void {
    const isWhole = this.content.childElementCount === this.boxes.length;
    if (this.paper?.isPaged === false && !isWhole) {
      this.content.replaceChildren(...this.boxes.map(({ element }) => element));
    }
  }

  /** Puts a box at its place in the page once it is needed: a thousand empty ones would hold up the first page. */
  private attach(index: number): void {
    let before = index - 1;
    while (before >= 0 && !this.boxes[before]!.element.parentNode) before -= 1;
    if (before >= 0) this.boxes[before]!.element.after(this.boxes[index]!.element);
    else this.content.prepend(this.boxes[index]!.element);
  }

  private draw(box: ChapterBox): void {
    const chapter = this.doc.chapters[box.chapter]!;
    box.paragraphs = chapter.paragraphs.slice(box.from, box.to).map((text, at) => {
      const asset = signAt(chapter, box.from + at) ? null : chapter.assets?.[box.from + at];
      const figure = asset ? this.painter.createFigure(asset, text) : null;
      return paragraphElement(chapter, box.chapter, box.from + at, figure);
    });
    box.element.classList.toggle('plate', isPlate(chapter));
    const title = box.from === 0 ? drawnTitle(chapter, box.chapter) : '';
    if (title) box.flow.append(headingElement(title, box.chapter));
    box.flow.append(...inLines(box.paragraphs, (at) => chapter.looks?.[box.from + at]?.joins !== undefined));
  }
}

export function placeOf({ dataset }: HTMLElement): ParagraphPlace {
  return { chapter: Number(dataset.ch), paragraph: Number(dataset.p) };
}

function createBox(part: Passage): ChapterBox {
  const flow = element('div', { className: 'flow' });
  return {
    ...part,
    element: element('section', {}, flow),
    flow,
    paragraphs: null,
    pictures: [],
    isPainted: false,
    length: 1,
    isMeasured: false,
  };
}

function measure(box: ChapterBox, paper: Paper): void {
  // The style sheet keeps it from being laid out while it is out of sight.
  box.element.style.contentVisibility = 'visible';
  fitFormulas(box.flow);
  pullUpLastCharacters(box.paragraphs!, paper.fontSize);
  const start = box.element.getBoundingClientRect();
  const flow = box.flow.getBoundingClientRect();
  // The browser reads back fractions of a px where the display is scaled.
  const width = Math.round(flow.right - start.left) - 1;
  setLength(
    box,
    paper,
    paper.isPaged ? totalPages(width, paper.layout.contentWidth, MARGIN.GAP) : flow.height,
  );
  box.pictures = [...box.flow.querySelectorAll<HTMLImageElement>('[data-asset]')].map((image) => {
    const { left, top } = image.getBoundingClientRect();
    return { image, at: paper.isPaged ? left - start.left : top - start.top };
  });
  box.isMeasured = true;
  box.element.style.contentVisibility = '';
}

function setLength(box: ChapterBox, { isPaged }: Paper, length: number): void {
  box.length = length;
  // What a chapter out of sight takes of the scroll.
  box.element.style.containIntrinsicBlockSize = isPaged ? '' : `${length}px`;
}
