// What a reader sees of a book, from nothing but the page's layout: the tests compare the reader view against it.
import type { Page } from 'playwright-core';

export interface SeenPage {
  /** The text on the page, column by column, without headings. */
  readonly text: string;
  /** Characters that stand partly within the page. */
  readonly cut: number;
}

/** Every character that has its place within the column box. */
export function seenPage(page: Page): Promise<SeenPage> {
  return page.evaluate(() => {
    const box = document.querySelector('#content')!.getBoundingClientRect();
    const range = document.createRange();
    let [text, cut] = ['', 0];
    for (const paragraph of document.querySelectorAll('#content > .on p')) {
      const whole = paragraph.getBoundingClientRect();
      if (whole.right < box.left || whole.left > box.right) continue;
      const pieces = document.createTreeWalker(paragraph, NodeFilter.SHOW_TEXT);
      for (let piece = pieces.nextNode() as Text | null; piece; piece = pieces.nextNode() as Text | null) {
        for (let at = 0; at < piece.length; at++) {
          range.setStart(piece, at);
          range.setEnd(piece, at + 1);
          const { left, right, top, bottom } = range.getClientRects()[0]!;
          if (left >= box.left - 1 && right <= box.right + 1) text += piece.data[at];
          // As far as the page's box shows what lies beside it.
          else if (right > box.left - 24 && left < box.right + 24) cut++;
          if (top < box.top - 1 || bottom > box.bottom + 1) cut++;
        }
      }
    }
    return { text, cut };
  });
}

/** The lines of each paragraph in the chapter on the page. */
export function seenLines(page: Page): Promise<readonly (readonly string[])[]> {
  return page.evaluate(() => {
    const range = document.createRange();
    return [...document.querySelectorAll('#content > .on p')].map((paragraph) => {
      const lines: string[] = [];
      let line = Number.NaN;
      const pieces = document.createTreeWalker(paragraph, NodeFilter.SHOW_TEXT);
      for (let piece = pieces.nextNode() as Text | null; piece; piece = pieces.nextNode() as Text | null) {
        for (let at = 0; at < piece.length; at++) {
          range.setStart(piece, at);
          range.setEnd(piece, at + 1);
          const { bottom } = range.getClientRects()[0]!;
          if (Math.abs(bottom - line) < 8) lines[lines.length - 1]! += piece.data[at];
          else lines.push(piece.data[at]!);
          line = bottom;
        }
      }
      return lines;
    });
  });
}

/** In full-width characters; the first line with its indent. */
export function lengthsOfFullLines(paragraphs: readonly (readonly string[])[]): number[] {
  const widthOf = (line: string) => [...line].reduce((sum, letter) => sum + (letter < '\u0100' ? 0.5 : 1), 0);
  return paragraphs.flatMap((lines) =>
    lines.slice(0, -1).map((line, index) => widthOf(line) + (index === 0 ? 2 : 0)),
  );
}
