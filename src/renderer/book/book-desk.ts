/**
 * Opens books in the window's one reader, and keeps the rest of the page up to date with it: the contents, the place, the
 * word about a book so long that its pages turn slowly.
 */

import type { DocumentModel } from '../../core/book/document.ts';
import { isOpening } from '../../core/book/title.ts';
import type { ReadingPosition } from '../../core/project/positions.ts';
import { domainOf } from '../../core/text/domains.ts';
import { beginningOf } from '../../core/text/short-title.ts';
import { diffImpact, valueLabel } from '../../core/view/option-rules.ts';
import { elementById } from '../dom/element.ts';
import { wireNotes } from '../notes/notes.ts';
import type { FilePage } from '../shell/file-page.ts';
import { focusReadingIfFree } from '../shell/keys/focus.ts';
import { withKeys } from '../shell/keys/names.ts';
import { alt, ctrl } from '../shell/keys/press.ts';
import type { Book, Enter, Entry, Opened } from '../shell/open-file.ts';
import { pageKeys } from '../shell/page-turns.ts';
import { wireCloserLook } from './closer-look.ts';
import { chapterRows, currentRow, titleToShow } from './contents.ts';
import { wireFollowing } from './following.ts';
import { wireFootnotes } from './footnotes.ts';
import { selectionKeys } from './key-selection.ts';
import { wirePlainCopy } from './plain-copy.ts';
import { ReaderView, type ReaderViewChange } from './reader-view.ts';
import { createBookSearch } from './search.ts';
import { wirePageTurns } from './tap-zones.ts';

export interface BookDesk {
  enter(doc: DocumentModel, answer: Opened): Enter;
  /** The file was closed. */
  clear(): void;
}

/** UTF-16 units of selected text that a screen reader reads at most. */
const MOST_HEARD = 200;

const LEVEL_NOTICE: Readonly<Record<ReaderViewChange['pagingLevel'], string>> = {
  safe: '',
  warn: '书较大，翻页略慢',
  degraded: '超大书，翻页可能卡顿',
};

export function createBookDesk(page: FilePage): BookDesk {
  const { state, koviReader } = page;
  const host = elementById('reader');
  const reader = new ReaderView(elementById('viewport'), elementById('content'), koviReader);
  // Text is selected there by the keyboard, too.
  reader.viewport.tabIndex = 0;
  reader.setFontSize(state.textSize);
  let change: ReaderViewChange | null = null;

  if (koviReader.testMode) Object.assign(window, { __reader: reader });
  const notes = wireNotes(page, reader);
  const keys = [
    ...selectionKeys(reader, {
      changed(text) {
        notes.bar.offer();
        page.tellListener(text.slice(0, MOST_HEARD));
      },
      enterBar: notes.bar.enter,
    }),
    { meant: alt('ArrowLeft'), act: () => reader.goBack() },
    { meant: ctrl('a', 'A'), act: () => reader.selectChapter() },
    ...pageKeys(wirePageTurns(host, reader)),
  ];
  const showFollowing = wireFollowing(reader);
  wireFootnotes(reader);
  wirePlainCopy(reader.content);
  wireCloserLook(reader);

  const isShown = () => !host.hidden;

  const showInfo = () => page.describeFile(isShown() && change ? LEVEL_NOTICE[change.pagingLevel] : '');

  reader.onChange((next) => {
    const isNews = next.pagingLevel !== change?.pagingLevel;
    change = next;
    showFollowing();
    if (isNews) showInfo();
    document.body.classList.toggle('reader-scroll', next.mode === 'scroll' && isShown());
    page.positions.notifyPositionChanged();
  });
  reader.fog.onRadius((value) => {
    page.options.follow();
    page.showStatus(`揭示范围：${valueLabel('fogRadius', value)}`);
  });

  reader.onLeave(() => {
    // In the field of the search, arrows move in the text.
    const first = document.activeElement?.matches('input') ? 'Esc 后按 ' : '';
    page.showStatus(withKeys(`${first}Alt+← 回到刚才读的地方`));
  });

  page.onChange(['file'], () => {
    if (state.file?.kind === 'book') page.change({ contents: chapterRows(reader.doc!, reader) });
  });
  page.onChange(['textSize'], () => reader.setFontSize(state.textSize));
  page.onChange(['themeId'], () => reader.repaintFigures());
  // The window, the panels beside the page: whatever changes its room.
  new ResizeObserver(() => isShown() && reader.relayout()).observe(host);
  addEventListener('beforeunload', () => reader.fog.progress.flush());

  function enter(doc: DocumentModel, { name, path }: Opened, { closed, options }: Entry): Book {
    host.hidden = false;
    reader.setSource(path);
    reader.load(doc, [], options);
    showInfo();
    // Until it is known where the reader left off: the first page would flash up.
    host.classList.add('opening');
    const hasTitles = !doc.chapters.every(isOpening);
    /** The position when the reader came there: a new layout alone is no news. */
    let last: Extract<ReadingPosition, { kind: 'reader' }> | null = null;
    return {
      kind: 'book',
      reader,
      path,
      name,
      title: beginningOf(doc.title),
      domain: domainOf(name),
      closed,
      place() {
        const place = reader.place();
        if (!last || JSON.stringify(last.place) !== JSON.stringify(place)) {
          last = { kind: 'reader', progress: reader.progress, place };
        }
        return last;
      },
      resume(stored) {
        host.classList.remove('opening');
        focusReadingIfFree(page.elements.stage);
        void reader.restoreFog();
        if (stored?.kind !== 'reader') return;
        if (!stored.place || !reader.reveal(stored.place)) reader.restoreProgress(stored.progress);
      },
      get options() {
        return reader.options;
      },
      setOptions(patch) {
        const started = performance.now();
        const before = reader.options;
        const answer = reader.setOptions(patch);
        if (!answer.ok) return { changed: [], geometry: false, ms: 0, refused: answer.reason };
        return { ...diffImpact(before, reader.options), ms: performance.now() - started };
      },
      keys,
      search: (tab) => createBookSearch(doc, reader, tab, closed),
      notes: notes.open(doc, path, closed),
      facts() {
        const { page, pages, estimate, chapter, columns: actualColumns } = change!;
        const chapterTitle = hasTitles && chapter ? titleToShow(chapter) : '';
        return { page, pages, estimate, chapterTitle, actualColumns };
      },
      goToPage: (number) => reader.gotoPage(number),
      resetFog: () => reader.resetFog(),
      get textPx() {
        return reader.fontSize;
      },
      contentsRow: () => currentRow(state.contents, reader),
      close() {
        reader.rest();
        host.hidden = true;
        document.body.classList.remove('reader-scroll');
        showInfo();
      },
    };
  }

  return {
    enter: (doc, answer) => (entry) => enter(doc, answer, entry),
    clear: () => reader.unload(),
  };
}
