/**
 * One open PDF file in the window: its pages one under another like prints on the paper, the current one at the top. At
 * most the current page and its neighbours are drawn, one at a time; a page turned meanwhile counts at once.
 */

import { mayFail } from '../../core/app/faults.ts';
import { type Words, wordsOf } from '../../core/pdf/printed-words.ts';
import { FoggedPictures, type FoggedPicturesContext } from '../fog/fogged-pictures.ts';
import type { Point } from '../fog/gestures.ts';
import type { FogPicture } from '../fog/region-veil.ts';
import { type Destination, type PdfPlace, placeOf } from './link-target.ts';
import { linksOf } from './links.ts';
import { type PdfOutlineEntry, readOutline } from './outline.ts';
import { isSameRoom, type PageBox, type PageDrawing, type Pages, type Room, roomOf } from './page-box.ts';
import { createPageTexts } from './page-texts.ts';

export interface PdfViewContext extends FoggedPicturesContext {
  /** Another page shows, or the same one at another size. */
  readonly onChange: () => void;
  /** A link or the contents lead the reader away, and there is a way back. */
  readonly onLeave: () => void;
}

export interface PageMatch {
  /** From 1. */
  readonly page: number;
  /** The page was shown already. */
  readonly within: boolean;
  /** From 1. */
  readonly matchOnPage: number;
  readonly totalOnPage: number;
}

/** What of a page is at the top of the view, as a share of its height; or its end at the foot. */
type PagePart = number | 'end';

/** Where a reader is in a file, to the line. */
interface Spot {
  /** From 0. */
  readonly page: number;
  readonly part: PagePart;
  /** What is in the middle of the view, as a share of all there is to scroll sideways. */
  readonly across: number;
}

/** How a window shows a file: read anew, the file goes on with it. */
export interface PdfLook {
  readonly spot: Spot;
  readonly zoom: number;
  readonly found: Found;
}

/** What was looked for last, on which page, and which of its places there was gone to. */
interface Found {
  readonly page: number;
  readonly words: Words;
  readonly active: number;
}

const ZOOM_STEP = 1.2;
const ZOOM_MIN = 0.5;
const ZOOM_MAX = 3;
/** So many pages may be drawn until the renderer is tidied up, as soon as it has had nothing to do for a while. */
const MOST_KEPT = 60;
const REST_MS = 1000;
const IN_THE_MIDDLE: ScrollIntoViewOptions = { block: 'center', inline: 'center' };
/** So much of the paper shows above a page. */
const EDGE_PX = 12;

/** Where the view is scrolled to when the page begins at its upper edge, and ends at its lower one. */
const topOf = (page: HTMLElement) => page.offsetTop - EDGE_PX;
const endOf = (page: HTMLElement, host: HTMLElement) =>
  page.offsetTop + page.offsetHeight + EDGE_PX - host.clientHeight;

export class PdfView extends FoggedPictures {
  readonly #pages: Pages;
  readonly #onChange: () => void;
  readonly #onLeave: () => void;
  readonly #texts;
  readonly #boxes = new Map<number, PageBox>();
  #page: number;
  /** With which part the current page comes and stays, whatever is drawn around it, until the reader scrolls. */
  #part: PagePart = 0;
  /** Null: the view stays where it is sideways. */
  #across: number | null = null;
  /** Where the reader was when a link led away, for the way back. */
  #left: Spot | null = null;
  #zoom = 1;
  /** The page at the top of the view; the current one, once that is drawn. */
  #shown = -1;
  #drawing: PageDrawing | null;
  #pass: Promise<void> | null = null;
  /** Lies there until the first page is drawn. */
  #sheet: HTMLElement | null = null;
  #found: Found = { page: 0, words: wordsOf(''), active: 0 };
  /** Where the view was scrolled to by this class. */
  #scrolledTo = 0;
  readonly #closing = new AbortController();
  #isClosed = false;
  /** Pages drawn since the renderer was last tidied up. */
  #kept = 0;
  #tidying: ReturnType<typeof setTimeout> | undefined;

  /**
   * `first`: the page to begin with, which may be drawn already. `before`: how the window has shown the same file until
   * now.
   */
  constructor(context: PdfViewContext, pages: Pages, first: PageDrawing, before: PdfLook | null) {
    super(context);
    this.#onChange = context.onChange;
    this.#onLeave = context.onLeave;
    this.#pages = pages;
    this.#texts = createPageTexts(pages.document);
    this.#page = first.index;
    this.#drawing = first;
    if (before) {
      const { spot, zoom, found } = before;
      this.#page = Math.min(spot.page, this.pages - 1);
      this.#part = spot.part;
      this.#across = spot.across;
      this.#zoom = zoom;
      this.#found = found;
    }
    const { signal } = this.#closing;
    this.host.addEventListener('scroll', () => this.#followScroll(), { passive: true, signal });
    void this.#draw();
  }

  get pages(): number {
    return this.#pages.document.numPages;
  }

  /** From 0. */
  get page(): number {
    return this.#page;
  }

  /** The page on the screen, while a later one is still being drawn. */
  get shownPage(): number {
    return this.#shown < 0 ? this.#page : this.#shown;
  }

  /** Whether the current page is on the screen. */
  get isSettled(): boolean {
    return this.#shown === this.#page;
  }

  get look(): PdfLook {
    return { spot: this.#spot, zoom: this.#zoom, found: this.#found };
  }

  /** Done when the current page and its neighbours are drawn. */
  drawn(): Promise<void> {
    return this.#draw();
  }

  // Turning pages

  /** `page` counts from 1. Done when the pages are drawn. */
  gotoPage(page: number, part: PagePart = 0, across: number | null = null): Promise<void> {
    this.#page = Math.max(0, Math.min(page, this.pages) - 1);
    this.#part = part;
    this.#across = across;
    this.liftStroke();
    this.#keepOnly((index) => index === this.#shown || this.#isWanted(index));
    if (this.#drawing && !this.#isWanted(this.#drawing.index)) this.#drawing.cancel();
    if (this.#boxes.has(this.#page)) this.#show();
    return this.#draw();
  }

  /** Where a link or the contents lead: with the point at the top of the view. */
  async goTo({ page, point }: PdfPlace): Promise<void> {
    this.#left = this.#spot;
    this.#onLeave();
    const proxy = point && (await this.#pages.document.getPage(page + 1).catch(mayFail));
    if (!point || !proxy) return this.gotoPage(page + 1);
    const viewport = proxy.getViewport({ scale: 1 });
    const [, down] = viewport.convertToViewportPoint(...point) as [number, number];
    await this.gotoPage(page + 1, Math.max(0, Math.min(1, down / viewport.height)));
  }

  /** To where the reader was when he was led away; the next time, to where he is now. */
  goBack(): void {
    if (!this.#left) return;
    const { page, part, across } = this.#left;
    this.#left = this.#spot;
    void this.gotoPage(page + 1, part, across);
  }

  /** How many px of the current page lie below the view, or above it. */
  hidden(below: boolean): number {
    const box = this.#boxes.get(this.#page)?.element;
    if (!box) return 0;
    return below ? endOf(box, this.host) - this.host.scrollTop : this.host.scrollTop - topOf(box);
  }

  nextPage(): boolean {
    if (this.#page >= this.pages - 1) return false;
    void this.gotoPage(this.#page + 2);
    return true;
  }

  prevPage(part?: PagePart): boolean {
    if (this.#page <= 0) return false;
    void this.gotoPage(this.#page, part);
    return true;
  }

  /** The text of the page on the screen. */
  selectPage(): void {
    const text = this.#boxes.get(this.shownPage)?.element.querySelector('.pdf-text-layer');
    if (text) document.getSelection()?.selectAllChildren(text);
  }

  // Size

  /** 1 fits the width. */
  get zoom(): number {
    return this.#zoom;
  }

  async setZoom(factor: number): Promise<void> {
    const zoom = Math.min(ZOOM_MAX, Math.max(ZOOM_MIN, Math.round(factor * 100) / 100));
    if (zoom === this.#zoom) return;
    this.#zoom = zoom;
    const drawn = this.relayout();
    this.#onChange();
    await drawn;
  }

  zoomIn = (): Promise<void> => this.setZoom(this.#zoom * ZOOM_STEP);
  zoomOut = (): Promise<void> => this.setZoom(this.#zoom / ZOOM_STEP);
  resetZoom = (): Promise<void> => this.setZoom(1);

  /** Draws the pages for the room there is now. Until that is done, the current one shows as it is, enlarged. */
  relayout(): Promise<void> {
    const room = this.#room;
    if (this.#drawing && !isSameRoom(this.#drawing.room, room)) this.#drawing.cancel();
    this.#keepOnly((index, box) => index === this.#shown || isSameRoom(box.room, room));
    const shown = this.#boxes.get(this.#shown);
    if (shown) {
      this.#keepingPlace(() => shown.stretch(room));
      this.paintFog(shown.picture);
    }
    return this.#draw();
  }

  // Contents and finding

  getOutline(): Promise<readonly PdfOutlineEntry[]> {
    return readOutline(this.#pages.document);
  }

  /** The pages, from 0, that hold the query. */
  async findAll(query: string): Promise<readonly number[]> {
    const words = wordsOf(query);
    const pages: number[] = [];
    for (let page = 0; page < this.pages; page++) if (await this.#texts.has(page, words)) pages.push(page);
    return pages;
  }

  /** Whether there was nothing to look through: none of the pages that were searched has any text. */
  isWithoutText(): Promise<boolean> {
    return this.#texts.areEmpty();
  }

  /** Both go round the end of the file. −1 when no page holds the query. */
  findNextPage = (query: string): Promise<number> => this.#findPage(wordsOf(query), 1);
  findPrevPage = (query: string): Promise<number> => this.#findPage(wordsOf(query), -1);

  /** Marks the query on the current page and shows its first place; returns the number of places. */
  highlightMatches(query: string): number {
    this.#found = { page: this.#page, words: wordsOf(query), active: 0 };
    return this.#mark(true);
  }

  /** To the next place on this page, then to the next page that has one. Null when there is none. */
  nextMatch = (query: string): Promise<PageMatch | null> => this.#stepMatch(query, 1);
  prevMatch = (query: string): Promise<PageMatch | null> => this.#stepMatch(query, -1);

  override destroy(): void {
    super.destroy();
    this.#isClosed = true;
    this.#closing.abort();
    clearTimeout(this.#tidying);
    this.#drawing?.cancel();
    this.#drawing = null;
    this.#sheet?.remove();
    this.#keepOnly(() => false);
    this.#pages.close();
  }

  // Fog

  protected override pictureAt({ x, y }: Point): FogPicture | null {
    const box = document.elementFromPoint(x, y)?.closest('.pdf-page-wrap');
    return [...this.#boxes.values()].find(({ element }) => element === box)?.picture ?? null;
  }

  protected override get pictures(): readonly FogPicture[] {
    return [...this.#boxes.values()].map(({ picture }) => picture);
  }

  // Drawing

  get #room(): Room {
    return roomOf(this.host, this.#zoom);
  }

  #isWanted(index: number): boolean {
    return Math.abs(index - this.#page) <= 1;
  }

  /** The next page to draw: the current one first. */
  #missing(): number | undefined {
    const room = this.#room;
    return [this.#page, this.#page + 1, this.#page - 1].find((index) => {
      const box = this.#boxes.get(index);
      return index >= 0 && index < this.pages && !(box && isSameRoom(box.room, room));
    });
  }

  #draw(): Promise<void> {
    this.#pages.keepPictures((index) => this.#isWanted(index));
    if (this.#missing() === undefined) return Promise.resolve();
    this.#pass ??= this.#drawMissing();
    return this.#pass;
  }

  async #drawMissing(): Promise<void> {
    for (let index = this.#missing(); index !== undefined; index = this.#missing()) {
      this.#drawing ??= this.#pages.draw(index, this.#room);
      const { index: drawn, box } = this.#drawing;
      if (this.#boxes.size === 0) void this.#showSheet(this.#drawing);
      const result = await box.catch(mayFail);
      this.#drawing = null;
      if (result && !this.#isClosed && this.#isWanted(drawn)) this.#put(drawn, result);
      else result?.remove();
      if (this.#isClosed) return;
    }
    this.#pass = null;
    this.#tidySoon();
  }

  async #showSheet(drawing: PageDrawing): Promise<void> {
    const sheet = await drawing.sheet();
    if (drawing !== this.#drawing) return;
    this.#sheet?.remove();
    this.#sheet = sheet;
    this.host.append(sheet);
  }

  /** The renderer keeps something of every page it has drawn, and can forget it only while it draws nothing. */
  #tidySoon(): void {
    clearTimeout(this.#tidying);
    if (this.#kept < MOST_KEPT) return;
    this.#tidying = setTimeout(() => {
      this.#kept = 0;
      // A page turned just now comes first.
      this.#pages.document.cleanup(true).catch(mayFail);
    }, REST_MS);
  }

  #put(index: number, box: PageBox): void {
    this.#kept++;
    this.#sheet?.remove();
    this.#sheet = null;
    this.#keepingPlace(() => {
      this.#boxes.get(index)?.remove();
      this.#boxes.set(index, box);
      const below = Math.min(...[...this.#boxes.keys()].filter((other) => other > index));
      this.host.insertBefore(box.element, this.#boxes.get(below)?.element ?? null);
    });
    void this.#addLinks(index, box);
    this.paintFog(box.picture);
    if (index === this.#page && !this.isSettled) this.#show();
    if (index === this.#found.page) this.#mark(false);
  }

  async #addLinks(index: number, box: PageBox): Promise<void> {
    const { document } = this.#pages;
    const follow = async (destination: Destination) => {
      const place = await placeOf(document, destination);
      if (place) await this.goTo(place);
    };
    const page = await document.getPage(index + 1).catch(mayFail);
    if (page)
      box.element.append(...(await linksOf(page, (destination) => void follow(destination).catch(mayFail))));
  }

  /** Brings the current page, which is drawn, to the top. */
  #show(): void {
    this.#shown = this.#page;
    this.#keepOnly((index) => this.#isWanted(index));
    this.#scrollTo(this.#part, this.#across ?? this.#seenAcross);
    this.#onChange();
  }

  #keepOnly(isKept: (index: number, box: PageBox) => boolean): void {
    this.#keepingPlace(() => {
      for (const [index, box] of this.#boxes) {
        if (isKept(index, box)) continue;
        this.#boxes.delete(index);
        box.remove();
      }
    });
  }

  /** Whatever the change does above the reader, the same spot of the page stays where it is. */
  #keepingPlace(change: () => void): void {
    const part = this.isSettled && !this.#hasScrolled ? this.#part : this.#seenPart;
    const across = this.#seenAcross;
    change();
    this.#scrollTo(part, across);
  }

  /** Brings this part of the page at the top to the upper edge. */
  #scrollTo(part: PagePart, across: number): void {
    const { host } = this;
    const page = this.#boxes.get(this.#shown)?.element;
    if (page) {
      host.scrollTop =
        part === 'end' ? Math.max(topOf(page), endOf(page, host)) : topOf(page) + part * page.offsetHeight;
    }
    host.scrollLeft = across * host.scrollWidth - host.clientWidth / 2;
    this.#scrolledTo = host.scrollTop;
  }

  /** Where the reader is, or is about to be. */
  get #spot(): Spot {
    const page = this.#page;
    if (!this.isSettled) return { page, part: this.#part, across: this.#across ?? this.#seenAcross };
    return { page, part: this.#hasScrolled ? this.#seenPart : this.#part, across: this.#seenAcross };
  }

  /** The view isn't where this class has scrolled it to. */
  get #hasScrolled(): boolean {
    return Math.abs(this.host.scrollTop - this.#scrolledTo) >= 2;
  }

  /** What of the page at the top is above the view, as a share. */
  get #seenPart(): number {
    const page = this.#boxes.get(this.#shown)?.element;
    return page ? (this.host.scrollTop - topOf(page)) / page.offsetHeight : 0;
  }

  get #seenAcross(): number {
    const { scrollLeft, clientWidth, scrollWidth } = this.host;
    return (scrollLeft + clientWidth / 2) / scrollWidth;
  }

  /**
   * Who drags the scroll bar, or is read to from page to page, moves the view himself: then the page in its middle is the
   * current one, and the next one is drawn.
   */
  #followScroll(): void {
    if (!this.isSettled || !this.#hasScrolled) return;
    const { scrollTop, clientHeight } = this.host;
    const middle = scrollTop + clientHeight / 2;
    const found = [...this.#boxes].find(([, { element }]) => {
      return element.offsetTop <= middle && middle < element.offsetTop + element.offsetHeight;
    });
    const isOther = found !== undefined && found[0] !== this.#page;
    if (isOther) this.#page = this.#shown = found[0];
    this.#part = this.#seenPart;
    this.#scrolledTo = scrollTop;
    if (!isOther) return;
    this.#keepOnly((index) => this.#isWanted(index));
    this.#onChange();
    void this.#draw();
  }

  // Finding

  async #findPage(words: Words, step: 1 | -1): Promise<number> {
    const { pages } = this;
    const from = this.#page;
    for (let n = 1; n <= pages; n++) {
      const page = (from + step * n + pages) % pages;
      if (await this.#texts.has(page, words)) return page;
    }
    return -1;
  }

  async #stepMatch(query: string, step: 1 | -1): Promise<PageMatch | null> {
    const words = wordsOf(query);
    const { page, active } = this.#found;
    const next = active + step;
    if (words.text === this.#found.words.text && page === this.#page && this.#places[next]) {
      this.#found = { ...this.#found, active: next };
      const totalOnPage = this.#reach();
      return { page: page + 1, within: true, matchOnPage: next + 1, totalOnPage };
    }
    // Nothing else stays marked, also where these words aren't found.
    const isOther = words.text !== this.#found.words.text;
    const sought = { page: -1, words, active: 0 };
    this.#found = sought;
    if (isOther) this.#mark(false);
    const hit = await this.#findPage(words, step);
    // Who asks for something else meanwhile is led nowhere by this.
    if (hit < 0 || this.#found !== sought) return null;
    await this.gotoPage(hit + 1);
    if (this.#found !== sought) return null;
    this.#found = { page: hit, words, active: 0 };
    if (step < 0) this.#found = { ...this.#found, active: Math.max(0, this.#places.length - 1) };
    const totalOnPage = this.#reach();
    return { page: hit + 1, within: false, matchOnPage: this.#found.active + 1, totalOnPage };
  }

  /** Marks the place that was gone to, and clears the fog over it. */
  #reach(): number {
    const places = this.#mark(false);
    // Fog clears only where it is in sight. The first piece comes last and stays there.
    for (const piece of this.#places[this.#found.active]?.toReversed() ?? []) {
      piece.scrollIntoView(IN_THE_MIDDLE);
      // A piece may reach further than its words.
      const words = document.createRange();
      words.selectNodeContents(piece);
      this.clearAlong(words.getBoundingClientRect());
    }
    return places;
  }

  /** Where what was looked for stands, each place as the pieces of text that hold it. */
  get #places(): readonly (readonly HTMLElement[])[] {
    const { page, words } = this.#found;
    if (words.text === '') return [];
    return this.#boxes.get(page)?.find(words) ?? [];
  }

  #mark(reveal: boolean): number {
    for (const piece of this.host.querySelectorAll('.pdf-match')) {
      piece.classList.remove('pdf-match', 'pdf-match-active');
    }
    const places = this.#places;
    for (const piece of places.flat()) piece.classList.add('pdf-match');
    const active = places[this.#found.active] ?? [];
    for (const piece of active) piece.classList.add('pdf-match-active');
    if (reveal) active[0]?.scrollIntoView(IN_THE_MIDDLE);
    return places.length;
  }
}
