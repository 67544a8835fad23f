/**
 * Goes on with a finished search in what is appended to the file. The last line may have been half written when it was
 * searched, so its hits are looked for once more: no hit is missing, and none is there twice.
 */

import type { ResumePoint, SearchPage } from '../../bridge/families/lines.ts';

export interface GrowthHost {
  /** The first hits from the beginning of a line on. */
  search(fromLine: number): Promise<SearchPage>;
  /** They take the place of all hits from that line on. */
  take(fromLine: number, page: SearchPage): void;
}

export class SearchedGrowth {
  readonly #host: GrowthHost;
  /** All hits before it are held; null while others look for them, or nobody does. */
  #searched: ResumePoint | null = null;
  /** The file's size, as told since the search began. */
  #bytes = 0;

  constructor(host: GrowthHost) {
    this.#host = host;
  }

  /** Another search begins, or none does: nothing goes on until `searchedTo`. */
  end(): void {
    this.#searched = null;
    this.#bytes = 0;
  }

  searchedTo(end: ResumePoint): void {
    this.#searched = end;
    void this.#goOn();
  }

  grownTo(bytes: number): void {
    this.#bytes = bytes;
    void this.#goOn();
  }

  async #goOn(): Promise<void> {
    const searched = this.#searched;
    if (!searched || this.#bytes <= searched.nextByte) return;
    // What is told meanwhile waits.
    this.#searched = { ...searched, nextByte: Number.POSITIVE_INFINITY };
    const waiting = this.#searched;
    const line = Math.max(0, searched.nextLine - 1);
    const page = await this.#host.search(line);
    if (waiting !== this.#searched) return;
    this.#searched = null;
    // It has become shorter, which somebody will tell.
    if (!page.truncated && (page.nextByte ?? 0) <= searched.nextByte) this.#bytes = 0;
    this.#host.take(line, page);
  }
}
