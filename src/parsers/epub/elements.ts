/** What the elements of a document mean to the text in them. */

export const BLOCK_TAGS: ReadonlySet<string> = new Set(
  (
    'p div h1 h2 h3 h4 h5 h6 li blockquote pre tr td th dd dt figcaption section article header footer ' +
    'caption'
  ).split(' '),
);

/** Their end tags close them; any other element that is no block stays open to the end of the document. */
export const INLINE_TAGS: ReadonlySet<string> = new Set(
  (
    'a b strong span em i u s sup sub small big font cite q abbr code kbd samp var mark label time nobr wbr ruby ' +
    'rt rp ins del img image br hr meta link base'
  ).split(' '),
);

/** An end closes the innermost open element of its tag with all that stands open in it, else nothing. */
export class OpenElements<Element extends { readonly tag: string }> {
  readonly #open: Element[] = [];
  readonly #counts = new Map<string, number>();

  get innermost(): Element | undefined {
    return this.#open.at(-1);
  }

  open(element: Element): void {
    this.#open.push(element);
    this.#counts.set(element.tag, (this.#counts.get(element.tag) ?? 0) + 1);
  }

  /** `close` is called for each, the innermost first, while it is still open. */
  close(tag: string, close: (element: Element) => void): void {
    const count = this.#counts.get(tag) ?? 0;
    if (count === 0) return;
    let isLast = false;
    while (!isLast) {
      isLast = this.#open.at(-1)!.tag === tag;
      this.#closeInnermost(close);
    }
  }

  closeAll(close: (element: Element) => void): void {
    while (this.#open.length > 0) this.#closeInnermost(close);
  }

  #closeInnermost(close: (element: Element) => void): void {
    const element = this.#open.at(-1)!;
    close(element);
    this.#open.pop();
    this.#counts.set(element.tag, this.#counts.get(element.tag)! - 1);
  }
}
