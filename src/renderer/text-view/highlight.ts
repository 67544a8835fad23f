/** What is searched for: its matches are marked wherever text is drawn, and the reader may stand at one of them. */

import type { KoviReader } from '../../bridge/api.ts';
import type { SearchPage } from '../../bridge/families/lines.ts';
import { nameOf } from '../../core/app/reading.ts';
import {
  type CompiledQuery,
  compileQuery,
  type LineMatch,
  normalizeQuery,
  type QueryLike,
  type QuerySpec,
} from '../../core/text/query.ts';
import type { VirtualList } from '../virtual-list/virtual-list.ts';
import { createMatcher, type Matcher } from './matcher.ts';
import type { FileLine, ScreenRow } from './numberings.ts';
import type { ShownRows } from './shown-rows.ts';

export interface SearchedView {
  readonly api: Pick<KoviReader['bigfile'], 'search'>;
  readonly list: VirtualList<string>;
  readonly file: { readonly path: string | null };
  readonly rows: ShownRows;
  readonly notify: (sentence: string) => void;
}

/** The match that a search step stands on: one of its line's, counted from 0. */
export interface CurrentHit {
  readonly line: FileLine;
  readonly ordinal: number;
  /** Where a line has several rows, the one that the match is counted in. */
  readonly row?: ScreenRow;
  /** Once it has been looked for: of a line with more matches than are marked, any may be the current one. */
  readonly match?: LineMatch;
}

export class Highlight {
  readonly #view: SearchedView;
  #query: QuerySpec | null = null;
  #matcher: Matcher | null = null;
  #current: CurrentHit | null = null;

  constructor(view: SearchedView) {
    this.#view = view;
  }

  /** Null without a search, or with one that can't be understood. */
  get matcher(): Matcher | null {
    return this.#matcher;
  }

  get current(): CurrentHit | null {
    return this.#current;
  }

  /** Null: at none, as in rows that are others now. Whoever calls has them painted. */
  stepTo(hit: CurrentHit | null): void {
    this.#current = hit;
  }

  /** Marks the matches from now on, and asks for the first hits. */
  async search(query: QueryLike, options: { limit?: number }): Promise<SearchPage> {
    const { api, list, file, rows } = this.#view;
    const { served } = rows.lines;
    const wanted = normalizeQuery(query);
    const compiled = compileQuery(wanted);
    this.#query = wanted;
    this.#current = null;
    this.#markWith(compiled.ok ? compiled : null);
    const reply = await api.search(file.path ?? '', wanted, options, served ? nameOf(served) : undefined);
    if (this.#query === wanted) {
      if (reply.error) this.#markWith(null);
      void list.render(true);
    }
    return reply;
  }

  end(): void {
    this.#query = null;
    this.#current = null;
    this.#markWith(null);
  }

  #markWith(query: CompiledQuery | null): void {
    const { list, notify } = this.#view;
    this.#matcher?.end();
    this.#matcher =
      query &&
      createMatcher(query, {
        found: () => void list.render(true),
        ranAway: () => notify('这个正则表达式运算量过大，不再标出匹配的文字'),
      });
  }
}
