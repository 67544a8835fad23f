/**
 * The contents tab: the rows that the open file lists, by section, with the one marked at which the reader is. Nothing is
 * measured for it while the tab is out of sight.
 */

import { panelTabsFor, type TocSection } from '../../core/view/side-tabs.ts';
import { element, elementById } from '../dom/element.ts';
import { joinTabStops, setTabStop } from '../dom/tab-stop.ts';
import type { FilePage } from '../shell/file-page.ts';
import type { ContentsRow } from '../shell/open-file.ts';

/** Deeper chapters are indented no further. */
const DEEPEST_CHAPTER = 4;

const ROW_CLASSES: Readonly<Record<TocSection, string>> = {
  chapters: 'toc-item',
  outline: 'toc-item toc-outline',
  annotations: 'toc-item toc-ann',
};

export function wireContents(page: FilePage): void {
  const { state } = page;
  const chapters = elementById('toc-chapters');
  const annotations = elementById('toc-annotations');
  let drawn: readonly ContentsRow[] | null = null;
  /** As drawn, one for each row of the contents. */
  let rows: readonly HTMLElement[] = [];
  let current = -1;

  function draw(): void {
    const { contents, file } = state;
    drawn = contents;
    current = -1;
    const [tab] = panelTabsFor({ domain: file?.domain, hasOutline: contents.length > 0 });
    rows = contents.map(drawRow);
    const listed = (isNote: boolean) =>
      rows.filter((_, i) => {
        const { section } = contents[i]!;
        return tab.sections.includes(section) && (section === 'annotations') === isNote;
      });
    for (const [list, isNote] of [
      [chapters, false],
      [annotations, true],
    ] as const) {
      const items = listed(isNote);
      list.replaceChildren(...items);
      list.parentElement!.hidden = items.length === 0;
      setTabStop(list, null);
    }
    elementById('toc-empty').hidden = chapters.childElementCount > 0;
  }

  function follow(): void {
    if (!state.side.open || state.side.tab !== 'toc') return;
    if (drawn !== state.contents) draw();
    const now = state.file?.contentsRow?.() ?? -1;
    if (now === current) return;
    mark(rows[current], false);
    mark(rows[now], true);
    current = now;
    setTabStop(chapters, rows[now]);
    rows[now]?.scrollIntoView({ block: 'nearest' });
  }

  for (const list of [chapters, annotations]) joinTabStops(list);
  page.onChange(['side', 'contents', 'file'], follow);
  page.positions.onMoved(follow);
}

function mark(row: HTMLElement | undefined, isCurrent: boolean): void {
  row?.classList.toggle('on', isCurrent);
  if (row) row.ariaCurrent = isCurrent ? 'location' : null;
}

function drawRow({ section, label, title, level, data, go }: ContentsRow): HTMLElement {
  const row = element('button', {
    type: 'button',
    className: ROW_CLASSES[section],
    textContent: label,
    title: title ?? label,
  });
  row.classList.toggle('toc-sub', level > 1);
  row.style.setProperty('--level', String(section === 'chapters' ? Math.min(level, DEEPEST_CHAPTER) : level));
  Object.assign(row.dataset, data);
  row.addEventListener('click', go);
  return row;
}
