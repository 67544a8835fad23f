/**
 * One record for each page of a window, in which every feature keeps a part of its own. When the page is gone, each part
 * ends as its feature has said, the one added last first, since it builds on those before. A lasting part outlives the
 * page: that still saves while its window closes, and the next start may go on with what it showed.
 */
import type { PageId } from '../../bridge/transport.ts';

/** What one feature keeps for each page. */
export interface Part<Value> {
  readonly size: number;
  has(page: PageId): boolean;
  get(page: PageId): Value | undefined;
  set(page: PageId, value: Value): unknown;
  delete(page: PageId): boolean;
  entries(): Iterable<[PageId, Value]>;
}

type PageRecord = Map<object, unknown>;

export class PageRecords {
  readonly #records = new Map<PageId, PageRecord>();
  readonly #ends: ((page: PageId) => void)[] = [];

  part<Value>(end: (page: PageId) => void = () => {}): Part<Value> {
    const part = this.lastingPart<Value>();
    this.onEnd((page) => {
      end(page);
      part.delete(page);
    });
    return part;
  }

  lastingPart<Value>(): Part<Value> {
    return new PartOf<Value>(this.#records);
  }

  /** For what a feature keeps in an order of its own. */
  onEnd(end: (page: PageId) => void): void {
    this.#ends.unshift(end);
  }

  /** The window has closed, or its page has crashed. */
  end(page: PageId): void {
    for (const end of this.#ends) end(page);
  }
}

class PartOf<Value> implements Part<Value> {
  readonly #records: Map<PageId, PageRecord>;

  constructor(records: Map<PageId, PageRecord>) {
    this.#records = records;
  }

  get size(): number {
    return [...this.entries()].length;
  }

  has(page: PageId): boolean {
    return this.#records.get(page)?.has(this) ?? false;
  }

  get(page: PageId): Value | undefined {
    return this.#records.get(page)?.get(this) as Value | undefined;
  }

  set(page: PageId, value: Value): void {
    const record = this.#records.get(page) ?? new Map();
    this.#records.set(page, record.set(this, value));
  }

  delete(page: PageId): boolean {
    const record = this.#records.get(page);
    const had = record?.delete(this) ?? false;
    if (record?.size === 0) this.#records.delete(page);
    return had;
  }

  *entries(): Generator<[PageId, Value]> {
    for (const [page, record] of this.#records) if (record.has(this)) yield [page, record.get(this) as Value];
  }
}
