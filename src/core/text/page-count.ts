/**
 * Pages of a line-based view. Where no line wraps, the current page follows from the current line alone and is exact; where
 * lines wrap, those above it are estimated, too, and whoever turns pages goes on counting from there. The number of pages
 * says how certain it is. Paging never asks for it.
 */

import { fmtNum } from './format-numbers.ts';

const PAGE_COUNT_STATE = { EXACT: 'exact', ESTIMATED: 'estimated', PENDING: 'pending' } as const;

export type PageCountState = (typeof PAGE_COUNT_STATE)[keyof typeof PAGE_COUNT_STATE];

/** Fewer measured lines are not trusted, unless they are all: a few very long paragraphs would skew the average. */
const MIN_SAMPLE_LINES = 20;

export interface PageCount {
  readonly pages: number;
  readonly state: PageCountState;
}

/** Display rows a line, measured on lines that were laid out. */
export interface WrapSample {
  readonly sampledLines: number;
  /** The height of those lines in standard line heights. */
  readonly renderedRows: number;
}

export interface PageStatus extends PageCount {
  /** 1-based, for display. */
  readonly page: number;
  readonly pageIndex: number;
  /** Display rows on one page. */
  readonly perPage: number;
  /** Display rows a line, with 4 decimals; 1 when nothing wraps or nothing was measured. */
  readonly wrapRatio: number;
}

export interface PageRequest {
  readonly currentLine?: number;
  readonly totalLines?: number;
  readonly linesExact?: boolean;
  readonly viewportHeight?: number;
  readonly lineHeight?: number;
  readonly wrapped?: boolean;
  readonly wrapSample?: WrapSample;
  /** Display rows above the viewport, those of the current line included: a paragraph may be longer than a page. */
  readonly rowsAbove?: number;
  /** The text ends in the viewport: this is the last page, whatever the estimate says. */
  readonly isAtEnd?: boolean;
}

/** At least 1, so that a tiny window can still be paged; a last line that would be cut doesn't count. */
export function linesPerPage(viewportHeight: number, lineHeight: number): number {
  if (!(viewportHeight > 0) || !(lineHeight > 0)) return 1;
  return Math.max(1, Math.floor(viewportHeight / lineHeight));
}

export function pageOfLine(currentLine: number, perPage: number): number {
  return perPage > 0 ? Math.floor(Math.max(0, currentLine) / perPage) : 0;
}

export function lineOfPage(page: number, perPage: number): number {
  return perPage > 0 ? Math.floor(Math.max(0, page) * perPage) : 0;
}

export function totalPages(totalLines: number, perPage: number, linesExact = false): PageCount {
  const { EXACT, ESTIMATED, PENDING } = PAGE_COUNT_STATE;
  if (!(perPage > 0) || !(totalLines > 0)) return { pages: 1, state: linesExact ? EXACT : PENDING };
  return { pages: Math.max(1, Math.ceil(totalLines / perPage)), state: linesExact ? EXACT : ESTIMATED };
}

/** Never exact: the ratio is a sample. It is measured, since no count of characters tells where lines break. */
export function estimateWrappedPages(
  totalLines: number,
  perPage: number,
  sample?: WrapSample,
): PageCount & { readonly wrapRatio: number } {
  const ratio = ratioOf(totalLines, sample);
  if (ratio === null || !(perPage > 0) || !(totalLines > 0)) {
    return { pages: 1, state: PAGE_COUNT_STATE.PENDING, wrapRatio: 1 };
  }
  return {
    pages: Math.max(1, Math.ceil((totalLines * ratio) / perPage)),
    state: PAGE_COUNT_STATE.ESTIMATED,
    wrapRatio: Math.round(ratio * 10_000) / 10_000,
  };
}

function ratioOf(totalLines: number, sample?: WrapSample): number | null {
  const { sampledLines = 0, renderedRows = 0 } = sample ?? {};
  const isEnough = sampledLines >= Math.min(MIN_SAMPLE_LINES, totalLines);
  return isEnough && renderedRows > 0 ? renderedRows / sampledLines : null;
}

/** Page and pages count the same thing: where lines wrap, both are display rows at the measured ratio. */
export function paginationState(request: PageRequest): PageStatus {
  const { currentLine = 0, totalLines = 0, linesExact = false, wrapped = false, wrapSample } = request;
  const perPage = linesPerPage(request.viewportHeight ?? 0, request.lineHeight ?? 0);
  const total = wrapped
    ? estimateWrappedPages(totalLines, perPage, wrapSample)
    : { ...totalPages(totalLines, perPage, linesExact), wrapRatio: 1 };
  const ratio = wrapped ? ratioOf(totalLines, wrapSample) : null;
  const pageIndex =
    ratio === null ? pageOfLine(currentLine, perPage) : wrappedPage(request, ratio, perPage, total.pages);
  return { page: pageIndex + 1, pageIndex, perPage, ...total };
}

function wrappedPage(request: PageRequest, ratio: number, perPage: number, pages: number): number {
  const { currentLine = 0, rowsAbove = currentLine * ratio, isAtEnd = false } = request;
  if (isAtEnd && rowsAbove > 0) return pages - 1;
  // A page begins with a whole line, so it is turned a little sooner than the rows say.
  return Math.min(pages - 1, Math.round(rowsAbove / perPage));
}

/**
 * The same place as the page that a person has counted up to by turning. As many pages follow it as were estimated, and one
 * at least, unless it is the last.
 */
export function atCountedPage(status: PageStatus, pageIndex: number, isLast: boolean): PageStatus {
  const following = isLast ? 0 : Math.max(1, status.pages - status.page);
  return { ...status, page: pageIndex + 1, pageIndex, pages: pageIndex + 1 + following };
}

export function describePages(status?: PageStatus | null): string {
  if (!status || status.state === PAGE_COUNT_STATE.PENDING) return `第 ${status?.page ?? 1} 页 / 计算中…`;
  const about = status.state === PAGE_COUNT_STATE.ESTIMATED ? '约 ' : '';
  // Where lines wrap, the pages above are an estimate like all others.
  const aboutPage = status.wrapRatio > 1 ? '约' : '';
  return `${aboutPage}第 ${fmtNum(status.page)} 页 / ${about}${fmtNum(status.pages)} 页`;
}
