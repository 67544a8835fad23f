/** Words that are struck out, where a text has no strokes: in a list, on the clipboard, in a line of a comparison. */

import type { Chapter, TextStretch } from './document.ts';

/** Those of a paragraph, in their order. */
export const struckWordsOf = ({ looks }: Chapter, paragraph: number): readonly TextStretch[] =>
  looks?.[paragraph]?.spans?.filter(({ kind }) => kind === 's') ?? [];

/** What of them stands in a part of the text, in places of that part. */
export function struckWithin(
  struck: readonly TextStretch[],
  from: number,
  to: number,
): readonly TextStretch[] {
  return struck
    .map(({ start, end }) => ({ start: Math.max(start, from) - from, end: Math.min(end, to) - from }))
    .filter(({ start, end }) => start < end);
}

/** The stretches are in their order. Those that touch are one: a document may have it in pieces. */
export function tellStruckWords(text: string, struck: readonly TextStretch[]): string {
  let told = '';
  let at = 0;
  for (let next = 0; next < struck.length; ) {
    const { start } = struck[next]!;
    let { end } = struck[next]!;
    for (next += 1; next < struck.length && struck[next]!.start <= end; next += 1)
      end = Math.max(end, struck[next]!.end);
    const words = text.slice(start, end);
    told += `${text.slice(at, start)}${words.trim() ? `〔已划去：${words}〕` : words}`;
    at = end;
  }
  return told + text.slice(at);
}
