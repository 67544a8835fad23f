/**
 * The field in the title band that finds words in a PDF file. Typing counts the pages that hold them and marks the current
 * one; Enter goes from place to place, with Shift backwards.
 */

import { elementById } from '../dom/element.ts';
import type { PdfView } from './pdf-view.ts';

export interface FindBox {
  readonly show: () => void;
  /** Another file shows: what was looked for in the last one is forgotten. */
  readonly clear: () => void;
  /** The same file was read again: tells how many of its pages hold the words now. */
  readonly countAgain: () => void;
}

const TYPING_MS = 250;
const LONG_SEARCH_MS = 400;

export function wireFindBox(viewNow: () => PdfView | null): FindBox {
  const field = elementById('pdf-search', HTMLInputElement);
  const count = elementById('pdf-search-count');
  let typing: ReturnType<typeof setTimeout> | undefined;
  let asked = 0;

  /** Shows an answer, unless something else was asked meanwhile or the file is gone. */
  async function tell(answer: Promise<string>): Promise<void> {
    const question = ++asked;
    const show = (text: string) => {
      if (question === asked) count.textContent = text;
    };
    // The first search reads every page of the file.
    const waiting = setTimeout(show, LONG_SEARCH_MS, '查找中…');
    const text = await answer.catch(() => '');
    clearTimeout(waiting);
    show(text);
  }

  const tellNone = async (view: PdfView) =>
    (await view.isWithoutText()) ? '文件里没有文字，可能是扫描件' : '无结果';

  async function countPages(view: PdfView, query: string): Promise<string> {
    if (query.trim() === '') return '';
    const pages = await view.findAll(query);
    return pages.length > 0 ? `${pages.length} 页命中` : tellNone(view);
  }

  async function step(view: PdfView, query: string, back: boolean): Promise<string> {
    if (query.trim() === '') return '';
    const match = await (back ? view.prevMatch(query) : view.nextMatch(query));
    if (!match) return tellNone(view);
    const { page, matchOnPage, totalOnPage } = match;
    const pages = await view.findAll(query);
    // A page that can't be drawn has no places.
    const onPage = totalOnPage > 0 ? `（本页 ${matchOnPage}/${totalOnPage}）` : '';
    return `${pages.length} 页命中 · 第 ${page} 页${onPage}`;
  }

  function setShown(isShown: boolean): void {
    field.hidden = count.hidden = !isShown;
  }

  function hide(): void {
    clearTimeout(typing);
    asked++;
    count.textContent = '';
    if (document.activeElement === field) elementById('pdf-view').focus({ preventScroll: true });
    setShown(false);
    viewNow()?.highlightMatches('');
  }

  field.addEventListener('input', () => {
    clearTimeout(typing);
    typing = setTimeout(() => {
      const view = viewNow();
      if (!view) return;
      view.highlightMatches(field.value);
      void tell(countPages(view, field.value));
    }, TYPING_MS);
  });
  field.addEventListener('keydown', (press) => {
    if (press.isComposing || !['Escape', 'Enter'].includes(press.key)) return;
    press.preventDefault();
    if (press.key === 'Escape') return hide();
    clearTimeout(typing);
    const view = viewNow();
    if (view) void tell(step(view, field.value, press.shiftKey));
  });

  return {
    show() {
      if (!viewNow()) return;
      setShown(true);
      field.select();
    },
    clear() {
      hide();
      field.value = '';
    },
    countAgain() {
      const view = viewNow();
      if (view && !field.hidden) void tell(countPages(view, field.value));
    },
  };
}
