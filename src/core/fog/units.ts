// How much of a line or paragraph one touch takes: the touched characters, every sentence they meet, or all of it.
// Units are offsets into the text, in order and without gaps; no substring is built. Reading aloud cuts its
// sentences here too.
import type { CharRange } from './ranges.ts';

/** The values of the option `fogGrain`. */
export const GRAIN = { SENTENCE: 'sentence', CHAR: 'char', PARAGRAPH: 'paragraph' } as const;
export type Grain = (typeof GRAIN)[keyof typeof GRAIN];

/** The grain an option value stands for: a sentence, unless it names another. */
export function grainOf(value: unknown): Grain {
  return value === GRAIN.CHAR || value === GRAIN.PARAGRAPH ? value : GRAIN.SENTENCE;
}

export function splitUnits(text: string, grain: string = GRAIN.SENTENCE): CharRange[] {
  if (!text) return [];
  if (grain === GRAIN.PARAGRAPH) return [[0, text.length]];
  if (grain === GRAIN.CHAR) return Array.from({ length: text.length }, (_, i) => [i, i + 1]);
  return sentencesIn(text, 0, text.length);
}

/** The units that a touch of [from, to) stands for. Touched characters stay one range. */
export function expandToUnits(text: string, grain: string, from: number, to: number): CharRange[] {
  if (!text) return [];
  const low = Math.max(from, 0);
  const high = Math.min(to, text.length);
  if (!(high > low)) return [];
  if (grain === GRAIN.PARAGRAPH) return [[0, text.length]];
  if (grain === GRAIN.CHAR) return [[low, high]];
  return sentencesIn(text, low, high);
}

/** The sentences that [from, to) meets, whole. Looks no further into the text than they reach. */
function sentencesIn(text: string, from: number, to: number): CharRange[] {
  const sentences: CharRange[] = [];
  let start = from;
  while (start > 0 && !isBoundary(text, start)) start--;
  while (start < to) {
    let end = start + 1;
    while (end < text.length && !isBoundary(text, end)) end++;
    sentences.push([start, end]);
    start = end;
  }
  return sentences;
}

/** A sentence holds its whole run of closing marks, so it ends where the run does. */
const isBoundary = (text: string, at: number): boolean =>
  endsSentence(text, at - 1) && !endsSentence(text, at);

function endsSentence(text: string, at: number): boolean {
  const mark = text[at];
  if (mark === undefined) return false;
  if ('\n。！？；…'.includes(mark)) return true;
  // Full stops stand inside numbers and abbreviations: only one before white space ends anything.
  return '.!?;'.includes(mark) && (at + 1 === text.length || /\s/.test(text[at + 1]!));
}
