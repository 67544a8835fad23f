/** A book in pages. One chapter is on the screen at a time, moved by whole pages; the others lie beside it. */

import type { Chapters } from './chapters.ts';
import type { Flow, HeldPlace } from './flow.ts';
import type { Paper } from './paper.ts';
import { boxOf, firstPlace } from './places.ts';

/** Edges are read back in fractions of a px where the display is scaled. */
const EDGE_PX = 1;

export class PagedFlow implements Flow {
  private at = { chapter: 0, page: 0 };

  constructor(
    private readonly chapters: Chapters,
    private readonly paper: Paper,
  ) {}

  get page(): number {
    return this.pagesBefore(this.at.chapter) + this.at.page;
  }

  get pages(): number {
    return Math.max(1, this.pagesBefore(this.chapters.boxes.length));
  }

  get progress(): number {
    return this.pages > 1 ? this.page / (this.pages - 1) : 0;
  }

  get chapter(): number {
    return this.at.chapter;
  }

  turn(by: 1 | -1): boolean {
    const { boxes } = this.chapters;
    const { chapter, page } = this.at;
    const next = page + by;
    if (next >= 0 && next < (boxes[chapter]?.length ?? 0)) this.open(chapter, next);
    else if (boxes[chapter + by]) this.open(chapter + by, by > 0 ? 0 : Number.POSITIVE_INFINITY);
    else return false;
    return true;
  }

  gotoPage(page: number): void {
    const { boxes } = this.chapters;
    let rest = Math.min(Math.max(0, page), this.pages - 1);
    let chapter = 0;
    for (; chapter < boxes.length - 1 && rest >= boxes[chapter]!.length; chapter++) {
      rest -= boxes[chapter]!.length;
    }
    this.open(chapter, rest);
  }

  gotoProgress(progress: number): void {
    this.gotoPage(Math.round(progress * (this.pages - 1)));
  }

  gotoChapter(chapter: number): void {
    this.open(chapter, 0);
  }

  findPlace(): HeldPlace {
    const { chapter } = this.at;
    const { left, top } = this.chapters.content.getBoundingClientRect();
    const paragraphs = this.chapters.boxes[chapter]?.paragraphs ?? [];
    const place = firstPlace(chapter, paragraphs, ({ right }) => right > left + EDGE_PX);
    const element = paragraphs[place.paragraph];
    // A heading above it, and the margin, are above it in a scroll too.
    const below = element ? boxOf(element, place.offset).top - top + this.paper.layout.margin : 0;
    return { ...place, below };
  }

  show({ chapter, paragraph, offset }: HeldPlace): void {
    this.open(chapter, 0);
    const element = this.chapters.paragraph({ chapter, paragraph });
    if (element) this.open(chapter, this.pageAt(boxOf(element, offset).left - this.edge()));
  }

  paragraphsOnScreen(): readonly HTMLElement[] {
    const { chapter, paragraph } = this.findPlace();
    const end = this.edge() + this.paper.layout.contentWidth;
    const following = (this.chapters.boxes[chapter]?.paragraphs ?? []).slice(paragraph);
    const beyond = following.findIndex((element) => element.getBoundingClientRect().left >= end);
    return beyond < 0 ? following : following.slice(0, beyond);
  }

  /** Those of this page and of the ones beside it. */
  picturesNear(): readonly HTMLImageElement[] {
    const { boxes } = this.chapters;
    const { chapter, page } = this.at;
    const near = (index: number, shown: number) =>
      (boxes[index]?.pictures ?? []).filter(({ at }) => Math.abs(this.pageAt(at) - shown) <= 1);
    return [
      ...near(chapter - 1, (boxes[chapter - 1]?.length ?? 0) + page),
      ...near(chapter, page),
      ...near(chapter + 1, page - (boxes[chapter]?.length ?? 0)),
    ].map(({ image }) => image);
  }

  private open(chapter: number, page: number): void {
    const { boxes, content } = this.chapters;
    if (!boxes[chapter]) return;
    const { element, length } = this.chapters.ready(chapter);
    this.at = { chapter, page: Math.min(page, length - 1) };
    element.style.setProperty('--page', String(this.at.page));
    if (element.classList.contains('on')) return;
    content.querySelector(':scope > .on')?.classList.remove('on');
    element.classList.add('on');
  }

  /** The page of a chapter, so many px from its start. */
  private pageAt(distance: number): number {
    return Math.max(0, Math.floor((distance + EDGE_PX) / this.paper.step));
  }

  private pagesBefore(chapter: number): number {
    return this.chapters.boxes.slice(0, chapter).reduce((sum, { length }) => sum + length, 0);
  }

  /** The left edge of the page. */
  private edge(): number {
    return this.chapters.content.getBoundingClientRect().left;
  }
}
