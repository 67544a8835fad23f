/** The one event of the text view: what it shows and where. Sent with every frame of scrolling, so it only reads counters. */

import type { PageStatus } from '../../core/text/page-count.ts';
import type { OptionSet } from '../../core/view/display-options.ts';
import type { FileLine, ScreenRow } from './numberings.ts';
import type { TextSurface } from './seams.ts';

export interface TextViewStatus {
  /** The row at the top: a line of the file only while nothing filters, sorts or formats. */
  readonly currentLine: ScreenRow;
  readonly totalLines: number;
  /** Null while it isn't known: nothing may be saved for it then. */
  readonly originalLine: FileLine | null;
  /** Whether the file's line count is final. */
  readonly exact: boolean;
  readonly filtered: boolean;
  /** Whether all lines are there, in another order. */
  readonly sorted: boolean;
  readonly options: OptionSet;
  /** Only while paging is on. */
  readonly pages: PageStatus | null;
}

export function statusOf(view: TextSurface): TextViewStatus {
  const { list, parts, rows, count } = view;
  const { options } = view.look;
  if (parts.markdown?.active) {
    const { currentLine, lineCount } = parts.markdown;
    return {
      currentLine,
      totalLines: lineCount,
      originalLine: currentLine,
      exact: true,
      filtered: false,
      sorted: false,
      options,
      pages: null,
    };
  }
  const { currentLine, totalLines } = list;
  const headerLines = parts.table?.headerDepth ?? 0;
  return {
    currentLine,
    totalLines,
    originalLine: rows.lineOf(currentLine),
    exact: count.isExact,
    filtered: rows.chosen !== null,
    sorted: rows.chosen === 'sorted' && totalLines + headerLines >= count.lines,
    options,
    pages: options.paging === 'on' ? view.pages.status : null,
  };
}
