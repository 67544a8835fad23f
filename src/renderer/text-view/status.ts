/** The one event of the text view: what it shows and where. Sent with every frame of scrolling, so it only reads counters. */

import { type PageStatus, paginationState } from '../../core/text/pagination.ts';
import type { OptionSet } from '../../core/view/registry.ts';
import { originalLineOf } from './lines.ts';
import type { TextSurface } from './seams.ts';
import type { FileLine, ScreenRow } from './state.ts';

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
  const { state, list, parts } = view;
  const { options } = state;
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
    originalLine: originalLineOf(view, currentLine),
    exact: state.exactLines,
    filtered: state.filterActive,
    sorted: state.reordered && totalLines + headerLines >= state.sourceLines,
    options,
    pages: options.paging === 'on' ? paginationOf(view) : null,
  };
}

export function paginationOf({ list, host, state }: TextSurface): PageStatus {
  const wrapped = state.options.wrap === 'on';
  return paginationState({
    currentLine: list.currentLine,
    totalLines: list.totalLines,
    linesExact: state.exactLines,
    viewportHeight: host.clientHeight,
    lineHeight: state.lineHeight,
    wrapped,
    wrapSample: wrapped ? list.measureWrap() : undefined,
  });
}
