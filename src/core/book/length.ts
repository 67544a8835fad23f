/**
 * What can be told of a book's length and script from its texts alone, before any of it is laid out. Lengths are
 * estimates: whoever has laid a chapter out knows better.
 */

import { isNarrow } from '../paper/passage.ts';
import type { Chapter, DocumentModel } from './document.ts';

/** A heading with the space around it takes so many lines. */
const HEADING_LINES = 6;
const INDENT = 2;
const SAMPLE_LENGTH = 2000;

/** Lines of a chapter, whose lines hold so many characters. */
export function estimateLines(chapter: Pick<Chapter, 'paragraphs'>, charactersPerLine: number): number {
  let lines = HEADING_LINES;
  for (const { length } of chapter.paragraphs) lines += Math.ceil((length + INDENT) / charactersPerLine);
  return lines;
}

/** Whether most of the text is in narrow letters, such as English: it is set by other rules. */
export function isLatin({ chapters }: DocumentModel): boolean {
  let sample = '';
  for (const { paragraphs } of chapters) {
    for (const text of paragraphs) if (sample.length < SAMPLE_LENGTH) sample += text;
  }
  return isNarrow(sample);
}

/** A cover, or a plate: a picture alone. */
export function isPlate({ paragraphs, kinds }: Chapter): boolean {
  return paragraphs.length <= 1 && kinds?.[0] === 'fig';
}

const CLOSING = '」』）〕】》〉”’、。，．：；';
const OPENING = '「『（〔【《〈“‘';
/** Two marks, of which one gives up half its width. */
const MEETING_MARKS = new RegExp(`[${CLOSING}](?=[${CLOSING}${OPENING}])|[${OPENING}](?=[${OPENING}])`, 'g');

/** Whether a line somewhere in a text would gain more than so many characters from punctuation that is set closer. */
export function hasDensePunctuation(text: string, charactersPerLine: number, gain: number): boolean {
  const meetings = Array.from(text.matchAll(MEETING_MARKS), ({ index }) => index);
  return meetings.some(
    (start, index) => (meetings[index + 2 * gain] ?? Number.POSITIVE_INFINITY) - start < charactersPerLine,
  );
}
