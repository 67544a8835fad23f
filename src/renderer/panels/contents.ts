/**
 * The contents tab: the rows that the open file lists, by section, with the one marked at which the reader is. Nothing is
 * measured for it while the tab is out of sight.
 */

import { beginningOf } from '../../core/text/short-title.ts';
import { panelTabsFor, type TocSection } from '../../core/view/side-tabs.ts';
import { narrowApostrophes } from '../dom/apostrophes.ts';
import { element, elementById } from '../dom/element.ts';
import { joinTabStops, setTabStop } from '../dom/tab-stop.ts';
import type { FilePage } from '../shell/file-page.ts';
import type { ContentsRow, OpenFile } from '../shell/open-file.ts';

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
  /** The drawn rows, one for each row of the contents. */
  let rows: readonly HTMLElement[] = [];
  let current = -1;
  /** The file whose contents are in sight. */
  let shown: OpenFile | null = null;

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
    const file = state.side.open && state.side.tab === 'toc' ? state.file : null;
    const isOpened = file !== shown;
    shown = file;
    if (!file) return;
    // A person who looks for a chapter, or goes from note to note, finds the list where it was.
    const isFollowed = isOpened || isInSight(rows[current]);
    if (drawn !== state.contents) draw();
    const now = file.contentsRow?.() ?? -1;
    if (now === current && !isOpened) return;
    mark(rows[current], false);
    mark(rows[now], true);
    current = now;
    setTabStop(chapters, rows[now]);
    if (isFollowed) rows[now]?.scrollIntoView({ block: 'nearest' });
  }

  for (const list of [chapters, annotations]) joinTabStops(list);
  // It stays in sight, however many chapters stand above the notes.
  elementById('toc-annotations-head').addEventListener('click', () => annotations.scrollIntoView());
  page.onChange(['side', 'contents', 'file'], follow);
  page.positions.onMoved(follow);
}

/** Whether a row is in sight; true without a row. */
function isInSight(row: HTMLElement | undefined): boolean {
  if (!row) return true;
  const { top, bottom } = row.closest('.side-body')!.getBoundingClientRect();
  const box = row.getBoundingClientRect();
  return box.bottom > top && box.top < bottom;
}

function mark(row: HTMLElement | undefined, isCurrent: boolean): void {
  row?.classList.toggle('on', isCurrent);
  if (row) row.ariaCurrent = isCurrent ? 'location' : null;
}

function drawRow({ section, label, title, level, data, go }: ContentsRow): HTMLElement {
  const row = element('button', {
    type: 'button',
    className: ROW_CLASSES[section],
    textContent: beginningOf(label),
    dir: 'auto',
    title: beginningOf(title ?? label),
  });
  narrowApostrophes(row);
  row.classList.toggle('toc-sub', level > 1);
  row.style.setProperty('--level', String(section === 'chapters' ? Math.min(level, DEEPEST_CHAPTER) : level));
  Object.assign(row.dataset, data);
  row.addEventListener('click', go);
  return row;
}
