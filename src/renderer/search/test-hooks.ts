/** How a test drives searching, extracts and encodings: by the ways a person's actions take. */

import { fromJSON, queryIdOf } from '../../core/search/keywords.ts';
import type { EncodingId } from '../../core/text/encodings.ts';
import { normalizeQuery, type QueryLike } from '../../core/text/query.ts';
import type { Encodings } from '../encoding/encoding-badge.ts';
import type { ExtractedLines } from './extract-view.ts';
import type { Search } from './search.ts';
import type { TextPage } from './text-search.ts';

/** Longer than the pause after typing and the first page of a small file. */
const SEARCHED_MS = 400;

/**
 * Given where nothing has been extracted yet, so that a test reads an empty result instead of
 * null.
 */
const NO_LINES: ExtractedLines = { rows: [], query: null, source: '', total: 0, truncated: false };

type HooksPage = TextPage & { readonly search: Search; readonly encodings: Encodings };

/**
 * Hooks that await `search.load()` make the panel if need be. Those that go through `search.panel`
 * leave it unmade and answer with a default, such as 0 hits or an empty query.
 */
export function searchHooks(page: HooksPage) {
  const { search, encodings, state } = page;
  const { textView } = page.text;
  const textOf = (id: string) => document.getElementById(id)?.textContent ?? '';
  const hasClass = (selector: string, name: string) =>
    document.querySelector(selector)?.classList.contains(name) ?? false;

  return {
    __encoding: {
      get info() {
        return state.encoding;
      },
      set: (id: EncodingId) => encodings.changeEncoding(id),
      transcode: (id: EncodingId) => encodings.transcodeTo(id),
    },
    __extract: {
      get payload() {
        return search.extract?.payload ?? NO_LINES;
      },
      get list() {
        return search.extract?.textView.list ?? null;
      },
      // Without an argument the last extract is shown again, or an empty one if there was none.
      render: (lines?: ExtractedLines) => search.showExtract(lines ?? search.extract?.payload ?? NO_LINES),
    },
    __searchPanel: {
      async setQuery(query: QueryLike) {
        const { findBox, elements } = await search.load();
        findBox.setQuery(normalizeQuery(query));
        // Setting the query doesn't count as typing, so an input event is sent, and the search
        // starts after the pause for typing. Of the 400 ms waited, 220 go to that pause, which
        // leaves about 180 for the first hits. A slower search returns whatever the count says by
        // then.
        elements.field.dispatchEvent(new InputEvent('input', { bubbles: true }));
        await new Promise((resolve) => setTimeout(resolve, SEARCHED_MS));
        return textOf('text-hits');
      },
      // Skips the pause and is done when the first hits are listed; whether another search
      // overtook it is not passed on.
      search: async () => void (await (await search.load()).text.doSearch()),
      gotoHit: (step: number) => search.panel?.text.gotoHit(step),
      hitCount: () => search.panel?.text.total ?? 0,
      currentMark() {
        // Looks at the marks present in the document, so its `hitCount` can differ from the
        // function of that name, which gives the total of the list.
        const [first, ...others] = textView.host.querySelectorAll('mark.hit.cur');
        return {
          curCount: first ? 1 + others.length : 0,
          hitCount: textView.host.querySelectorAll('mark.hit').length,
          text: first?.textContent ?? null,
          line: first ? Number(first.closest<HTMLElement>('.line')!.dataset.line) : null,
        };
      },
      isInvalid: () => hasClass('.find-box', 'invalid'),
      queryError: () => textOf('query-error'),
      // The id is left out, and a test compares only what a person entered.
      marks: () => (search.panel?.keywords.marks ?? []).map(({ text, mode, note }) => ({ text, mode, note })),
      setMarks: async (list: unknown) => (await search.load()).keywords.saveMarks(fromJSON(list)),
      async applyMark(query: QueryLike) {
        const { keywords } = await search.load();
        // A string is taken as the id of a saved mark, not as text to look for; any other query is
        // turned into its id first.
        const id = typeof query === 'string' ? query : queryIdOf(query);
        const mark = keywords.marks.find((each) => each.id === id);
        if (mark) keywords.applyMark(mark);
        return mark !== undefined;
      },
      currentQuery: () => search.panel?.findBox.query() ?? normalizeQuery(''),
      setMemoryLimitKB: async (kb: number) => (await search.load()).memory.setLimit(kb),
      // An element that doesn't exist counts as not visible: `undefined === false` is false.
      gateState: () => ({
        open: hasClass('#scan-gate', 'on'),
        message: textOf('scan-gate-msg'),
        extractVisible: document.querySelector<HTMLElement>('#scan-gate-extract')?.hidden === false,
        progressVisible: hasClass('#scan-progress', 'on'),
      }),
      // True means that the name is known and its button exists, not that the gate was open.
      // "stop" clicks `scan-gate-stop`; an unlisted name clicks nothing and gives false.
      gateClick(which: string) {
        const button = ['continue', 'extract', 'stop'].includes(which)
          ? document.getElementById(`scan-gate-${which}`)
          : null;
        button?.click();
        return button !== null;
      },
    },
  };
}
