/** The texts of compared lines: from the files, as much of each as is wanted, or from the result itself. */

import { type PackedTexts, unpackTexts } from '../../bigfile/scan/packed-texts.ts';
import { yieldToLoop } from '../../bigfile/scan/pass.ts';
import type { Hold } from '../files/sessions.ts';

export interface LineText {
  readonly text: string;
  /** There is more of it. */
  readonly cut: boolean;
}

/** Texts in the order of the lines, each with at most so many characters. */
export type ReadTexts = (lines: readonly number[], most: number) => Promise<LineText[]>;

/** Characters of a line, beyond which nothing is looked for. */
export const LONGEST_TEXT = 64 * 1024 * 1024;

export function textsOfResult(packed: PackedTexts): ReadTexts {
  const textAt = unpackTexts(packed);
  return async (lines, most) => lines.map((line) => cutAt(textAt(line), most));
}

/** What is read in one go, unless a line is longer. Then other windows get their turn. */
const READ_BYTES = 1024 * 1024;

export function textsOfFile(hold: Pick<Hold, 'session'>): ReadTexts {
  return async (lines, most) => {
    const texts: LineText[] = [];
    while (texts.length < lines.length) {
      const { index } = hold.session;
      const first = texts.length;
      let end = first + 1;
      while (lines[end] === lines[end - 1]! + 1) end++;
      await index.approach(lines[first]!);
      let read = index.readLinesWithin(lines[first]!, end - first, READ_BYTES);
      const isAlone = read.cut && read.lines.length === 1;
      // Cut in this line or only behind it: asked for alone, it tells.
      if (isAlone && (end - first > 1 || most > READ_BYTES)) {
        read = index.readLinesWithin(lines[first]!, 1, Math.max(READ_BYTES, most));
      }
      for (const line of read.lines) texts.push(cutAt(line, most, isAlone && read.cut));
      // A line that isn't there any more is empty.
      if (read.lines.length === 0) texts.push({ text: '', cut: false });
      if (read.cut) await yieldToLoop();
    }
    return texts;
  };
}

function cutAt(text: string, most: number, isPart = false): LineText {
  if (text.length <= most) return { text, cut: isPart };
  // Not between the halves of a character.
  return { text: text.slice(0, most).replace(/[\ud800-\udbff]$/, ''), cut: true };
}
