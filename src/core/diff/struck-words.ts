/** Words that are struck out, in a line of a comparison: against the same words without the stroke they are a change. */

import type { TextStretch } from '../book/document.ts';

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
