/**
 * Opens PDF files, and keeps the rest of the page up to date with the one that shows: its place, its outline, its size.
 * The first page is drawn while the last file still shows, or on white paper where none does.
 */

import type { BinaryOpen } from '../../bridge/families/files.ts';
import { mayFail } from '../../core/app/faults.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import { DOMAIN } from '../../core/text/domains.ts';
import { elementById } from '../dom/element.ts';
import { stemOf } from '../shell/file-name.ts';
import type { FilePage } from '../shell/file-page.ts';
import { withKeys } from '../shell/keys/names.ts';
import { alt, ctrl } from '../shell/keys/press.ts';
import { zoomKeys } from '../shell/keys/zoom.ts';
import type { ContentsRow, Enter, Entry, PdfFile } from '../shell/open-file.ts';
import { type Direction, moveKey, type PageTurns, pageKeys, turnByWheel } from '../shell/page-turns.ts';
import { fogContext, waitForPicture, zoomOf } from '../shell/pictured-file.ts';
import { readBytes } from '../shell/sent-bytes.ts';
import { openDocument } from './document.ts';
import { wireFindBox } from './find-box.ts';
import { createPages, type PageDrawing, type Pages, roomOf } from './page-box.ts';
import { type PdfLook, PdfView } from './pdf-view.ts';

export interface PdfDesk {
  /** Fails with a sentence for the person. */
  prepare(answer: BinaryOpen, given: AbortSignal): Promise<Enter>;
}

const RELAYOUT_DELAY_MS = 80;

export function createPdfDesk(page: FilePage): PdfDesk {
  const { state, koviReader } = page;
  const host = elementById('pdf-view');
  /** The open file's. */
  let view: PdfView | null = null;
  /** How the last one looked when it left the screen. */
  let left: PdfLook | null = null;
  const findBox = wireFindBox(() => view);
  // The keyboard scrolls and selects there.
  host.tabIndex = 0;

  const turns: PageTurns = {
    next: () => view?.nextPage(),
    prev: () => view?.prevPage(),
    back: () => view?.prevPage('end'),
    first: () => view?.gotoPage(1),
    last: () => view?.gotoPage(view.pages),
    get isSettled() {
      return view?.isSettled ?? true;
    },
  };
  /** A page taller than the window is read to its end before the next one comes. Sideways, an enlarged page moves. */
  function hidden({ across, down }: Direction): number {
    if (down !== 0) return view?.hidden(down > 0) ?? 0;
    return across < 0 ? host.scrollLeft : host.scrollWidth - host.clientWidth - host.scrollLeft;
  }
  const keys = [
    ...zoomKeys(() => state.file?.zoom),
    { meant: ctrl('a', 'A'), act: () => view?.selectPage() },
    { meant: alt('ArrowLeft'), act: () => view?.goBack() },
    moveKey(host, hidden),
    ...pageKeys(turns),
  ];
  const isPaged = ({ deltaY }: WheelEvent) =>
    deltaY === 0 ? host.scrollWidth <= host.clientWidth : hidden({ across: 0, down: deltaY }) <= 1;

  let resizing: ReturnType<typeof setTimeout> | undefined;
  new ResizeObserver(() => {
    clearTimeout(resizing);
    resizing = setTimeout(() => view?.relayout(), RELAYOUT_DELAY_MS);
  }).observe(host, { box: 'device-pixel-content-box' });
  page.onChange(['themeId'], () => view?.refreshFog());
  page.onChange(['file'], () => {
    if (!view) findBox.clear();
  });

  function showChange(): void {
    if (!view) return;
    page.describeFile(view.zoom === 1 ? 'PDF' : `PDF ${Math.round(view.zoom * 100)}%`);
    page.positions.notifyPositionChanged();
  }

  /** The rows of what leads to a page; none without an outline. */
  async function listOutline(shown: PdfView, closed: AbortSignal): Promise<void> {
    const entries = await shown.getOutline();
    if (closed.aborted) return;
    const contents = entries.flatMap(({ title, level, page, point }): ContentsRow[] => {
      if (page === null) return [];
      const go = () => void shown.goTo({ page, point });
      return [{ section: 'outline', label: title, level: level + 1, data: { page: String(page) }, go }];
    });
    if (contents.length > 0) page.change({ contents });
  }

  function enter(
    pages: Pages,
    first: PageDrawing,
    { name, path }: BinaryOpen,
    { closed, options, isSame }: Entry,
  ): PdfFile {
    const onLeave = () => page.showStatus(withKeys('Alt+← 回到刚才读的地方'));
    const context = { ...fogContext(page), host, path, onChange: showChange, onLeave };
    const shown = new PdfView(context, pages, first, isSame ? left : null);
    view = shown;
    if (isSame) findBox.countAgain();
    else findBox.clear();
    turnByWheel(host, turns, isPaged, closed);
    shown.setFogOptions(options);
    if (koviReader.testMode) Object.assign(window, { __pdfView: shown });
    return {
      kind: 'pdf',
      path,
      name,
      title: stemOf(name),
      domain: DOMAIN.PDF,
      closed,
      place: () => ({ kind: 'pdf', page: shown.page + 1 }),
      async resume(stored) {
        void shown.restoreFog();
        // Unless the person has turned the page already.
        if (stored?.kind === 'pdf' && shown.page === first.index) {
          await (stored.page === first.index + 1 ? shown.drawn() : shown.gotoPage(stored.page));
        }
        void listOutline(shown, closed);
      },
      get options() {
        return shown.fogOptions;
      },
      setOptions: (patch) => shown.setFogOptions(patch),
      resetFog: () => shown.resetFog(),
      keys,
      facts: () => ({ page: shown.shownPage + 1, pages: shown.pages }),
      find: findBox.show,
      goToPage: (wanted) => void shown.gotoPage(wanted),
      zoom: zoomOf(shown),
      contentsRow: () => state.contents.findLastIndex(({ data }) => Number(data.page) <= shown.page),
      close() {
        left = shown.look;
        page.describeFile('');
        shown.destroy();
        view = null;
      },
    };
  }

  return {
    async prepare(answer, given) {
      const { path } = answer;
      const [opened, place] = await Promise.all([
        readBytes(page, path, (bytes) => openDocument(bytes, given)),
        koviReader.project.loadPosition(path).catch(mayFail),
      ]);
      const pages = createPages(opened);
      // Read again, it comes as it shows now.
      const now = isSameFilePath(path, state.file?.path) ? view?.look : undefined;
      const wanted = now ? now.spot.page + 1 : place?.kind === 'pdf' ? place.page : 1;
      const first = pages.draw(Math.min(wanted, pages.document.numPages) - 1, roomOf(host, now?.zoom ?? 1));
      // An empty window gets white paper at once.
      await (state.file ? waitForPicture(first.box) : first.sheet());
      return (entry) => enter(pages, first, answer, entry);
    },
  };
}
