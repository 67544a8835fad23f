/**
 * Searching, as far as a page has it from the start: the field, so that the keyboard has somewhere to go, and the keys
 * that lead there. All the rest is loaded when a person first looks for something.
 */

import { element, elementById } from '../dom/element.ts';
import type { ExtractedLines, ExtractView } from './extract-view.ts';
import type { SearchPanel } from './tab.ts';
import type { TextPage } from './text-search.ts';

export interface Search {
  /** Null until somebody has searched. */
  readonly panel: SearchPanel | null;
  load(): Promise<SearchPanel>;
  /** The lines that another window has taken out of a file. */
  showExtract(lines: ExtractedLines): Promise<void>;
  /** What it showed last. */
  readonly extract: ExtractView | null;
}

export function wireSearch(page: TextPage): Search {
  const { state, commands } = page;
  const body = elementById('side-panel').querySelector<HTMLElement>('[data-side-tab="search"].side-body')!;
  const field = element('input', {
    id: 'text-search',
    type: 'text',
    placeholder: '搜索（Enter 下一个）',
    ariaLabel: '搜索',
    autocomplete: 'off',
    spellcheck: false,
  });
  const findBox = element('div', { className: 'find-box' }, field);
  body.append(element('div', { className: 'search-head' }, findBox));

  let panel: SearchPanel | null = null;
  let extract: ExtractView | null = null;
  let loading: Promise<SearchPanel> | null = null;

  function load(): Promise<SearchPanel> {
    loading ??= import('./tab.ts').then(({ createSearchPanel }) => {
      panel = createSearchPanel(page, body, field);
      return panel;
    });
    return loading;
  }

  // Whoever is quick presses Enter before the rest has come. It means the same then.
  field.addEventListener('keydown', (press) => {
    if (panel || press.key !== 'Enter' || press.isComposing) return;
    press.preventDefault();
    void load().then(() => field.dispatchEvent(new KeyboardEvent('keydown', press)));
  });

  const isShown = () => state.side.open && state.side.tab === 'search';

  /** The drawer for replacing; it stays open when it is. */
  async function openReplace(): Promise<void> {
    if (!isShown()) commands.run('read.find');
    if (!isShown()) return;
    const { elements, setSearchDrawer } = await load();
    const { drawer, input } = elements.replace;
    if (!drawer.classList.contains('on')) setSearchDrawer('replace');
    input.focus();
  }

  const press = (button: (panel: SearchPanel) => HTMLButtonElement) => () =>
    void load().then((loaded) => button(loaded).click());

  /** Without anything to look for yet, the field asks. */
  const step = (by: 1 | -1) => () => {
    if (field.value === '') commands.run('read.find');
    else void load().then(({ text }) => text.enter(by));
  };

  commands.add({
    'search.next': step(1),
    'search.previous': step(-1),
    'search.replace': () => void openReplace(),
    'search.toggle-replace': () => {
      if (isShown()) press(({ elements }) => elements.tools.replace)();
      else void openReplace();
    },
    'search.extract': () => {
      // What to take out is asked for in the field.
      if (field.value === '') commands.run('read.find');
      else press(({ elements }) => elements.tools.extract)();
    },
    'search.toggle-regex': press(({ elements }) => elements.chips.regex),
    'search.toggle-case': press(({ elements }) => elements.chips.case),
  });
  page.onChange(['side'], () => {
    if (isShown()) void load();
  });
  page.elements['text-hits'].addEventListener('click', () => commands.run('read.find'));

  return {
    get panel() {
      return panel;
    },
    get extract() {
      return extract;
    },
    load,
    async showExtract(lines) {
      const { showExtract } = await import('./extract-view.ts');
      extract = showExtract(page, lines);
    },
  };
}
