/**
 * Shows a Markdown file as a document in natural flow, over the text view. The whole document is in the page; places are
 * told as lines of the file, counted from 0, by the line that every block carries.
 */

import type { MarkdownHeading } from '../../parsers/markdown/parser.ts';
import { isRemoteAddress } from '../../parsers/markdown/pictures.ts';
import { type LineReader, readMarkdownSource } from '../../parsers/markdown/source.ts';
import { caretAt, MarkingPointer, within } from '../dom/marking.ts';
import { textOffsetOf, textPointAt } from '../fog/hit.ts';
import type { TryDrawing } from '../picture/tried-picture.ts';
import { HeldText } from './held-text.ts';
import { parseMarkdown } from './parse.ts';
import { DocumentPictures, type PicturePage } from './pictures.ts';

export interface PreparedMarkdown {
  readonly fragment: DocumentFragment;
  readonly headings: readonly MarkdownHeading[];
  readonly source: string;
  readonly lineCount: number;
  readonly path: string;
  readonly ticket: number;
}

/** The line being read stands this far below the top edge, in px. */
const READING_EDGE = 12;
/** What the browser rounds away when it scrolls, in px. */
const SCROLL_ROUNDING = 2;

/** A place within a paragraph, whatever its height: the share of the anchor's block that has been read. */
interface Place {
  readonly anchor: number;
  readonly read: number;
}

export class MarkdownView {
  active = false;
  lineCount = 0;
  readonly host = document.createElement('section');
  readonly pointer: MarkingPointer;
  private readonly article = document.createElement('article');
  private headings: readonly MarkdownHeading[] = [];
  /** The blocks with a line and a height, from top to bottom. */
  private anchors: readonly HTMLElement[] = [];
  private pictures: DocumentPictures | null = null;
  private readonly heldText = new HeldText(this.host);
  private path = '';
  /** Where a document was left: who comes back to that line reads on where he was. */
  private left: {
    readonly path: string;
    readonly line: number;
    /** The source line of the block at the top, by which it is found among others. */
    readonly blockLine: number;
    readonly read: number;
  } | null = null;
  /** Where the reader was led: whatever changes in the document, he is led there again until he does something himself. */
  private led: Place | null = null;
  /** How far he was led, in a document of that height. */
  private ledTo = { scrollTop: 0, scrollHeight: 0 };
  /** Raised by every `prepare` and `hide`: what was prepared under an older one is no longer wanted. */
  private generation = 0;

  constructor(
    sourceHost: HTMLElement,
    private readonly lines: LineReader,
    private readonly koviReader: TryDrawing,
    private readonly onChange: () => void = () => {},
  ) {
    const { host, article } = this;
    host.id = 'markdown-view';
    host.className = 'paper-scroll';
    host.tabIndex = 0;
    host.ariaLabel = 'Markdown 阅读';
    host.hidden = true;
    host.append(article);
    sourceHost.after(host);
    host.addEventListener('scroll', () => this.active && this.handleScroll(), { passive: true });
    host.addEventListener('click', (event) => this.handleClick(event));
    new ResizeObserver(() => this.led && this.returnTo(this.led)).observe(article);
    const goOn = () => {
      this.led = null;
    };
    // Keys scroll the document wherever the focus is.
    for (const type of ['pointerdown', 'wheel', 'keydown']) {
      addEventListener(type, goOn, { capture: true, passive: true });
    }
    this.pointer = new MarkingPointer({
      host,
      content: article,
      near: (at) => caretAt(article, within(host, at)),
    });
    // Another button of the mouse would open a link within the document in a window of its own.
    host.addEventListener('auxclick', (event) => {
      if (event.button !== 2 && closestTo(event, 'a[href^="#"]')) event.preventDefault();
    });
  }

  /** Null when another document was asked for meanwhile. Fails with a sentence to show. */
  async prepare(path: string, bytes: number): Promise<PreparedMarkdown | null> {
    const ticket = ++this.generation;
    const read = await readMarkdownSource(this.lines, path, bytes, () => ticket === this.generation);
    if (!read) return null;
    const [{ html, headings }, { createDocument }] = await Promise.all([
      parseMarkdown(read.source),
      // Loaded with the first document.
      import('./document.ts'),
    ]);
    return { ...read, fragment: createDocument(html), headings, path, ticket };
  }

  /**
   * False for a document that is no longer wanted. One that takes the place of the same file's, as it was, shows what was read
   * there, marks what was marked, and has its wide tables and code scrolled to the side as they were.
   */
  show(prepared: PreparedMarkdown, line = 0): boolean {
    if (prepared.ticket !== this.generation) return false;
    const isAnew = this.active;
    if (isAnew) this.remember();
    const { host, article, left } = this;
    const goOn = this.path === prepared.path ? [markedIn(article), scrolledIn(article)] : [];
    this.path = prepared.path;
    this.lineCount = prepared.lineCount;
    this.headings = prepared.headings;
    article.replaceChildren(prepared.fragment);
    this.active = true;
    host.hidden = false;
    document.body.classList.add('markdown-mode');
    this.showPictures(prepared.path);
    for (const again of goOn) again?.();
    const blocks = [...article.querySelectorAll<HTMLElement>('[data-source-line]')];
    this.anchors = blocks.filter((block) => block.getBoundingClientRect().height > 0);
    // The keyboard scrolls what is wider than the page.
    for (const box of article.querySelectorAll<HTMLElement>('pre, table')) {
      if (box.scrollWidth > box.clientWidth) box.tabIndex = 0;
    }
    this.gotoLine(line);
    if (left?.path === prepared.path && left.line === line && left.blockLine >= 0) {
      const anchor = this.anchors.indexOf(this.blockOf(left.blockLine)!);
      this.lead({ anchor, read: left.read });
    }
    this.pictures!.load();
    if (!isAnew) host.focus({ preventScroll: true });
    return true;
  }

  hide(): void {
    this.generation++;
    if (this.active) this.remember();
    this.active = false;
    this.host.hidden = true;
    this.pictures?.close();
    this.pictures = null;
    this.article.replaceChildren();
    this.anchors = [];
    this.led = null;
    document.body.classList.remove('markdown-mode');
  }

  private showPictures(path: string): void {
    const { host, koviReader, pictures: before } = this;
    before?.close();
    const keepPlace: PicturePage['keepPlace'] = (pictures, change) => {
      const block = this.anchors[Math.max(0, this.place.anchor)];
      // Nothing is held at the beginning, or its first picture would come above the view.
      if (this.led || !block || host.scrollTop === 0) change();
      else this.heldText.hold(block, pictures, change);
    };
    this.pictures = new DocumentPictures({ host, path, koviReader, keepPlace }, before);
  }

  private remember(): void {
    const { anchor, read } = this.place;
    const block = this.anchors[anchor];
    const blockLine = block ? lineOf(block) : -1;
    this.left = { path: this.path, line: this.currentLine, blockLine, read };
  }

  dispose(): void {
    this.hide();
    this.host.remove();
  }

  /** The line at the top of the view; at the very end the last one. */
  get currentLine(): number {
    const { scrollTop, clientHeight, scrollHeight } = this.host;
    if (scrollTop > 0 && scrollTop + clientHeight >= scrollHeight - SCROLL_ROUNDING) return this.lastLine;
    const block = this.anchors[this.place.anchor];
    return block ? lineOf(block) : 0;
  }

  /** The source line of the first paragraph that begins in the view, or of the one that fills it. */
  get firstLineInView(): number {
    const { anchor } = this.place;
    const [current, next] = [this.anchors[anchor], this.anchors[anchor + 1]];
    const isCut = !current || this.belowEdge(current) < -READING_EDGE;
    const begins = next && this.belowEdge(next) + READING_EDGE < this.host.clientHeight;
    const block = isCut && begins ? next : (current ?? next);
    return block ? lineOf(block) : 0;
  }

  lineAtPoint(x: number, y: number): number | null {
    const block = document.elementFromPoint(x, y)?.closest<HTMLElement>('[data-source-line]');
    return block && this.article.contains(block) ? lineOf(block) : null;
  }

  /** The last block that begins at the line or before it, else the first. */
  blockOf(line: number): HTMLElement | undefined {
    const beyond = this.anchors.findIndex((anchor) => lineOf(anchor) > line);
    return this.anchors.at(beyond === -1 ? -1 : Math.max(0, beyond - 1));
  }

  gotoLine(line: number): void {
    const target = this.blockOf(line);
    this.led = null;
    if (line <= 0) this.host.scrollTop = 0;
    else if (target) this.lead({ anchor: this.anchors.indexOf(target), read: 0 });
    this.onChange();
  }

  get progress(): number {
    return this.currentLine / Math.max(1, this.lastLine);
  }

  restoreProgress(ratio: number): void {
    this.gotoLine(Math.round(ratio * this.lastLine));
  }

  /** What is being read stays where it is, also in the middle of a long paragraph. */
  setFontSize(px: number): void {
    const { place } = this;
    this.host.style.setProperty('--md-font-size', `${px}px`);
    this.returnTo(place);
  }

  selectAll(): void {
    document.getSelection()?.selectAllChildren(this.article);
  }

  private get lastLine(): number {
    return Math.max(0, this.lineCount - 1);
  }

  /** The reader's place in the last block that begins at the reading edge or above it; −1 while none does. */
  private get place(): Place {
    let low = 0;
    let high = this.anchors.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (this.belowEdge(this.anchors[middle]!) <= SCROLL_ROUNDING) low = middle + 1;
      else high = middle;
    }
    const block = this.anchors[low - 1];
    return { anchor: low - 1, read: block ? -this.belowEdge(block) / block.offsetHeight : 0 };
  }

  private lead(place: Place): void {
    this.led = place;
    this.returnTo(place);
  }

  private returnTo({ anchor, read }: Place): void {
    const block = this.anchors[anchor];
    if (!block) return;
    const { host } = this;
    // Whole pixels: the browser cuts off the rest, and the place would creep up at every change.
    host.scrollTop = Math.round(host.scrollTop + this.belowEdge(block) + read * block.offsetHeight);
    const { scrollTop, scrollHeight } = host;
    this.ledTo = { scrollTop, scrollHeight };
  }

  /** A finger, a scroll bar and a screen reader may go on without a further press. */
  private handleScroll(): void {
    const { scrollTop, scrollHeight } = this.host;
    const { ledTo } = this;
    // A document that has changed is scrolled by the browser, too.
    const isMoved = Math.abs(scrollTop - ledTo.scrollTop) > SCROLL_ROUNDING;
    if (isMoved && scrollHeight === ledTo.scrollHeight) this.led = null;
    this.onChange();
  }

  /** How far a block's top is below the place where the line being read stands. */
  private belowEdge(block: HTMLElement): number {
    return block.getBoundingClientRect().top - this.host.getBoundingClientRect().top - READING_EDGE;
  }

  /** Links to the web are left to the page, which hands them to the system. */
  private handleClick(event: MouseEvent): void {
    const toggle = closestTo(event, 'button.md-fm-toggle');
    const picture = closestTo(event, 'button.md-image');
    const link = closestTo(event, 'a[href^="#"]');
    if (toggle) {
      event.preventDefault();
      const open = toggle.closest('.md-frontmatter')?.classList.toggle('md-fm-open') ?? false;
      toggle.ariaExpanded = String(open);
      toggle.textContent = open ? '收起原始文本' : '查看原始文本';
    } else if (picture && isRemoteAddress(picture.dataset.mdSrc ?? '')) {
      event.preventDefault();
      void this.pictures?.loadRemote(picture as HTMLButtonElement);
    } else if (link) {
      event.preventDefault();
      const name = decoded(link.getAttribute('href')!.slice(1));
      const heading = this.headings.find(({ id }) => id === name || id === `md-${name}`);
      if (heading) this.gotoLine(heading.line);
    }
  }
}

/** Marks the same text once more when the article has been made anew. Does nothing where other text stands there. */
function markedIn(article: HTMLElement): (() => void) | null {
  const selection = document.getSelection();
  if (!selection?.anchorNode || !selection.focusNode || selection.isCollapsed) return null;
  const anchor = textOffsetOf(article, selection.anchorNode, selection.anchorOffset);
  const focus = textOffsetOf(article, selection.focusNode, selection.focusOffset);
  if (anchor < 0 || focus < 0) return null;
  const marked = () => article.textContent.slice(Math.min(anchor, focus), Math.max(anchor, focus));
  const before = marked();
  return () => {
    if (marked() !== before) return;
    selection.setBaseAndExtent(...textPointAt(article, anchor), ...textPointAt(article, focus));
  };
}

/** Scrolls wide tables and code to the side once more when the article has been made anew. Each is known by how it begins. */
function scrolledIn(article: HTMLElement): () => void {
  const boxes = () => [...article.querySelectorAll('pre, table')];
  const before = boxes().map((box) => ({ box, left: box.scrollLeft }));
  return () => {
    if (before.every(({ left }) => left === 0)) return;
    const beginnings = before.map(({ box }) => beginningOf(box));
    const now = boxes().map((box) => ({ box, beginning: beginningOf(box) }));
    for (const [at, { left }] of before.entries()) {
      if (left === 0) continue;
      const isAlike = (beginning: string) => beginning.startsWith(beginnings[at]!);
      const place = beginnings.slice(0, at).filter(isAlike).length;
      const same = now.filter(({ beginning }) => isAlike(beginning))[place];
      if (same) same.box.scrollLeft = left;
    }
  };
}

/** Tells which table or code it is, also once something was appended to it. */
const beginningOf = (box: Element) => box.textContent.slice(0, 100);

const closestTo = ({ target }: Event, selector: string): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>(selector) : null;

const lineOf = (anchor: HTMLElement) => Number(anchor.dataset.sourceLine) || 0;

function decoded(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}
