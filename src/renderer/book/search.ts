/**
 * Finds words in the open book, for the search tab: a chapter after the other, in slices that let the window answer. Typing
 * only lists what is found; the page moves when a person goes to a hit.
 */

import type { DocumentModel, TextStretch } from '../../core/book/document.ts';
import { type BookHit, searchBookSteps } from '../../core/book/search.ts';
import { struckWithin, struckWordsOf, tellStruckWords } from '../../core/book/struck-words.ts';
import { drawnTitle } from '../../core/book/title.ts';
import { stepCursor } from '../../core/search/hits.ts';
import { type ScanState, scanStatusSuffix } from '../../core/search/memory-limit.ts';
import { withSingleBlanks } from '../../core/text/short-title.ts';
import { narrowApostrophes } from '../dom/apostrophes.ts';
import { element } from '../dom/element.ts';
import type { MemoryWatch } from '../search/free-memory.ts';
import type { SearchSurface, SearchTab } from '../search/surface.ts';
import { titleToShow } from './contents.ts';
import type { FoundRange, ReaderView } from './reader-view.ts';

/** The longest that a slice keeps the window from answering, if no single chapter takes longer. */
const READER_FIND_STEP_MS = 12;
const TYPING_PAUSE_MS = 200;
/** UTF-16 units of a chapter's title that show beside a hit at most. */
const TITLE_CHARS = 4;

type Hit = BookHit & FoundRange;

interface Step {
  readonly hits: readonly Hit[];
  readonly done: boolean;
  readonly chaptersScanned: number;
}

interface Scan extends MemoryWatch {
  readonly steps: Iterator<Step, void>;
  /** Chapters. */
  scanned: number;
}

/** `closed` is aborted when the window shows something else: nothing is searched unseen. */
export function createBookSearch(
  doc: DocumentModel,
  reader: ReaderView,
  tab: SearchTab,
  closed: AbortSignal,
): SearchSurface {
  let hits: Hit[] = [];
  let cursor = -1;
  /** The query as it was typed. */
  let query = '';
  let isComplete = true;
  let scan: Scan | null = null;
  /** For the next slice, or for the end of a pause in typing. */
  let timer: ReturnType<typeof setTimeout> | undefined;

  function stopScan(): void {
    clearTimeout(timer);
    scan = null;
    tab.gate.close();
  }

  function start(): void {
    stopScan();
    hits = [];
    cursor = -1;
    reader.showFound(null);
    const { text, ignoreCase } = tab.query();
    query = text;
    isComplete = text === '';
    tab.repaintList(true);
    if (isComplete) {
      tab.setHits('');
      return;
    }
    const steps = searchSteps(doc, text, ignoreCase);
    scan = { steps, scanned: 0, lastMemCheck: 0 };
    goOn(scan);
  }

  function goOn(running: Scan): void {
    const deadline = performance.now() + READER_FIND_STEP_MS;
    do {
      const step = running.steps.next().value;
      for (const hit of step?.hits ?? []) hits.push(hit);
      running.scanned = step?.chaptersScanned ?? running.scanned;
      if (!step || step.done) {
        finish();
        return;
      }
    } while (performance.now() < deadline);
    tab.growList();
    showCount('scanning');
    timer = setTimeout(() => goOn(running));
    void guardMemory(running);
  }

  function finish(): void {
    scan = null;
    isComplete = true;
    tab.growList();
    showCount('done');
  }

  async function guardMemory(running: Scan): Promise<void> {
    const usedKB = await tab.memory.excess(running);
    if (usedKB === null || running !== scan) return;
    clearTimeout(timer);
    showCount('gated');
    tab.gate.open({ usedKB, matched: hits.length, resume: () => goOn(running) });
  }

  function showCount(state: ScanState): void {
    const progress = { scanned: scan?.scanned, total: doc.chapters.length };
    const plus = state === 'done' ? '' : '+';
    const isNone = hits.length === 0 && state !== 'scanning';
    tab.setHits(isNone ? '无命中' : `${hits.length}${plus} 条${scanStatusSuffix(state, progress)}`);
  }

  function goTo(index: number): void {
    const hit = hits[index];
    if (!hit) return;
    cursor = index;
    reader.showFound(hit);
    tab.setHits(`${index + 1} / ${hits.length}${isComplete ? '' : '+'}`);
    tab.markCurrent();
    const words = hit.before + hit.match + hit.after;
    const from = hit.start - hit.before.length;
    const struck = struckWithin(struckBeside(doc, hit), from, from + words.length);
    tab.tellHit([hit.chapterTitle, tellStruckWords(words, struck)].join(' '));
  }

  closed.addEventListener('abort', () => {
    stopScan();
    reader.showFound(null);
  });

  return {
    placeholder: '搜索本书（Enter 下一个）',
    keyHint: 'Enter 下一个 · ↓↑ 逐条',
    missHint: '换一个词；大小写角标在输入框右侧',
    caseCounts: false,
    get total() {
      return hits.length;
    },
    get cursor() {
      return cursor;
    },
    get query() {
      return query.trim();
    },
    drawHit(index) {
      const hit = hits[index]!;
      const { chapter, start, end, before, match, after } = hit;
      const struck = struckBeside(doc, hit);
      const title = titleToShow(doc.chapters[chapter]!);
      const short = title.length > TITLE_CHARS ? `${title.slice(0, TITLE_CHARS)}…` : title;
      const text = element(
        'span',
        { className: 'hit-text in-book' },
        element(
          'span',
          { className: 'hit-before' },
          element('span', {}, ...withStrokes(before, start - before.length, struck)),
        ),
        element('mark', { className: 'hit cur' }, ...withStrokes(match, start, struck)),
        element('span', { className: 'hit-after' }, ...withStrokes(after, end, struck)),
      );
      narrowApostrophes(text);
      return [element('span', { className: 'hit-line', title }, short), text];
    },
    queryChanged(atOnce) {
      stopScan();
      if (atOnce) start();
      else timer = setTimeout(start, TYPING_PAUSE_MS);
    },
    enter(step) {
      // The list may still be that of another query.
      const isListed = hits.length > 0 && tab.query().text.trim() === query.trim();
      if (isListed) goTo(stepCursor(cursor, step, hits.length));
      else start();
    },
    goTo,
    stop() {
      stopScan();
      showCount('stopped');
    },
  };
}

/** The struck words of the paragraph, or of the title, in which a hit is. */
const struckBeside = ({ chapters }: DocumentModel, { chapter, paragraph, isInTitle }: Hit) =>
  isInTitle ? (chapters[chapter]!.struckTitle ?? []) : struckWordsOf(chapters[chapter]!, paragraph);

/** A part of a text that begins at `from`. */
function withStrokes(
  part: string,
  from: number,
  struck: readonly TextStretch[],
): readonly (string | HTMLElement)[] {
  let at = 0;
  const pieces = struckWithin(struck, from, from + part.length).flatMap(({ start, end }) => {
    const before = withSingleBlanks(part.slice(at, start));
    at = end;
    return [before, element('s', {}, withSingleBlanks(part.slice(start, end)))];
  });
  return [...pieces, withSingleBlanks(part.slice(at))];
}

/** The titles above the chapters are on the page, too. */
function* searchSteps(doc: DocumentModel, query: string, ignoreCase: boolean): Generator<Step, void> {
  for (const step of searchBookSteps(doc, query, { ignoreCase })) {
    const chapter = step.chaptersScanned - 1;
    const title = drawnTitle(doc.chapters[chapter]!);
    const titles = { title: '', chapters: [{ title, paragraphs: [title] }] };
    const inTitle = [...searchBookSteps(titles, query, { ignoreCase })].flatMap(({ hits }) =>
      hits.map((hit) => ({ ...hit, chapter, isInTitle: true })),
    );
    yield { ...step, hits: [...inTitle, ...step.hits] };
  }
}
