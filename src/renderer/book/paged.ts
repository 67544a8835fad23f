/** A book in pages. One part of it is on the screen at a time, moved by whole pages; the others lie beside it. */

import { indexIn } from '../../core/book/parts.ts';
import type { PageEstimate } from '../../core/view/reading-bar.ts';
import type { Chapters } from './chapters.ts';
import { type Flow, type HeldPlace, START } from './flow.ts';
import type { Paper } from './paper.ts';
import { boxOf, firstPlace } from './places.ts';

/** Edges are read back in fractions of a px where the display is scaled. */
const EDGE_PX = 1;

export class PagedFlow implements Flow {
  /** The box on the page, and its page. */
  private at = { box: 0, page: 0 };

  constructor(
    private readonly chapters: Chapters,
    private readonly paper: Paper,
  ) {}

  get page(): number {
    return this.pagesBefore(this.at.box) + this.at.page;
  }

  get pages(): number {
    return Math.max(1, this.pagesBefore(this.chapters.boxes.length));
  }

  get estimate(): PageEstimate | null {
    const { box, page } = this.at;
    if (this.chapters.isFixedUpTo(this.chapters.boxes.length)) return null;
    return this.chapters.isFixedUpTo(box, page * this.paper.step) ? 'pages' : 'all';
  }

  get progress(): number {
    return this.pages > 1 ? this.page / (this.pages - 1) : 0;
  }

  turn(by: 1 | -1): boolean {
    const { boxes } = this.chapters;
    const { box, page } = this.at;
    const next = page + by;
    if (next >= 0 && next < (boxes[box]?.length ?? 0)) this.open(box, next);
    else if (boxes[box + by]) this.open(box + by, by > 0 ? 0 : Number.POSITIVE_INFINITY);
    else return false;
    return true;
  }

  gotoPage(page: number): void {
    const { boxes } = this.chapters;
    let rest = Math.min(Math.max(0, page), this.pages - 1);
    let box = 0;
    for (; box < boxes.length - 1 && rest >= boxes[box]!.length; box++) rest -= boxes[box]!.length;
    this.open(box, rest);
  }

  gotoProgress(progress: number): void {
    this.gotoPage(Math.round(progress * (this.pages - 1)));
  }

  gotoChapter(chapter: number): HeldPlace {
    const place = { ...START, chapter };
    this.show(place);
    return { ...place, below: this.belowHeading(chapter) };
  }

  chapterAt({ chapter }: HeldPlace): number {
    return chapter;
  }

  findPlace(): HeldPlace {
    const box = this.chapters.boxes[this.at.box];
    if (!box) return START;
    const edge = this.edge() + EDGE_PX;
    const { element, ...place } = firstPlace(box, ({ right }) => right > edge);
    const heading = place.paragraph === 0 ? this.chapters.heading(place.chapter) : null;
    const isAtHeading = heading
      ? heading.getBoundingClientRect().right > edge
      : place.paragraph === 0 && this.at.page === 0;
    const isBelowHeading = isAtHeading || !element;
    const below = isBelowHeading
      ? this.belowHeading(place.chapter)
      : this.below(boxOf(element, place.offset).top);
    return { ...place, below, isAtHeading };
  }

  show({ offset, isAtHeading, ...place }: HeldPlace): void {
    const box = this.chapters.indexOf(place);
    this.open(box, 0);
    const heading = isAtHeading ? this.chapters.heading(place.chapter) : null;
    const element = heading ?? this.chapters.paragraph(place);
    if (element) this.open(box, this.pageAt(boxOf(element, heading ? 0 : offset).left - this.edge()));
  }

  paragraphsOnScreen(): readonly HTMLElement[] {
    const { part, paragraphs } = this.chapters.boxes[this.at.box] ?? {};
    const end = this.edge() + this.paper.layout.contentWidth;
    const following = part ? (paragraphs ?? []).slice(Math.max(0, indexIn(part, this.findPlace()))) : [];
    const beyond = following.findIndex((element) => element.getBoundingClientRect().left >= end);
    return beyond < 0 ? following : following.slice(0, beyond);
  }

  /** The pictures of this page and of the ones beside it. */
  picturesNear(): readonly HTMLImageElement[] {
    const { boxes } = this.chapters;
    const { box, page } = this.at;
    const near = (index: number, shown: number) =>
      (boxes[index]?.pictures ?? []).filter(({ at }) => Math.abs(this.pageAt(at) - shown) <= 1);
    return [
      ...near(box - 1, (boxes[box - 1]?.length ?? 0) + page),
      ...near(box, page),
      ...near(box + 1, page - (boxes[box]?.length ?? 0)),
    ].map(({ image }) => image);
  }

  private open(box: number, page: number): void {
    const { boxes, content } = this.chapters;
    if (!boxes[box]) return;
    const { element, length } = this.chapters.ready(box);
    this.at = { box, page: Math.min(page, length - 1) };
    element.style.setProperty('--page', String(this.at.page));
    if (element.classList.contains('on')) return;
    content.querySelector(':scope > .on')?.classList.remove('on');
    element.classList.add('on');
  }

  /** The page of a box, so many px from its start. */
  private pageAt(distance: number): number {
    return Math.max(0, Math.floor((distance + EDGE_PX) / this.paper.step));
  }

  /** How far below the page's upper edge the text of a chapter begins that is on the page with its heading. */
  private belowHeading(chapter: number): number {
    const heading = this.chapters.heading(chapter);
    return heading ? this.below(heading.getBoundingClientRect().bottom) : this.paper.layout.margin;
  }

  /** With the margin, which is above the text in a scroll, too. */
  private below(y: number): number {
    return y - this.chapters.content.getBoundingClientRect().top + this.paper.layout.margin;
  }

  private pagesBefore(box: number): number {
    return this.chapters.boxes.slice(0, box).reduce((sum, { length }) => sum + length, 0);
  }

  /** The left edge of the page. */
  private edge(): number {
    return this.chapters.content.getBoundingClientRect().left;
  }
}
