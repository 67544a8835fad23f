// How much of a line or paragraph one touch takes: the touched characters, every sentence they meet, or all of it.
// Units are offsets into the text, in order and without gaps; no substring is built.
import { sentencesIn } from '../text/sentences.ts';
import type { CharRange } from './ranges.ts';

/** The values of the option `fogGrain`. */
export const GRAIN = { SENTENCE: 'sentence', CHAR: 'char', PARAGRAPH: 'paragraph' } as const;
export type Grain = (typeof GRAIN)[keyof typeof GRAIN];

/** The grain an option value stands for: a sentence, unless it names another. */
export function grainOf(value: unknown): Grain {
  return value === GRAIN.CHAR || value === GRAIN.PARAGRAPH ? value : GRAIN.SENTENCE;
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
