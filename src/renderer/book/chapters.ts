/**
 * The chapters of the open book, in boxes that each begin on a new page. A box holds one part: a chapter, a stretch of one
 * that is far too long, or several that share their pages. It is drawn when it is needed and laid out apart from all others:
 * turning a page costs the same in a tale and in a novel of three million characters, whatever its chapters are.
 */

import type { DocumentModel, ParagraphPlace, Passage } from '../../core/book/document.ts';
import { IN_TITLE } from '../../core/book/footnotes.ts';
import { estimateLines, isLatin, isPlate } from '../../core/book/length.ts';
import { indexIn, type Part, partsOf, partWith } from '../../core/book/parts.ts';
import { drawnTitle } from '../../core/book/title.ts';
import { MARGIN } from '../../core/paper/line-length.ts';
import { totalPages } from '../../core/paper/page-measures.ts';
import { narrowApostrophes } from '../dom/apostrophes.ts';
import { element } from '../dom/element.ts';
import { hasItsRoom } from './figures.ts';
import { fitPictures } from './fit-pictures.ts';
import { fitFormulas } from './formula.ts';
import { pullUpLastCharacters } from './last-lines.ts';
import { raiseNoteNumbers } from './note-numbers.ts';
import type { Paper } from './paper.ts';
import { headingElement, inLines, paragraphElement } from './paragraphs.ts';
import type { PartBox } from './part-box.ts';
import { placeOf } from './places.ts';

export interface Painter {
  /** Gives a paragraph its text. */
  paint(paragraph: HTMLElement, text: string, place: ParagraphPlace): void;
  /** Null for a paragraph without one. */
  figureAt(place: ParagraphPlace): HTMLElement | null;
}

export class Chapters {
  /** One for each of the parts. */
  boxes: readonly PartBox[] = [];
  private parts: readonly Part[] = [];
  private doc: DocumentModel = { title: '', chapters: [] };
  private paper: Paper | undefined;

  constructor(
    readonly content: HTMLElement,
    private readonly painter: Painter,
  ) {}

  open(doc: DocumentModel): void {
    this.doc = doc;
    this.parts = partsOf(doc);
    this.boxes = this.parts.map(createBox);
    this.content.replaceChildren();
    this.content.classList.toggle('shared-pages', doc.chaptersSharePages === true);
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
      const lines = box.part.reduce((sum, { chapter, from, to }) => {
        const paragraphs = this.doc.chapters[chapter]!.paragraphs.slice(from, to);
        return sum + estimateLines({ paragraphs }, perLine);
      }, 0);
      const pages = Math.ceil(lines / (paper.lines * paper.layout.columns));
      setLength(box, paper, paper.isPaged ? pages : lines * paper.lineHeight);
      box.isMeasured = false;
    }
  }

  get isMeasured(): boolean {
    return this.boxes.every((box) => box.isMeasured && box.isPainted);
  }

  /** Whether nothing will move any more of what stands before a place: in a box, so many px from its start. */
  isFixedUpTo(index: number, at = 0): boolean {
    const reaches = (box: PartBox | undefined, to: number) =>
      box === undefined || (box.isMeasured && box.firstUnknown >= to);
    const before = this.boxes.slice(0, index).every((box) => reaches(box, Number.POSITIVE_INFINITY));
    return before && (at === 0 || reaches(this.boxes[index], at));
  }

  /** The longest box's pages. */
  get longest(): number {
    return this.boxes.reduce((most, { length }) => Math.max(most, length), 0);
  }

  /** The index of the box with this paragraph; −1 for a chapter that the book doesn't have. */
  indexOf(place: ParagraphPlace): number {
    return partWith(this.parts, place);
  }

  /** A picture in this paragraph has changed the room that the text takes. */
  forgetLength(place: ParagraphPlace): void {
    this.boxes[this.indexOf(place)]!.isMeasured = false;
  }

  /** The box as it is to be seen: drawn, painted and laid out. */
  ready(index: number): PartBox {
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
    return index < 0 ? null : paragraphIn(this.ready(index), place);
  }

  /** Null also for one that isn't drawn. */
  drawnParagraph(place: ParagraphPlace): HTMLElement | null {
    const box = this.boxes[this.indexOf(place)];
    return box ? paragraphIn(box, place) : null;
  }

  /** The title above a chapter's text. Null where the text has it itself, or there is none. */
  heading(chapter: number): HTMLElement | null {
    const index = this.indexOf({ chapter, paragraph: 0 });
    return index < 0 ? null : this.ready(index).flow.querySelector(`h2.chapter[data-ch="${chapter}"]`);
  }

  /** What stands first of a chapter. */
  beginning(chapter: number): HTMLElement {
    const place = { chapter, paragraph: 0 };
    const { part, element } = this.ready(this.indexOf(place));
    if (part[0].chapter === chapter) return element;
    return this.heading(chapter) ?? this.paragraph(place) ?? element;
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

  private draw(box: PartBox): void {
    box.paragraphs = box.part.flatMap((passage) => this.drawPassage(passage, box));
  }

  /** Answers its paragraphs, as they then stand in the box. */
  private drawPassage({ chapter, from, to }: Passage, { element, flow }: PartBox): readonly HTMLElement[] {
    const contents = this.doc.chapters[chapter]!;
    const paragraphs = contents.paragraphs.slice(from, to).map((_, at) => {
      const place = { chapter, paragraph: from + at };
      return paragraphElement(contents, place, this.painter.figureAt(place));
    });
    if (isPlate(contents)) element.classList.add('plate');
    const rows = inLines(paragraphs, contents);
    flow.append(...rows);
    const title = from === 0 ? drawnTitle(contents) : '';
    if (title) {
      const heading = headingElement(title, chapter, title === contents.title ? contents.struckTitle : []);
      if (title === contents.title) raiseNoteNumbers(heading, this.doc, { chapter, paragraph: IN_TITLE });
      narrowApostrophes(heading);
      heading.classList.toggle('chapter-number', title !== contents.title);
      flow.insertBefore(heading, rows.find((row) => !row.matches('.chapter-number')) ?? null);
    }
    return paragraphs;
  }
}

const paragraphIn = ({ part, paragraphs }: PartBox, place: ParagraphPlace): HTMLElement | null =>
  paragraphs?.[indexIn(part, place)] ?? null;

function createBox(part: Part): PartBox {
  const flow = element('div', { className: 'flow' });
  return {
    part,
    element: element('section', {}, flow),
    flow,
    paragraphs: null,
    pictures: [],
    isPainted: false,
    length: 1,
    isMeasured: false,
    firstUnknown: 0,
  };
}

function measure(box: PartBox, paper: Paper): void {
  // The style sheet keeps it from being laid out while it is out of sight.
  box.element.style.contentVisibility = 'visible';
  fitFormulas(box.flow, paper);
  pullUpLastCharacters(box.paragraphs!, paper.fontSize);
  fitPictures(box, paper);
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
  box.firstUnknown = box.pictures.find(({ image }) => !hasItsRoom(image))?.at ?? Number.POSITIVE_INFINITY;
  box.isMeasured = true;
  box.element.style.contentVisibility = '';
}

function setLength(box: PartBox, { isPaged }: Paper, length: number): void {
  box.length = length;
  // What a chapter out of sight takes of the scroll.
  box.element.style.containIntrinsicBlockSize = isPaged ? '' : `${length}px`;
}
