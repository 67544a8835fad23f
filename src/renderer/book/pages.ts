/**
 * Where the reader is in the laid-out book. The place is a character and stays the same one until the reader moves: whatever
 * changes the look, the columns or a picture's size leads back to it. What is on the page is laid out at once, the rest of
 * the book in slices afterwards.
 */

import type { Chapters } from './chapters.ts';
import type { Flow, HeldPlace } from './flow.ts';
import { PagedFlow } from './paged.ts';
import { applyPaper, fitPaper, type Paper, type PaperWish } from './paper.ts';
import { ScrolledFlow } from './scrolled.ts';

/** The longest that laying out the rest of the book keeps the window from answering. */
const SLICE_MS = 12;

export class BookPages {
  paper: Paper;
  flow: Flow;
  /** Null when it must be looked up on the page. */
  private held: HeldPlace | null = null;
  /** A share of the book, to go to once its length is known. */
  private wanted: number | null = null;
  private scrolledTo = 0;
  private frame = 0;
  private slices: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly viewport: HTMLElement,
    private readonly chapters: Chapters,
    private readonly wishNow: () => PaperWish,
    /** Something else is on the page, or the same on another page. */
    private readonly onSettled: () => void,
  ) {
    this.paper = this.fitPaper();
    this.flow = this.createFlow();
    viewport.addEventListener('scroll', () => {
      this.frame ||= requestAnimationFrame(() => this.scrolled());
    });
  }

  /** Another book: shows its first page. */
  open(): void {
    this.layOut(this.fitPaper());
    this.viewport.scrollTop = 0;
    this.move(() => this.flow.gotoPage(0));
  }

  /** For another room, another size of text or other wishes. */
  relayout(): void {
    if (!this.isShown) return;
    // Before the paper is fitted: that may turn a scroll into pages, in which the place can't be found.
    const place = this.holdPlace();
    const paper = this.fitPaper();
    if (JSON.stringify(paper) === JSON.stringify(this.paper)) return;
    this.layOut(paper);
    this.flow.show(place);
    this.settle();
  }

  /** Makes a change that may move text, and leads back to the place. */
  keepPlace(change: () => void): void {
    const place = this.isShown && this.holdPlace();
    change();
    // A book that has left the screen has no layout. It gets one when it is opened again.
    if (!place) return;
    this.flow.show(place);
    this.settle();
  }

  /** The reader goes somewhere else: to a place to be held, or to what will then stand first on the page. */
  move(go: () => void, place: HeldPlace | null = null): void {
    this.wanted = null;
    go();
    this.held = place;
    this.settle();
  }

  gotoChapter(chapter: number): void {
    this.wanted = null;
    this.held = this.flow.gotoChapter(chapter);
    this.settle();
  }

  /** The one that the reader would name. */
  get chapter(): number {
    return this.flow.chapterAt(this.holdPlace());
  }

  /** Pictures that come afterwards may move the place to another page. */
  goTo(place: HeldPlace): void {
    this.move(() => this.flow.show(place), place);
  }

  gotoProgress(progress: number): void {
    this.move(() => this.flow.gotoProgress(progress));
    if (!this.chapters.isMeasured) this.wanted = progress;
  }

  /** What stands first on the page, or stood there before the look changed. */
  holdPlace(): HeldPlace {
    if (this.hasScrolled()) this.held = null;
    this.held ??= this.flow.findPlace();
    return this.held;
  }

  /** The book leaves the screen: nothing goes on unseen. */
  rest(): void {
    clearTimeout(this.slices);
  }

  private get isShown(): boolean {
    return this.viewport.clientWidth > 0;
  }

  /** Pages have room that a scroll leaves to the reading bar and to its own: so the viewport has to be theirs already. */
  private fitPaper(): Paper {
    const wish = this.wishNow();
    this.viewport.dataset.flow = wish.isPaged ? 'paged' : 'scroll';
    const { clientWidth: width, clientHeight: height } = this.viewport;
    return fitPaper({ width, height }, wish);
  }

  private layOut(paper: Paper): void {
    this.paper = paper;
    applyPaper(this.chapters.content, paper);
    this.chapters.layOut(paper);
    this.flow = this.createFlow();
  }

  private createFlow(): Flow {
    return this.paper.isPaged
      ? new PagedFlow(this.chapters, this.paper)
      : new ScrolledFlow(this.chapters, this.viewport);
  }

  private hasScrolled(): boolean {
    if (this.paper.isPaged) return false;
    const { scrollTop, scrollHeight, clientHeight } = this.viewport;
    // In a taller window the end of the book is pushed down, and nobody has moved.
    const left = Math.min(this.scrolledTo, scrollHeight - clientHeight);
    return Math.abs(scrollTop - left) >= 1;
  }

  private scrolled(): void {
    this.frame = 0;
    if (!this.hasScrolled()) return;
    this.wanted = null;
    this.keepPlace(() => {});
  }

  private settle(): void {
    this.scrolledTo = this.viewport.scrollTop;
    this.onSettled();
    clearTimeout(this.slices);
    if (!this.chapters.isMeasured) this.slices = setTimeout(() => this.measureOn());
  }

  private measureOn(): void {
    const place = this.holdPlace();
    const isLeft = this.chapters.measureSome(this.chapters.indexOf(place), SLICE_MS);
    // In a scroll, what was laid out above the place may have moved it.
    if (!this.paper.isPaged) this.flow.show(place);
    this.scrolledTo = this.viewport.scrollTop;
    if (isLeft) this.slices = setTimeout(() => this.measureOn());
    else if (this.wanted !== null) this.gotoProgress(this.wanted);
    else this.onSettled();
  }
}
