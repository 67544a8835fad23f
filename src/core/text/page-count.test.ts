import { describe, expect, it } from 'vitest';
import {
  atCountedPage,
  describePages,
  estimateWrappedPages,
  lineOfPage,
  linesPerPage,
  pageOfLine,
  paginationState,
  totalPages,
} from './page-count.ts';

describe('pages', () => {
  it('have at least one line, and none that the viewport cuts', () => {
    const heights = [
      [0, 20],
      [600, 0],
      [10, 20],
      [Number.NaN, 20],
      [610, 20],
    ] as const;
    expect(heights.map(([viewport, line]) => linesPerPage(viewport, line))).toEqual([1, 1, 1, 1, 30]);
  });

  it('map to lines and back', () => {
    expect([pageOfLine(59, 30), pageOfLine(-5, 30), pageOfLine(100, 0)]).toEqual([1, 0, 0]);
    expect([lineOfPage(2, 30), lineOfPage(-1, 30)]).toEqual([60, 0]);
  });

  it('count the last partial page and say how certain the total is', () => {
    expect(totalPages(0, 30)).toEqual({ pages: 1, state: 'pending' });
    expect(totalPages(0, 30, true)).toEqual({ pages: 1, state: 'exact' });
    expect(totalPages(61, 30)).toEqual({ pages: 3, state: 'estimated' });
    expect(totalPages(60, 30, true)).toEqual({ pages: 2, state: 'exact' });
  });

  it('of wrapped text are estimated from a sample that is large enough', () => {
    const pending = { pages: 1, state: 'pending', wrapRatio: 1 };
    expect(estimateWrappedPages(1000, 30, { sampledLines: 19, renderedRows: 40 })).toEqual(pending);
    expect(estimateWrappedPages(1000, 30)).toEqual(pending);
    expect(estimateWrappedPages(2, 30, { sampledLines: 1, renderedRows: 90 })).toEqual(pending);
    expect(estimateWrappedPages(2, 30, { sampledLines: 2, renderedRows: 91 })).toMatchObject({ pages: 4 });
    expect(estimateWrappedPages(1000, 30, { sampledLines: 20, renderedRows: 40 })).toEqual({
      pages: 67,
      state: 'estimated',
      wrapRatio: 2,
    });
    expect(estimateWrappedPages(3000, 30, { sampledLines: 30, renderedRows: 47 })).toMatchObject({
      pages: 157,
      wrapRatio: 1.5667,
    });
  });

  it('end at the last page where lines wrap, too', () => {
    const status = paginationState({
      currentLine: 985,
      totalLines: 1000,
      viewportHeight: 600,
      lineHeight: 20,
      linesExact: true,
      wrapped: true,
      wrapSample: { sampledLines: 40, renderedRows: 80 },
    });
    expect(status).toMatchObject({ page: 67, pages: 67, perPage: 30, state: 'estimated' });
  });

  it('count each turn where lines wrap, though a page begins with a whole line', () => {
    const pageAt = (currentLine: number) =>
      paginationState({
        currentLine,
        totalLines: 2227,
        viewportHeight: 740,
        lineHeight: 40,
        wrapped: true,
        wrapSample: { sampledLines: 40, renderedRows: 96 },
      });
    expect([0, 7, 14, 21, 2226].map((line) => pageAt(line).page)).toEqual([1, 2, 3, 4, 297]);
    expect(pageAt(0).pages).toBe(297);
  });

  it('go on from the page that was counted, with as many behind it as before', () => {
    const status = paginationState({
      currentLine: 500,
      totalLines: 1000,
      viewportHeight: 600,
      lineHeight: 20,
      wrapped: true,
      wrapSample: { sampledLines: 40, renderedRows: 80 },
      rowsAbove: 1060,
    });
    expect(status).toMatchObject({ page: 36, pages: 67 });
    expect(atCountedPage(status, 39, false)).toMatchObject({ page: 40, pageIndex: 39, pages: 71 });
    const estimatedLast = { ...status, page: 67, pageIndex: 66 };
    expect(atCountedPage(estimatedLast, 65, false)).toMatchObject({ page: 66, pages: 67 });
    expect(atCountedPage(estimatedLast, 66, true)).toMatchObject({ page: 67, pages: 67 });
  });

  it('are told as the status line shows them', () => {
    const at = (page: number, pages: number, state: 'exact' | 'estimated' | 'pending', wrapRatio = 1) =>
      describePages({ page, pages, state, pageIndex: page - 1, perPage: 30, wrapRatio });
    expect(describePages(null)).toBe('第 1 页 / 计算中…');
    expect(at(1234, 1, 'pending')).toBe('第 1234 页 / 计算中…');
    expect(at(12, 23378, 'estimated')).toBe('第 12 页 / 约 23,378 页');
    expect(at(12, 23378, 'estimated', 1.2)).toBe('约第 12 页 / 约 23,378 页');
    expect(at(1234, 5678, 'exact')).toBe('第 1,234 页 / 5,678 页');
  });
});
