/** What is struck out of the headings that are a chapter's title, each a line of it. */

import type { TextStretch } from '../../core/book/document.ts';
import { inOneLine } from '../../core/text/short-title.ts';
import type { DocxBlock } from './block.ts';

export function struckInTitle(headings: readonly DocxBlock[]): readonly TextStretch[] {
  const struck: TextStretch[] = [];
  let line = 0;
  for (const { text, look } of headings) {
    const place = (at: number) => line + inOneLine(text.slice(0, at)).length;
    for (const { kind, start, end } of look?.spans ?? []) {
      if (kind === 's') struck.push({ start: place(start), end: place(end) });
    }
    line += inOneLine(text).length + 1;
  }
  return struck;
}
