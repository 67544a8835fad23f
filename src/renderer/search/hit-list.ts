/**
 * The list of all hits, of which only those around the viewport have a row. Nothing but a person moves it: a repaint, a
 * growing count and a change of size leave it where it is, and a button leads back to the current hit.
 */

import { element } from '../dom/element.ts';
import { VirtualList } from '../virtual-list/virtual-list.ts';
import type { TabElements } from './markup.ts';
import type { SearchSurface } from './surface.ts';

const ROW_PX = 25;
/** Rows beyond each edge. */
const HIT_WINDOW_OVERSCAN = 20;
/** Rows that stay between the current one and an edge when a step moves the list. */
const HIT_SCROLL_MARGIN = 3;
/** Where a row that was brought from afar stands, in visible heights: what follows it can be seen. */
const FAR_PLACE = 0.66;
const PAGE_STEP = 0.85;

export interface HitList {
  /** `fromTop`: these hits have nothing to do with the last ones. */
  repaint(fromTop?: boolean): void;
  /** More hits follow the old ones. */
  grow(): void;
  markCurrent(): void;
  /** Browses; the current hit stays the current one. */
  page(direction: 1 | -1): void;
  scrollBy(pixels: number): void;
}

export function createHitList({ hits, field }: TabElements, surface: () => SearchSurface): HitList {
  const host = hits.list;
  const list = new VirtualList<number>(host, {
    lineHeight: ROW_PX,
    overscan: HIT_WINDOW_OVERSCAN,
    fetchLines: (start, count) => Array.from({ length: count }, (_, index) => start + index),
    renderLine: drawRow,
  });
  // The field moves through the rows, too.
  for (const each of [host, field]) each.setAttribute('aria-activedescendant', 'hit-current');
  field.setAttribute('aria-controls', host.id);
  const rows = () => [...list.win.children] as HTMLElement[];

  function drawRow(index: number): HTMLElement {
    const row = element('div', { className: 'hit-item', role: 'option' }, ...surface().drawHit(index));
    row.dataset.index = String(index);
    shade(row);
    return row;
  }

  function shade(row: HTMLElement): void {
    const isCurrent = Number(row.dataset.index) === surface().cursor;
    row.classList.toggle('on', isCurrent);
    row.ariaSelected = String(isCurrent);
    row.id = isCurrent ? 'hit-current' : '';
  }

  /** From the upper edge of the viewport to the upper edge of a row. */
  function topOf(index: number): number {
    const first = list.currentLine;
    return (index - first) * ROW_PX - list.pixelsAbove(first);
  }

  /** How far the current row is from having its margin; 0 where it has. */
  function missingRoom(): number {
    const margin = HIT_SCROLL_MARGIN * ROW_PX;
    const top = topOf(surface().cursor);
    const below = top + ROW_PX - (host.clientHeight - margin);
    return top < margin ? top - margin : Math.max(0, below);
  }

  function updateHitReturn(): void {
    const { cursor, total } = surface();
    const isAway = cursor >= 0 && total > 0 && missingRoom() !== 0 && !isAtItsEnd();
    hits.back.hidden = !isAway;
    if (isAway) hits.back.textContent = `回到当前命中 · 第 ${cursor + 1} 条`;
  }

  /** The first and the last rows can't have a margin on both sides: in sight, they need no way back. */
  function isAtItsEnd(): boolean {
    const { cursor, total } = surface();
    const top = topOf(cursor);
    const isSeen = top >= 0 && top + ROW_PX <= host.clientHeight;
    return isSeen && (cursor < HIT_SCROLL_MARGIN || cursor >= total - HIT_SCROLL_MARGIN);
  }

  function bringFar(index: number): void {
    const above = (FAR_PLACE * host.clientHeight) / ROW_PX;
    list.gotoLine(Math.max(0, index - Math.ceil(above)));
    if (index > above) list.scrollBy((Math.ceil(above) - above) * ROW_PX);
  }

  function markCurrent(): void {
    const { cursor } = surface();
    if (cursor >= 0) {
      const isDrawn = rows().some(({ dataset }) => Number(dataset.index) === cursor);
      if (!isDrawn) bringFar(cursor);
      else if (missingRoom() !== 0) list.scrollBy(missingRoom());
    }
    rows().forEach(shade);
    updateHitReturn();
  }

  function wordsOfEmpty(): readonly [string, string] {
    const { query, notice, keyHint, missHint } = surface();
    if (notice) return notice;
    if (query) return [`没有找到「${query}」`, missHint];
    // The field keeps its words when another file is opened.
    return [field.value.trim() ? '按 Enter 开始搜索' : '输入关键词开始搜索', keyHint];
  }

  function syncEmpty(): void {
    const { total, query } = surface();
    hits.empty.hidden = total > 0;
    if (total > 0) return;
    const [first, second] = wordsOfEmpty();
    hits.empty.replaceChildren(element('strong', {}, first), element('span', {}, second));
    hits.empty.classList.toggle('is-hint', !query);
  }

  list.onChange(() => {
    updateHitReturn();
    surface().rowsShown?.(rows());
  });
  hits.back.addEventListener('click', () => {
    if (surface().cursor < 0) return;
    bringFar(surface().cursor);
    markCurrent();
  });

  return {
    markCurrent,
    scrollBy: (pixels) => list.scrollBy(pixels),
    page: (direction) => list.scrollBy(direction * Math.max(4, Math.round(PAGE_STEP * host.clientHeight))),
    grow() {
      list.grow(surface().total);
      syncEmpty();
    },
    repaint(fromTop = false) {
      const { total } = surface();
      if (fromTop) list.reset();
      if (total === list.totalLines) void list.render(true);
      else list.setTotalLines(total);
      syncEmpty();
    },
  };
}
