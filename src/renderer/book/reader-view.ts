/**
 * Shows one book on paper, in pages or as one scroll. The reader's place is a character of the book and stays the same one
 * until the reader moves: whatever changes the look, the columns or a picture's size leads back to it.
 */

import type { KoviReader } from '../../bridge/api.ts';
import type { Annotation } from '../../core/book/annotation.ts';
import type {
  BookPlace,
  BookRange,
  Chapter,
  DocumentModel,
  ParagraphPlace,
} from '../../core/book/document.ts';
import { hasHeading } from '../../core/book/title.ts';
import { type FogBlob, serializeFog } from '../../core/fog/blob.ts';
import { fitColumns } from '../../core/paper/line-length.ts';
import { type PagingLevel, pagingLevelOf } from '../../core/paper/page-measures.ts';
import { getFontSize } from '../../core/paper/typography.ts';
import type { OptionSet } from '../../core/view/display-options.ts';
import type { PageEstimate } from '../../core/view/reading-bar.ts';
import { charOffsetAtPoint } from '../fog/hit.ts';
import { keepSelection } from '../fog/selection.ts';
import type { BookSelection, NotesReader } from '../notes/annotated-view.ts';
import { Chapters } from './chapters.ts';
import { keepClicks } from './clicks.ts';
import { createFigures, type Figures } from './figures.ts';
import type { HeldPlace } from './flow.ts';
import { type BookFog, createBookFog } from './fog.ts';
import { BookMarks } from './marks.ts';
import { BookPages } from './pages.ts';
import { BookPainter, isSameParagraph } from './painter.ts';
import { colourFound, fitInLine } from './paragraphs.ts';
import { placeOf, rangeIn } from './places.ts';
import { keepSelectionOnPage, selectionIn } from './selection.ts';
import { WayBack } from './way-back.ts';

export interface ReaderViewChange {
  readonly mode: 'paged' | 'scroll';
  /** From 1. */
  readonly page: number;
  readonly pages: number;
  readonly estimate: PageEstimate | null;
  readonly columns: number;
  /** The one that is read, or the last one before it that has a heading. */
  readonly chapter: Chapter | null;
  readonly pagingLevel: PagingLevel;
}

/** What a search has found. */
export interface FoundRange extends BookRange {
  /** Not in a paragraph, but in the title that stands above the chapter. */
  readonly isInTitle?: boolean;
}

export type OptionAnswer = { readonly ok: true } | { readonly ok: false; readonly reason: string };

const START_OPTIONS: OptionSet = {
  paging: 'on',
  columns: 'auto',
  fog: 'off',
  fogGrain: 'sentence',
  fogRadius: 'medium',
  fogDensity: 'medium',
};

const FLASH_MS = 1600;
/** The time until a book that has left the screen is cleared away. The elements of a long one take much memory. */
const CLEAR_DELAY_MS = 500;

export class ReaderView implements NotesReader {
  doc: DocumentModel | null = null;
  /** All that were given, also those that no longer fit the book. */
  annotations: readonly Annotation[] = [];
  options = START_OPTIONS;
  fontSize = getFontSize('medium');
  readonly fog: BookFog;

  private readonly chapters: Chapters;
  private readonly paging: BookPages;
  private readonly figures: Figures;
  private readonly marks = new BookMarks();
  private readonly painter: BookPainter;
  private readonly arriving: { readonly picture: HTMLImageElement; readonly change: () => void }[] = [];
  /** The chapter last gone to, and where that was. */
  private chosen: { readonly chapter: number; readonly place: HeldPlace } | null = null;
  private clearing: ReturnType<typeof setTimeout> | undefined;
  private changeListener: (change: ReaderViewChange) => void = () => {};
  private leaveListener = () => {};
  private readonly way = new WayBack(
    () => this.paging.holdPlace(),
    () => this.leaveListener(),
  );

  constructor(
    readonly viewport: HTMLElement,
    readonly content: HTMLElement,
    koviReader: Pick<KoviReader, 'asset' | 'tryDrawing' | 'project'>,
  ) {
    this.figures = createFigures(koviReader, (image, change) => this.changeFigure(image, change));
    this.fog = createBookFog(this, koviReader.project);
    this.painter = new BookPainter(this.figures, this.fog, this.marks);
    this.chapters = new Chapters(content, this.painter);
    this.paging = new BookPages(
      viewport,
      this.chapters,
      () => ({ isPaged: this.isPaged, columns: this.options.columns, fontSize: this.fontSize }),
      () => this.settled(),
    );
    keepSelectionOnPage(viewport, content);
    keepClicks(viewport);
  }

  // The book

  /** The book's place on the disk, where its pictures and its fog are kept: to be told before `load`. */
  setSource(path: string | null): void {
    this.figures.open(path);
    this.fog.progress.open(path);
  }

  /** Shows the first page at once; the rest is laid out afterwards. */
  load(doc: DocumentModel, annotations: readonly Annotation[] = [], options: OptionSet = {}): void {
    clearTimeout(this.clearing);
    this.doc = doc;
    this.options = { ...this.options, ...options };
    this.annotations = annotations;
    this.marks.open(doc, annotations);
    this.painter.open(doc);
    this.fog.reset();
    this.chapters.open(doc);
    this.content.dataset.fogDensity = this.options.fogDensity;
    this.paging.open();
    this.way.forget();
  }

  /** Leaves an empty page. */
  unload(): void {
    this.rest();
    this.setSource(null);
    clearTimeout(this.clearing);
    this.doc = null;
    // Nothing is drawn anew: the paragraphs go with the document.
    this.annotations = [];
    this.marks.open(null, []);
    this.painter.open(null);
    this.chapters.open({ title: '', chapters: [] });
  }

  /** The book leaves the screen: nothing goes on unseen. */
  rest(): void {
    this.paging.rest();
    this.fog.reset();
    this.fog.progress.flush();
    clearTimeout(this.clearing);
    this.clearing = setTimeout(() => this.chapters.clear(), CLEAR_DELAY_MS);
  }

  /** One listener, for every move and every new layout. */
  onChange(listener: (change: ReaderViewChange) => void): void {
    this.changeListener = listener;
  }

  // The look

  /** For another size of the window. */
  relayout(): void {
    if (this.doc) this.paging.relayout();
  }

  setFontSize(id: string): void {
    this.fontSize = getFontSize(id);
    this.relayout();
  }

  /** The colours of the paper have changed. */
  repaintFigures(): void {
    for (const picture of this.paging.flow.picturesNear()) this.fog.paintFigure(picture);
  }

  /**
   * Refuses columns that the window can't hold; then nothing changes. Columns chosen before are no reason to refuse pages:
   * as in a window that became narrower, they come back when there is room.
   */
  setOptions(patch: OptionSet): OptionAnswer {
    const before = this.options;
    const next = { ...before, ...patch };
    if (next.paging !== 'off' && patch.columns !== undefined) {
      const fit = fitColumns(this.viewport.clientWidth, this.fontSize, next.columns);
      if (!fit.ok) return fit;
    }
    this.options = next;
    this.content.dataset.fogDensity = next.fogDensity;
    if (next.fog !== before.fog) {
      this.fog.reset();
      this.paintAnew();
    } else if (next.fogDensity !== before.fogDensity) this.repaintFigures();
    this.relayout();
    return { ok: true };
  }

  get isPaged(): boolean {
    return this.options.paging !== 'off';
  }

  /** Where the picture can be had from now; null where it can't. */
  addressOf(picture: HTMLImageElement): Promise<string | null> {
    return this.figures.addressOf(picture);
  }

  // Moving

  get page(): number {
    return this.paging.flow.page;
  }

  get pages(): number {
    return this.paging.flow.pages;
  }

  get isLaidOut(): boolean {
    return this.chapters.isMeasured;
  }

  get progress(): number {
    return this.paging.flow.progress;
  }

  restoreProgress(progress: number): void {
    this.paging.gotoProgress(progress);
  }

  /** False at the end of the book. */
  nextPage(): boolean {
    return this.turn(1);
  }

  /** False at the start of the book. */
  prevPage(): boolean {
    return this.turn(-1);
  }

  /** From 1. */
  gotoPage(number: number): void {
    this.way.lead(() => this.paging.move(() => this.paging.flow.gotoPage(number - 1)));
  }

  gotoChapter(chapter: number): boolean {
    const hasGone = this.way.lead(() => this.openChapter(chapter));
    this.chosen = hasGone ? { chapter, place: this.paging.holdPlace() } : null;
    return hasGone;
  }

  /** Goes to where a person was reading before they went to a page, a chapter, a note or a hit; from there, here again. */
  goBack(): void {
    const place = this.way.take();
    if (place) this.paging.goTo(place);
  }

  onLeave(listener: () => void): void {
    this.leaveListener = listener;
  }

  /** What stands first on the page. */
  place(): BookPlace {
    const { chapter, paragraph, offset } = this.paging.holdPlace();
    return { chapter, paragraph, offset };
  }

  /** False for a place that the book doesn't have. Who is led to a chapter's beginning sees its heading. */
  reveal(place: BookPlace, below = 0): boolean {
    // A chapter may be only a title, and have no paragraph.
    if (place.paragraph === 0 && place.offset === 0 && below === 0) return this.openChapter(place.chapter);
    if (!this.chapters.paragraph(place)) return false;
    this.paging.goTo({ ...place, below, isAtHeading: false });
    return true;
  }

  revealParagraph(chapter: number, paragraph: number): boolean {
    return this.way.lead(() => this.reveal({ chapter, paragraph, offset: 0 }));
  }

  /** Goes to a mark, also where it isn't drawn itself: merged into another one, or under fog. */
  revealAnnotation(id: string): boolean {
    const annotation = this.annotations.find((each) => each.id === id);
    if (!annotation) return false;
    const { chapter, paragraph, start: offset } = this.marks.placeOf(annotation) ?? annotation;
    const middle = this.viewport.clientHeight / 2;
    if (!this.way.lead(() => this.reveal({ chapter, paragraph, offset }, middle))) return false;
    const element = this.chapters.paragraph({ chapter, paragraph })!;
    const mark = this.markOf(id);
    mark?.focus({ preventScroll: true });
    flash(mark ?? element);
    return true;
  }

  /** Goes to what a search has found, clears it of fog and colours it; null takes the colour away. */
  showFound(found: FoundRange | null): void {
    if (found?.isInTitle) {
      this.painter.found = null;
      this.way.lead(() => this.openChapter(found.chapter));
      colourFound(this.chapters.heading(found.chapter), found);
      return;
    }
    this.painter.found = found;
    const paragraph = found && this.chapters.paragraph(found);
    colourFound(paragraph, found);
    if (!found || !paragraph) return;
    const { chapter, start, end } = found;
    this.way.lead(() => this.reveal({ ...found, offset: start }, this.viewport.clientHeight / 2));
    this.revealAt(chapter, found.paragraph, start, end);
  }

  /**
   * The first paragraph behind the part of the book that is on the page. Null at the end, and where the book scrolls: only
   * in pages nothing else is there to be read.
   */
  get following(): ParagraphPlace | null {
    const { boxes } = this.chapters;
    const next = boxes[boxes.findIndex(({ element }) => element.classList.contains('on')) + 1];
    if (!this.isPaged || !next) return null;
    const [{ chapter, from }] = next.part;
    return { chapter, paragraph: from };
  }

  /** The chapter that the reader would name. */
  get chapter(): number {
    return this.paging.chapter;
  }

  /** The paragraph at the top of the page. */
  currentPosition(): ParagraphPlace {
    const { chapter, paragraph } = this.paging.flow.findPlace();
    return { chapter, paragraph };
  }

  /** Where the book scrolls, a paragraph counts once it has come to the upper half. */
  isParagraphOnScreen(chapter: number, paragraph: number): boolean {
    const element = this.paragraphsOnScreen().find((each) =>
      isSameParagraph(placeOf(each), { chapter, paragraph }),
    );
    if (!element || this.isPaged) return element !== undefined;
    const { top, height } = this.viewport.getBoundingClientRect();
    return element.getBoundingClientRect().top <= top + height / 2;
  }

  paragraphsOnScreen(): readonly HTMLElement[] {
    return this.paging.flow.paragraphsOnScreen();
  }

  // Reading aloud

  /** Marks the paragraph of the sentence that is being read, or none, and answers the sentence itself. */
  setNarrationHighlight(sentence: BookRange | null): Range | null {
    const marked = this.content.querySelector('.narrating');
    const paragraph = sentence && this.chapters.paragraph(sentence);
    if (marked !== paragraph) marked?.classList.remove('narrating');
    paragraph?.classList.add('narrating');
    return paragraph && rangeIn(paragraph, sentence!);
  }

  /** What stands first on the page, also where the place held is another one on it. */
  firstPlace(): BookPlace {
    return this.paging.flow.findPlace();
  }

  /** Null beside the text, and where a click turns the page. */
  placeAtPoint(x: number, y: number): BookPlace | null {
    const paragraph = document.elementFromPoint(x, y)?.closest<HTMLElement>('[data-p]');
    if (!paragraph || this.viewport.classList.contains('at-edge')) return null;
    return { ...placeOf(paragraph), offset: Math.max(0, charOffsetAtPoint(paragraph, x, y)) };
  }

  // Fog

  /** Clears a match, widened to the grain. False when it was clear already. */
  revealAt(chapter: number, paragraph: number, from = 0, to = from + 1): boolean {
    const element = this.fog.isOn && this.chapters.paragraph({ chapter, paragraph });
    return element ? this.fog.reveal(element, from, Math.max(to, from + 1)) : false;
  }

  /** Veils everything again, in the store as well. */
  resetFog(): void {
    this.fog.progress.clear();
    this.repaintFog();
  }

  exportFog(): FogBlob {
    return serializeFog(this.fog.progress.state);
  }

  importFog(blob: unknown): void {
    this.fog.progress.replace(blob);
    this.repaintFog();
  }

  /** Brings back what is stored for the open book. Nothing is saved for it before. */
  async restoreFog(): Promise<void> {
    if (await this.fog.progress.restore()) this.repaintFog();
  }

  get fogUnlockedChars(): number {
    return this.fog.progress.state.unlockedChars;
  }

  // Notes

  /** Draws these in place of the ones before. Nothing moves on the page. */
  setAnnotations(annotations: readonly Annotation[]): void {
    this.annotations = annotations;
    const touched = this.marks.replace(annotations);
    this.repaint(touched.flatMap((place) => this.chapters.drawnParagraph(place) ?? []));
  }

  /** Null when nothing is selected, or only blanks. */
  selection(): BookSelection | null {
    return this.doc && selectionIn(this.content, this.doc);
  }

  /**
   * The chapter that is read, however many pages it has. Of those that share their pages all: they read as one text, until a
   * reader chooses one of them.
   */
  selectChapter(): void {
    // Whoever moves on has another place.
    const chosen = this.chosen?.place === this.paging.holdPlace() ? this.chosen.chapter : null;
    const chapter = chosen ?? (this.doc?.chaptersSharePages ? null : this.chapter);
    const wanted = chapter === null ? '[data-ch]' : `[data-ch="${chapter}"]`;
    const texts = [...this.chapters.boxes.entries()]
      .filter(([, { part }]) => chapter === null || part.some((passage) => passage.chapter === chapter))
      .flatMap(([index]) => [...this.chapters.ready(index).flow.querySelectorAll(wanted)]);
    const [first, last] = [texts[0], texts.at(-1)];
    if (first && last) document.getSelection()?.setBaseAndExtent(first, 0, last, last.childNodes.length);
  }

  // Within

  private openChapter(chapter: number): boolean {
    if (!this.doc?.chapters[chapter]) return false;
    this.paging.gotoChapter(chapter);
    return true;
  }

  private turn(by: 1 | -1): boolean {
    let hasMoved = false;
    this.paging.move(() => {
      hasMoved = this.paging.flow.turn(by);
    });
    return hasMoved;
  }

  private settled(): void {
    for (const picture of this.paging.flow.picturesNear()) {
      this.figures.load(picture);
      this.fog.paintFigure(picture);
    }
    this.changeListener(this.change());
  }

  /** A picture has come, or couldn't. Those that come together are shown together: a page may have a hundred. */
  private changeFigure(picture: HTMLImageElement, change: () => void): void {
    if (this.arriving.push({ picture, change }) === 1) setTimeout(() => this.showArrived());
  }

  /** The text beside them may move, the reader's place doesn't. */
  private showArrived(): void {
    const arrived = this.arriving.splice(0).filter(({ picture }) => picture.isConnected);
    this.paging.keepPlace(() => {
      for (const { picture, change } of arrived) {
        change();
        fitInLine(picture.parentElement!);
        const paragraph = picture.closest('p')!;
        const place = placeOf(paragraph);
        if (paragraph.matches('.sign') && !this.painter.isSign(place)) this.chapters.paint(paragraph);
        this.chapters.forgetLength(place);
      }
    });
    // Its veil is made from the picture itself.
    for (const { picture } of arrived) {
      picture.decode().then(
        () => this.fog.paintFigure(picture),
        () => {},
      );
    }
  }

  /** A paragraph, and the signs that are veiled with its text. */
  private withSigns(paragraph: HTMLElement): readonly HTMLElement[] {
    const signs = this.painter.signsBeside(placeOf(paragraph));
    return [paragraph, ...signs.flatMap((place) => this.chapters.drawnParagraph(place) ?? [])];
  }

  /** Whatever was selected stays so, and a mark keeps the keyboard. */
  repaint(paragraphs: readonly HTMLElement[]): void {
    const focused = this.content.contains(document.activeElement) ? document.activeElement : null;
    keepSelection(paragraphs, () => {
      for (const paragraph of paragraphs.flatMap((each) => this.withSigns(each)))
        this.chapters.paint(paragraph);
    });
    if (!(focused instanceof HTMLElement) || focused.isConnected) return;
    (this.markOf(focused.dataset.id ?? '') ?? this.viewport).focus({ preventScroll: true });
  }

  private markOf(id: string): HTMLElement | null {
    const mark = this.content.querySelector<HTMLElement>(`mark[data-id="${CSS.escape(id)}"]`);
    if (mark) mark.tabIndex = -1;
    return mark;
  }

  private repaintFog(): void {
    if (this.fog.isOn) this.paintAnew();
  }

  private paintAnew(): void {
    this.paging.keepPlace(() => this.chapters.paintAnew());
  }

  private change(): ReaderViewChange {
    const { flow, paper } = this.paging;
    const { doc, chapter: current } = this;
    let index = current;
    while (index >= 0 && doc && !hasHeading(doc.chapters[index]!)) index--;
    return {
      mode: paper.isPaged ? 'paged' : 'scroll',
      page: flow.page + 1,
      pages: flow.pages,
      estimate: flow.estimate,
      columns: paper.layout.columns,
      // A book of pictures has no headings.
      chapter: doc?.chapters[index < 0 ? current : index] ?? null,
      pagingLevel: pagingLevelOf(paper.isPaged ? this.chapters.longest * paper.step : 0),
    };
  }
}

function flash(element: HTMLElement): void {
  element.classList.remove('ann-flash');
  // The animation begins anew only if a layout saw the element without it.
  element.getBoundingClientRect();
  element.classList.add('ann-flash');
  setTimeout(() => element.classList.remove('ann-flash'), FLASH_MS);
}
