/** The values of a column, to tick those that stay. Ticks are kept apart from the list, which shows only some at a time. */

import {
  type ColumnFacet,
  EMPTY_KEY,
  type FacetValue,
  searchFacetValues,
  wordOf,
} from '../../table/facet.ts';
import { element } from '../dom/element.ts';
import { createPopover } from '../dom/popover.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import { changedLines, columnLabel, type OpenTable } from './open-table.ts';
import type { TableOrder } from './order.ts';
import { keptValues } from './rows-in-force.ts';

export interface FilterPanel {
  /** At the column's mark; closes when it is open there. */
  openFilterPanel(col: number, anchor: HTMLElement): Promise<void>;
  close(): void;
}

/** Set by a test on the page's global object. */
interface Knobs {
  /**
   * Most values listed at a time; `SHOWN_VALUES` where it is not set.
   */
  readonly __facetShowMax?: number;
  /** Different values from which on a person searches instead of reading a list. */
  readonly __facetSearchAt?: number;
}

const SHOWN_VALUES = 200;
/** A longer wait without a word looks as if nothing had been clicked. */
const SHORT_WAIT_MS = 200;

const headingOf = (table: OpenTable, col: number) =>
  element('h2', { className: 'fp-head', textContent: `筛选「${columnLabel(table, col)}」` });

/**
 * One panel element serves every column, and its content is built anew at each opening.
 * `openedCol` holds the column asked for, already before its values arrive, so an answer that
 * comes after a close or a click on another column can be told apart and dropped.
 */
export function createFilterPanel(page: TablePage, current: CurrentTable, order: TableOrder): FilterPanel {
  const panel = element('div', {
    id: 'filter-panel',
    className: 'ui table-sheet',
    popover: 'manual',
    role: 'dialog',
    ariaLabel: '筛选',
  });
  panel.dataset.wheelOwner = '';
  document.body.append(panel);
  const popover = createPopover(panel);
  // As in any form: only a button that has the focus takes Enter for itself.
  panel.addEventListener('keydown', (press) => {
    // An Enter that ends an input method's composition belongs to the text being typed, not to the
    // panel.
    if (press.key !== 'Enter' || press.isComposing || !(press.target instanceof HTMLInputElement)) return;
    press.preventDefault();
    press.stopPropagation();
    // The button is there whenever an input has the focus, because `contentOf` makes both; the
    // waiting words come without inputs.
    panel.querySelector<HTMLButtonElement>('.primary')!.click();
  });
  let openedCol: number | null = null;

  function close(): void {
    openedCol = null;
    popover.close();
  }

  // `keep` lists the values whose rows stay; null takes the column's filter away.
  function apply(col: number, keep: readonly string[] | null): void {
    close();
    void order.applyColumnFilter(col, keep);
  }

  function contentOf(
    table: OpenTable,
    col: number,
    { values, tooMany }: ColumnFacet,
  ): readonly HTMLElement[] {
    const { __facetShowMax: most = SHOWN_VALUES, __facetSearchAt = Number.POSITIVE_INFINITY } =
      globalThis as Knobs;
    // Unless a knob sets a threshold, only `tooMany` brings the search field; the count of values
    // alone never reaches infinity.
    const searches = tooMany || values.length >= __facetSearchAt;
    const inForce = keptValues(page.text.textView.rows, col);
    // Without a filter in force, a plain list starts with everything ticked, to untick from. A
    // searched one starts with nothing ticked, to pick from.
    const ticked: ReadonlySet<string> = new Set(
      inForce ?? (searches ? [] : values.map(({ value }) => value)),
    );
    // `kept` takes the changes while `ticked` stays as the panel opened; `applyChoice` compares
    // the two.
    const kept = new Set(ticked);
    const search = element('input', {
      className: 'fp-search',
      placeholder: '搜索值…',
      autocomplete: 'off',
      autofocus: true,
    });
    const list = element('div', { className: 'fp-list' });
    const hint = element('p', { className: 'fp-hint' });
    let shown: readonly FacetValue[] = [];

    function draw(): void {
      const found = searchFacetValues(values, search.value, most);
      shown = found.shown;
      // The items are made anew at each draw and take their ticks from `kept`, so a value that
      // drops out of the search and comes back is still ticked.
      list.replaceChildren(...shown.map((value) => itemOf(value, kept, drawHint)));
      if (shown.length === 0)
        list.append(element('p', { className: 'fp-none', textContent: '没有匹配的值' }));
      drawHint();
    }
    function drawHint(): void {
      // A limit of 0 asks for the count alone. With 350 matches and 200 in the list, the hint says
      // that the first 200 are shown. It relies on `shown` being set before, as `draw` does.
      const { matched } = searchFacetValues(values, search.value, 0);
      const part = matched > shown.length ? `，显示前 ${shown.length} 个` : '';
      hint.textContent = `匹配 ${matched} 个${part} · 已勾选 ${kept.size} 个`;
    }
    // Works on the listed values only; ticks on values outside the list stay as they are.
    const tickShown = (isTicked: boolean) => () => {
      for (const { value } of shown) {
        if (isTicked) kept.add(value);
        else kept.delete(value);
      }
      draw();
    };
    const button = (textContent: string, act: () => void, className = '') => {
      const made = element('button', { type: 'button', textContent, className });
      made.addEventListener('click', act);
      return made;
    };
    /** Who changes no tick means all that the word finds, also what the list doesn't show. */
    function applyChoice(): void {
      // Equal size and no newcomer mean equal sets, so a tick set and taken back counts as no
      // change. From {a, b} to {a, c} the size is the same, but c gives it away.
      const isChanged = kept.size !== ticked.size || [...kept].some((value) => !ticked.has(value));
      // With neither a tick nor a word, what was in force is applied again, also when the search
      // list stands there with nothing ticked.
      if (!isChanged && search.value.trim() === '') {
        apply(col, inForce);
        return;
      }
      // The limit is the number of all values, so the matches are not cut to those in the list.
      const found = searchFacetValues(values, search.value, values.length).shown;
      // A word that finds nothing leaves the panel open instead of filtering away every row.
      if (!isChanged && found.length === 0) return;
      // Once a tick has changed, the ticks alone decide, and the search word no longer narrows
      // them.
      const chosen = isChanged ? kept : new Set(found.map(({ value }) => value));
      // Everything kept is no filter: what the file gets tomorrow shows too.
      apply(col, values.every(({ value }) => chosen.has(value)) ? null : [...chosen]);
    }

    search.addEventListener('input', draw);
    draw();
    const warning = `该列有 ${values.length} 个不同的值，搜索后勾选要保留的。`;
    return [
      headingOf(table, col),
      ...(searches ? [element('p', { className: 'fp-warn', textContent: warning }), search] : []),
      list,
      ...(searches ? [hint] : []),
      element(
        'div',
        { className: 'fp-acts' },
        button('全选', tickShown(true)),
        button('全不选', tickShown(false)),
        button('清除筛选', () => apply(col, null)),
        button('应用', applyChoice, 'primary'),
      ),
    ];
  }

  return {
    close,
    async openFilterPanel(col, anchor) {
      const table = current.shown;
      // Has to be read before `close`, which resets both; otherwise a second click on the same
      // mark would open the panel again.
      const isOpenHere = popover.anchor !== null && openedCol === col;
      close();
      if (!table || isOpenHere) return;
      openedCol = col;
      const { delim, headerDepth } = table.description;
      let isTold = false;
      // Quick answers open the panel once, with its values; only slower ones show the words first.
      const waiting = setTimeout(() => {
        if (openedCol !== col) return;
        isTold = true;
        const words = element('p', { className: 'fp-hint', textContent: '正在统计各个值…' });
        popover.open(anchor, headingOf(table, col), words);
      }, SHORT_WAIT_MS);
      const facet = await page.koviReader.table.facet(
        table.file.path,
        col,
        delim,
        headerDepth,
        page.text.textView.rowsName,
        changedLines(table),
      );
      // Otherwise the waiting words could still come and replace the values.
      clearTimeout(waiting);
      // A popover that was shown and has no anchor now was dismissed in the meantime, even if
      // `openedCol` still names the column. The late answer must not bring it back.
      const isLeft = isTold && popover.anchor === null;
      if (isLeft || current.shown !== table || openedCol !== col) return;
      // An empty message is an error too: it is compared with undefined here, and gets the general
      // sentence below.
      if (facet.error !== undefined) {
        close();
        page.showStatus(facet.error || '取不到该列的值');
        return;
      }
      popover.open(anchor, ...contentOf(table, col, facet));
    },
  };
}

/**
 * Writes straight into the caller's `kept`. `changed` redraws only the hint, so the list and the
 * focus in it stay while a person ticks.
 */
function itemOf({ value, count }: FacetValue, kept: Set<string>, changed: () => void): HTMLElement {
  const box = element('input', { type: 'checkbox', checked: kept.has(value) });
  box.addEventListener('change', () => {
    if (box.checked) kept.add(value);
    else kept.delete(value);
    changed();
  });
  const name = element('span', { className: 'fp-val', textContent: wordOf(value) });
  if (value === EMPTY_KEY) name.classList.add('fp-empty');
  const number = element('span', { className: 'fp-count', textContent: String(count) });
  return element('label', { className: 'fp-item' }, box, name, number);
}
