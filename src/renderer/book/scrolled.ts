/** A book as one scroll. Chapters out of sight keep their room and are not laid out. */

import { firstWhere } from '../../core/book/first-where.ts';
import type { PageEstimate } from '../../core/view/reading-bar.ts';
import type { Chapters } from './chapters.ts';
import { type Flow, type HeldPlace, START } from './flow.ts';
import type { PartBox } from './part-box.ts';
import { boxOf, firstPlace } from './places.ts';

/** One step of reading, as a share of the view's height. */
const STEP = 0.92;
/** A chapter whose heading stands so far down has begun, as a share of the height. */
const HEADING_REACH = 0.35;
/** Pictures so near are fetched. */
const PICTURE_REACH_PX = 600;
const EDGE_PX = 1;

export class ScrolledFlow implements Flow {
  constructor(
    private readonly chapters: Chapters,
    private readonly viewport: HTMLElement,
  ) {}

  get page(): number {
    const { scrollTop, clientHeight } = this.viewport;
    return Math.min(this.pages - 1, Math.round(scrollTop / Math.max(1, clientHeight)));
  }

  get pages(): number {
    const { scrollHeight, clientHeight } = this.viewport;
    return Math.max(1, Math.ceil(scrollHeight / Math.max(1, clientHeight)));
  }

  get estimate(): PageEstimate | null {
    const { boxes } = this.chapters;
    if (this.chapters.isFixedUpTo(boxes.length)) return null;
    const index = this.firstBox(({ bottom }) => bottom > this.top);
    const above = this.top - (boxes[index]?.element.getBoundingClientRect().top ?? this.top);
    return this.chapters.isFixedUpTo(index, Math.max(0, above)) ? 'pages' : 'all';
  }

  get progress(): number {
    return this.way > 0 ? Math.min(1, Math.max(0, this.viewport.scrollTop / this.way)) : 0;
  }

  turn(by: 1 | -1): boolean {
    const { scrollTop, clientHeight } = this.viewport;
    this.scrollTo(scrollTop + by * STEP * clientHeight);
    return Math.abs(this.viewport.scrollTop - scrollTop) >= EDGE_PX;
  }

  gotoPage(page: number): void {
    this.scrollTo(page * this.viewport.clientHeight);
  }

  gotoProgress(progress: number): void {
    this.scrollTo(progress * this.way);
  }

  gotoChapter(chapter: number): HeldPlace {
    if (chapter === 0) {
      this.scrollTo(0);
      return this.findPlace();
    }
    const beginning = () => this.chapters.beginning(chapter).getBoundingClientRect().top;
    this.bring(() => beginning() - this.top);
    // At the end of the book it may stand below others, which can't go higher.
    const first = this.chapters.paragraph({ chapter, paragraph: 0 });
    return first ? { ...START, chapter, below: boxOf(first, 0).top - beginning() } : this.findPlace();
  }

  /** The one whose heading stands first, else the last that has begun. */
  chapterAt({ chapter, isAtHeading }: HeldPlace): number {
    if (isAtHeading) return chapter;
    const reach = this.top + HEADING_REACH * this.viewport.clientHeight;
    const last = this.chapters.boxes[this.firstBox(({ top }) => top > reach) - 1];
    const first = last?.part[0].chapter ?? 0;
    const headings = [...(last?.flow.querySelectorAll<HTMLElement>('.chapter') ?? [])];
    const isBelow = (at: number) => headings[at]!.getBoundingClientRect().top > reach;
    const begun = headings[firstWhere(headings.length, isBelow) - 1];
    if (begun) return Number(begun.dataset.ch);
    // Above its heading, the chapter before still goes on.
    return headings[0]?.dataset.ch === String(first) ? Math.max(0, first - 1) : first;
  }

  findPlace(): HeldPlace {
    const { top } = this;
    const isReached = ({ bottom }: DOMRect) => bottom > top + EDGE_PX;
    const { length } = this.chapters.boxes;
    if (length === 0) return START;
    const box = this.chapters.ready(Math.min(this.firstBox(isReached), length - 1));
    const { element, ...place } = firstPlace(box, isReached);
    const below = element ? boxOf(element, place.offset).top - top : 0;
    return { ...place, below, isAtHeading: place.paragraph === 0 && place.offset === 0 && below > 0 };
  }

  show({ below, offset, ...place }: HeldPlace): void {
    const element = this.chapters.paragraph(place);
    if (element) this.bring(() => boxOf(element, offset).top - this.top - below);
  }

  paragraphsOnScreen(): readonly HTMLElement[] {
    const [top, bottom] = [this.top, this.top + this.viewport.clientHeight];
    return this.boxesWithin(0).flatMap(({ paragraphs }) =>
      (paragraphs ?? []).filter((paragraph) => {
        const box = paragraph.getBoundingClientRect();
        return box.bottom > top && box.top < bottom;
      }),
    );
  }

  picturesNear(): readonly HTMLImageElement[] {
    const [first, last] = [-PICTURE_REACH_PX, this.viewport.clientHeight + PICTURE_REACH_PX];
    return this.boxesWithin(PICTURE_REACH_PX).flatMap(({ element, pictures }) => {
      const start = element.getBoundingClientRect().top - this.top;
      return pictures.filter(({ at }) => start + at > first && start + at < last).map(({ image }) => image);
    });
  }

  private scrollTo(top: number): void {
    this.viewport.scrollTop = top;
    if (this.chapters.boxes.length > 0) this.show(this.findPlace());
  }

  /** Scrolls by what is missing. What comes near on the way is laid out first: it may turn out longer or shorter. */
  private bring(missing: () => number): void {
    for (const isLast of [false, false, true]) {
      const way = missing();
      if (Math.abs(way) >= EDGE_PX) this.viewport.scrollTop += way;
      if (!isLast) this.readyNear();
    }
  }

  /** Lays out what will be seen next. */
  private readyNear(): void {
    for (const box of this.boxesWithin(this.viewport.clientHeight)) {
      this.chapters.ready(this.chapters.boxes.indexOf(box));
    }
  }

  private boxesWithin(reach: number): readonly PartBox[] {
    const [top, bottom] = [this.top - reach, this.top + this.viewport.clientHeight + reach];
    const { boxes } = this.chapters;
    return boxes.slice(
      this.firstBox((box) => box.bottom > top),
      this.firstBox((box) => box.top >= bottom),
    );
  }

  private firstBox(holds: (box: DOMRect) => boolean): number {
    const { boxes } = this.chapters;
    return firstWhere(boxes.length, (index) => holds(boxes[index]!.element.getBoundingClientRect()));
  }

  private get top(): number {
    return this.viewport.getBoundingClientRect().top;
  }

  /** The longest way to scroll. */
  private get way(): number {
    return this.viewport.scrollHeight - this.viewport.clientHeight;
  }
}
