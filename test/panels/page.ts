/** The panels on the application's own markup, beside a book that is only told of: the test is its reader. */

import { DOMAIN, type Domain } from '../../src/core/text/domains.ts';
import type { OptionSet } from '../../src/core/view/display-options.ts';
import { applyPreset } from '../../src/core/view/presets.ts';
import { wireContents } from '../../src/renderer/panels/contents.ts';
import { wireReadingBar } from '../../src/renderer/panels/reading-bar.ts';
import { wireSidePanel } from '../../src/renderer/panels/side-panel.ts';
import { wireStylePanel } from '../../src/renderer/panels/style-panel.ts';
import { wirePanelWidths } from '../../src/renderer/panels/widths.ts';
import { createCommands } from '../../src/renderer/shell/commands.ts';
import { findElements } from '../../src/renderer/shell/elements.ts';
import type { FilePage } from '../../src/renderer/shell/file-page.ts';
import type { ContentsRow, OpenFile } from '../../src/renderer/shell/open-file.ts';
import { createStateStore } from '../../src/renderer/shell/state.ts';

/**
 * Listeners are added through `positions.onMoved` while the panels are wired, and `move` calls
 * them in that order.
 */
const moved: (() => void)[] = [];
const stored = new Map<string, string>();
const store = createStateStore();

/** What the reader did with the book, in order. */
export const calls: string[] = [];

/** Where the book is; `move` tells the panels. */
export const facts = { page: 3, pages: 12, chapterTitle: '第二章　雪夜', actualColumns: 1 };
/**
 * `row` is an index into the whole contents. A `refusal` that isn't empty makes `changeOption`
 * turn down every choice.
 */
export const reader = { row: 1, zoom: 1, refusal: '' };
export function move(to: Partial<typeof facts> & Partial<typeof reader>): void {
  // One call may mix both kinds: of `{ page: 4, row: 2 }`, `page` goes to `facts` and `row` to
  // `reader`. The objects are changed in place, since the open file hands out `facts` itself.
  for (const [key, value] of Object.entries(to))
    Object.assign(key in facts ? facts : reader, { [key]: value });
  for (const tell of moved) tell();
}

const page = {
  ...store,
  elements: findElements(document),
  storage: {
    // A key that was never set gives null and not undefined, as the browser's own storage does.
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  },
  commands: createCommands(() => true),
  positions: { onMoved: (listener: () => void) => void moved.push(listener) },
  preferences: { choose: ({ size }: { size: string }) => store.change({ textSize: size }) },
  options: {
    changeOption(id: string, value: string) {
      calls.push(`${id}=${value}`);
      // A refusal is returned before the store is touched, so the old value stays chosen. The
      // attempt is in `calls` all the same.
      if (reader.refusal) return reader.refusal;
      store.change({ options: Object.assign(store.state.file!.options, { [id]: value }) });
      // The line above changes the file's options in place and passes on that very object. This
      // one hands the store a copy with the same values, so that its identity differs too.
      store.change({ options: { ...store.state.options } });
      return undefined;
    },
  },
} as unknown as FilePage & { preferences: never };

/**
 * `state` is taken out once, yet tests read it after later changes, so it has to stay the one
 * object that the store updates.
 */
export const { state, change } = store;
export const sidePanel = wireSidePanel(page);
wireContents(page);
wireStylePanel(page);
wirePanelWidths(page);
wireReadingBar(page);
store.change({ textSize: 'medium' });

const zoom = {
  // A getter, so that the panel reads the present zoom and not the one at the start.
  get factor() {
    return reader.zoom;
  },
  // The steps are fixed values and don't add up: zooming in twice still gives 1.25.
  zoomIn: () => move({ zoom: 1.25 }),
  zoomOut: () => move({ zoom: 0.8 }),
  fitWidth: () => move({ zoom: 1 }),
};

/**
 * `options` come last and so win over the preset and the two defaults. Just PDF files and pictures
 * get a `zoom`.
 */
export function open(name: string, domain: Domain, options: OptionSet = {}): void {
  const hasZoom = domain === DOMAIN.PDF || domain === DOMAIN.IMAGE;
  const file = {
    kind: 'book',
    path: `/books/${name}`,
    name,
    domain,
    options: { ...applyPreset('read'), paging: 'on', columns: 'auto', ...options },
    facts: () => facts,
    goToPage: (wanted: number) => void calls.push(`page ${wanted}`),
    contentsRow: () => reader.row,
    resetFog: () => void calls.push('fog reset'),
    zoom: hasZoom ? zoom : undefined,
  };
  document.body.classList.add('has-book');
  change({ file: file as unknown as OpenFile, options: file.options });
}

export function list(section: ContentsRow['section'], labels: readonly string[]): ContentsRow[] {
  return labels.map((label, i) => {
    const text = label.trimStart();
    // Leading blanks give the depth: ' 一' is 2 long and 1 when trimmed, so its level is 2; a label
    // without blanks has level 1.
    const level = label.length - text.length + 1;
    return { section, label: text, level, data: { ch: String(i) }, go: () => void calls.push(`go ${text}`) };
  });
}
