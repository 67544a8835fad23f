/** The one event of the text view: what it shows and where. Sent with every frame of scrolling, so it only reads counters. */

import { type PageStatus, paginationState } from '../../core/text/pagination.ts';
import type { OptionSet } from '../../core/view/registry.ts';
import type { VirtualListChange } from '../virtual-list/virtual-list.ts';
import { originalLineOf } from './lines.ts';
import type { FogStatus, TextSurface } from './seams.ts';
import type { FileLine, ScreenRow } from './state.ts';

export interface TextViewStatus {
  /** The row at the top: a line of the file only while nothing filters, sorts or formats. */
  readonly currentLine: ScreenRow;
  readonly totalLines: number;
  readonly progress: number;
  /** Rows in the page; absent while a rendered document is shown. */
  readonly renderedCount?: number;
  /** Null while it isn't known: nothing may be saved for it then. */
  readonly originalLine: FileLine | null;
  /** Whether the file's line count is final. */
  readonly exact: boolean;
  readonly filtered: boolean;
  readonly bytes: number;
  readonly options: OptionSet;
  /** Only while paging is on. */
  readonly pages: PageStatus | null;
  /** Only while fog is on. */
  readonly fog: FogStatus | null;
}

export function statusOf(view: TextSurface, change?: VirtualListChange): TextViewStatus {
  const { state, list, parts } = view;
  const { bytes, options } = state;
  if (parts.markdown?.active) {
    const { currentLine, lineCount, progress } = parts.markdown;
    return {
      currentLine,
      totalLines: lineCount,
      progress,
      originalLine: currentLine,
      exact: true,
      filtered: false,
      bytes,
      options,
      pages: null,
      fog: null,
    };
  }
  const currentLine = change?.currentLine ?? list.currentLine;
  return {
    currentLine,
    totalLines: change?.totalLines ?? list.totalLines,
    progress: change?.progress ?? list.progress,
    renderedCount: change?.renderedCount ?? list.win.childElementCount,
    originalLine: originalLineOf(view, currentLine),
    exact: state.exactLines,
    filtered: state.filterActive,
    bytes,
    options,
    pages: options.paging === 'on' ? paginationOf(view) : null,
    fog: options.fog === 'on' ? (parts.fog?.status ?? null) : null,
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
