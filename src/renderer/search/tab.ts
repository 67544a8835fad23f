/**
 * The search tab of the side panel: one field, one list and one memory gate for whatever is searched. It is made when a
 * person first looks for something. What finds is a `SearchSurface`: the text's own, or the one that the open file brings.
 */

import { stepCursor } from '../../core/search/hits.ts';
import { panelTabsFor, SEARCH_TOOL, type SearchTool } from '../../core/view/side-tabs.ts';
import { key, withoutShift, withShift } from '../shell/keys/press.ts';
import { wireTools } from './filter-and-extract.ts';
import { createFindBox, type FindBox } from './find-box.ts';
import { createMemory, type Memory } from './free-memory.ts';
import { createHitList } from './hit-list.ts';
import { createTabElements, type TabElements } from './markup.ts';
import { createGate } from './memory-gate.ts';
import { wireReplace } from './replace.ts';
import { type KeywordsDrawer, wireKeywords } from './saved-keywords.ts';
import type { SearchSurface } from './surface.ts';
import { type TextPage, TextSearch, type TextSearchTab } from './text-search.ts';

/**
 * `text` remains the search of the text's own lines, even while the open file's own surface has
 * taken over the field and the list.
 */
export interface SearchPanel {
  readonly elements: TabElements;
  readonly findBox: FindBox;
  readonly memory: Memory;
  readonly text: TextSearch;
  readonly keywords: KeywordsDrawer;
  /** Opens one drawer, or closes the open one when it is named again or none is; answers whether it is open now. */
  setSearchDrawer(which: Drawer | null): boolean;
}

export type Drawer = 'replace' | 'marks';

/**
 * Makes the one panel around a changeable `surface`. Keys, clicks and typing go to whichever
 * surface is current, and a surface answers through `tab`. Switching files replaces the surface,
 * while field, list and gate stay.
 */
export function createSearchPanel(page: TextPage, body: HTMLElement, field: HTMLInputElement): SearchPanel {
  const { state, koviReader } = page;
  const elements = createTabElements(body, field);
  const { hits, tools } = elements;
  const findBox = createFindBox(elements);
  const memory = createMemory(koviReader);
  // The surface is handed over as a function, since it changes with the file and is declared only
  // further down. Calling the function before that declaration has run would throw, so nothing may
  // draw the list until then.
  const list = createHitList(elements, () => surface);
  const gate = createGate(elements, memory, () => surface.stop());
  const wholeFile = wireTools(page, elements, findBox);

  const tab: TextSearchTab = {
    gate,
    memory,
    list: hits.list,
    query: findBox.query,
    refreshQueryValidity: findBox.refreshQueryValidity,
    saveAllMatchesToFile: wholeFile.saveAllMatchesToFile,
    repaintList: list.repaint,
    growList: list.grow,
    markCurrent: list.markCurrent,
    tellHit(text) {
      // With the focus in the field or on the list, the current row is already being heard, and
      // telling it again would say it twice.
      const isHeard = [field, hits.list].includes(document.activeElement as HTMLInputElement);
      if (!isHeard) page.tellListener(text);
    },
    setHits(text) {
      hits.count.textContent = text;
      page.elements['text-hits'].textContent = text;
    },
  };
  const text = new TextSearch(page, tab);
  // The text's own search comes first, whatever file is open; `followFile` at the end of the setup
  // puts a file's own surface in its place.
  let surface: SearchSurface = text;

  wireReplace(page, elements, { findBox, search: text, memory, tools: wholeFile });
  const keywords = wireKeywords(page, elements, findBox, (query) => {
    findBox.setQuery(query);
    surface.queryChanged(true);
  });

  // What is searched

  function followFile(): void {
    const { file } = state;
    // Surfaces are compared by identity below, so a file that returns a new object on each call
    // counts as a change of surface each time.
    const next = file?.search?.(tab) ?? text;
    // A file with its own search is offered nothing but the case chip. For others the tools depend
    // on the domain, so this runs before the early return: two text files share one surface and
    // may still differ in tools.
    const offered = file?.search ? [SEARCH_TOOL.CASE] : searchToolsOf(file?.domain);
    elements.chips.regex.hidden = !offered.includes('regex');
    elements.toolRow.hidden = !offered.includes('extract');
    if (next === surface) return;
    // Set before the repaint, because the list asks for the current surface and would otherwise
    // draw the hits of the old one.
    surface = next;
    setSearchDrawer(null);
    findBox.setCaseChip(next.caseCounts);
    field.placeholder = next.placeholder;
    list.repaint(true);
  }

  // Drawers

  const drawers = {
    replace: { drawer: elements.replace.drawer, button: tools.replace },
    marks: { drawer: elements.marks.drawer, button: tools.marks },
  };

  // At most one drawer is open afterwards. With "replace" open, naming "marks" closes the first,
  // opens the second and answers true; naming "marks" again closes it and answers false.
  function setSearchDrawer(which: Drawer | null): boolean {
    let isOpen = false;
    for (const [name, { drawer, button }] of Object.entries(drawers)) {
      // Read before the class is toggled on the next line: whether the drawer was open decides
      // whether naming it closes it.
      const opens = name === which && !drawer.classList.contains('on');
      drawer.classList.toggle('on', opens);
      button.classList.toggle('on', opens);
      button.ariaExpanded = String(opens);
      isOpen ||= opens;
    }
    return isOpen;
  }

  tools.replace.addEventListener('click', () => {
    if (setSearchDrawer('replace')) elements.replace.input.focus();
  });
  tools.marks.addEventListener('click', () => {
    if (setSearchDrawer('marks')) keywords.renderMarks();
  });

  // The field, the chips and the list

  function toggleMode(chip: 'regex' | 'case'): void {
    // The keyboard commands click the chips from code, which reaches a hidden button too. Without
    // this check they would switch a mode that the open file doesn't offer.
    if (elements.chips[chip].hidden) return;
    findBox.toggle(chip);
    surface.queryChanged(true);
  }

  // The arrow buttons move within the hits that are there. Unlike `enter`, this doesn't first
  // search for a changed query.
  const step = (by: 1 | -1) => surface.goTo(stepCursor(surface.cursor, by, surface.total));

  const moves = [
    { meant: withShift(key('Enter', 'F3')), act: () => surface.enter(-1) },
    { meant: withoutShift(key('Enter', 'F3')), act: () => surface.enter(1) },
    { meant: key('ArrowDown'), act: () => surface.enter(1) },
    { meant: key('ArrowUp'), act: () => surface.enter(-1) },
    { meant: key('PageDown'), act: () => list.page(1) },
    { meant: key('PageUp'), act: () => list.page(-1) },
  ];

  /** What is claimed here does nothing else in the window. */
  function onKey(event: KeyboardEvent): void {
    // While an input method composes, Enter and the arrows belong to its list of candidates.
    // Otherwise the first entry that matches wins.
    const move = event.isComposing ? undefined : moves.find(({ meant }) => meant(event));
    if (!move) return;
    event.preventDefault();
    move.act();
  }

  field.addEventListener('input', (event) => {
    if (!(event as InputEvent).isComposing) surface.queryChanged(false);
  });
  // Input events are passed over during composition, so the finished text is reported here, once,
  // with the usual pause.
  field.addEventListener('compositionend', () => surface.queryChanged(false));
  field.addEventListener('keydown', (event) => {
    // Not claimed: the same press leaves the field.
    if (event.key === 'Escape' && !event.isComposing) setSearchDrawer(null);
    onKey(event);
  });
  hits.list.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') {
      event.preventDefault();
      field.focus();
    } else onKey(event);
  });
  // One listener serves all rows, so rows can be drawn anew without being wired. A click between
  // rows finds no `.hit-item` and does nothing.
  hits.list.addEventListener('click', ({ target }) => {
    const row = target instanceof Element && target.closest<HTMLElement>('.hit-item');
    if (row) surface.goTo(Number(row.dataset.index));
  });
  hits.previous.addEventListener('click', () => step(-1));
  hits.next.addEventListener('click', () => step(1));
  for (const chip of ['regex', 'case'] as const) {
    elements.chips[chip].addEventListener('click', () => toggleMode(chip));
    // Whoever types goes on typing.
    elements.chips[chip].addEventListener('mousedown', (press) => press.preventDefault());
  }
  // Over the list itself the browser scrolls.
  body.addEventListener(
    'wheel',
    (event) => {
      const isElsewhere = !hits.list.contains(event.target as Node);
      if (!isElsewhere || Math.abs(event.deltaY) < 1) return;
      // A list that fits has nothing to scroll, and the wheel is left to the browser. The one
      // pixel allows for rounding: 601 of content in 600 of room still counts as fitting.
      if (hits.list.scrollHeight <= hits.list.clientHeight + 1) return;
      event.preventDefault();
      list.scrollBy(event.deltaY);
    },
    { passive: false },
  );

  page.onChange(['file'], () => {
    // What was looked for in another file says nothing of a book.
    if (state.file?.search) field.value = '';
    followFile();
  });
  // `followFile` returns early while the surface is still the text's, so the first placeholder and
  // the first painting of the list are done here rather than there.
  field.placeholder = text.placeholder;
  followFile();
  list.repaint();
  // Typed while the tab was being made.
  if (field.value !== '') surface.queryChanged(false);

  return { elements, findBox, memory, text, keywords, setSearchDrawer };
}

function searchToolsOf(domain: string | undefined): readonly SearchTool[] {
  // Relies on the order of the tabs: the entry at index 2 has to be the one whose tools belong to
  // searching.
  return panelTabsFor({ domain })[2].tools;
}
