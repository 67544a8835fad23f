/** How many blocks the elements of a document have: a link to one of them means all of its text. */

export interface BegunElement {
  readonly id: string | null;
  /** The block with which it begins. */
  readonly from: number;
  /** The last one before it in a list of terms and their descriptions. */
  readonly term: BegunElement | null;
}

/** `blocks` counts those that there are already. */
export class ElementLengths {
  /** How many blocks an element has, by its id, for those that have several. */
  readonly byId = new Map<string, number>();
  readonly #tables: BegunElement[] = [];
  #term: BegunElement | null = null;

  begin(id: string | null, blocks: number): BegunElement {
    return { id, from: blocks, term: this.#term };
  }

  end(tag: string, element: BegunElement, blocks: number): void {
    this.#measure(element, blocks);
    if (tag === 'dt') this.#term = { id: element.id, from: element.from, term: null };
    if (tag !== 'dd') return;
    // It may have held terms of its own.
    this.#term = element.term;
    if (element.term) this.#measure(element.term, blocks);
  }

  /** Text stands in its cells. */
  beginTable(id: string | null, blocks: number): void {
    this.#tables.push(this.begin(id, blocks));
  }

  endTable(blocks: number): void {
    const table = this.#tables.pop();
    if (table) this.#measure(table, blocks);
  }

  #measure({ id, from }: BegunElement, blocks: number): void {
    if (id && blocks - from > 1) this.byId.set(id, blocks - from);
  }
}
