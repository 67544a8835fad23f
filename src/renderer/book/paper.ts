/**
 * The paper of a book: how wide its columns are, how many lines they hold. Lines have the ideal length wherever the window
 * has room for it, and a column is a whole number of lines high.
 */

import { fitColumns, LINE_LENGTH, MARGIN, type PaperLayout } from '../../core/paper/line-length.ts';
import { pageStep } from '../../core/paper/page-measures.ts';
import { LINE_HEIGHT } from '../../core/paper/typography.ts';

/**
 * Marks and fog cut a line into pieces, whose widths are rounded up: in a line without any room to spare they would push
 * the last character into the next one.
 */
const SLACK_PX = 1;

/** All lengths in whole px. Two papers on which the text stands alike are equal, however much room lies beside it. */
export interface Paper {
  readonly layout: PaperLayout;
  readonly isPaged: boolean;
  readonly fontSize: number;
  readonly lineHeight: number;
  /** The width of a line. */
  readonly measure: number;
  /** Lines of a column. */
  readonly lines: number;
  /** The distance from one page to the next, in px. */
  readonly step: number;
}

export interface Room {
  readonly width: number;
  readonly height: number;
}

export interface PaperWish {
  readonly isPaged: boolean;
  readonly columns: string | undefined;
  readonly fontSize: number;
}

export function fitPaper({ width, height }: Room, { isPaged, columns, fontSize }: PaperWish): Paper {
  const wish = fitColumns(width, fontSize, isPaged ? columns : 'one');
  const layout = withinRoom(wish.ok ? wish : (fitColumns(width, fontSize, 'auto') as PaperLayout), width);
  const lineHeight = Math.round(fontSize * LINE_HEIGHT.DEFAULT);
  return {
    layout,
    isPaged,
    fontSize,
    lineHeight,
    measure: Math.min(LINE_LENGTH.IDEAL * fontSize + SLACK_PX, layout.columnWidth),
    lines: Math.max(1, Math.floor((height - 2 * layout.margin) / lineHeight)),
    step: pageStep(layout.contentWidth, MARGIN.GAP),
  };
}

/** A panel may leave less room than the shortest line asks for. A shorter line can be read, one that is cut can't. */
function withinRoom(layout: PaperLayout, width: number): PaperLayout {
  const room = width - 2 * layout.margin;
  const isCut = layout.columns === 1 && layout.columnWidth > room && room > 0;
  return isCut ? { ...layout, columnWidth: room, contentWidth: room } : layout;
}

/** Hands the paper to the style sheet. */
export function applyPaper(content: HTMLElement, paper: Paper): void {
  const { layout, fontSize, lineHeight, measure, lines, step } = paper;
  const px = {
    size: fontSize,
    line: lineHeight,
    measure,
    // What a column has beyond the line goes to the gaps, so that the step stays.
    gap: MARGIN.GAP + layout.columnWidth - measure,
    content: layout.contentWidth,
    height: lines * lineHeight,
    'page-margin': layout.margin,
    step,
  };
  for (const [name, value] of Object.entries(px)) content.style.setProperty(`--${name}`, `${value}px`);
  content.style.setProperty('--columns', String(layout.columns));
}
