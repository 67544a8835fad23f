/**
 * What a line said when it was read, as one number. An edit carries it along, so that a save can tell whether the line it
 * is about to change is still that one.
 */

import { hashText } from '../diff/text-hash.ts';

const halves = new Int32Array(2);

/** A mark at the file's beginning and the carriage returns of a line's ending don't count: not every reader hands them on. */
export function lineHash(text: string): number {
  const from = text.charCodeAt(0) === 0xfeff ? 1 : 0;
  let to = text.length;
  while (to > from && text.charCodeAt(to - 1) === 0x0d) to--;
  hashText(from === 0 && to === text.length ? text : text.slice(from, to), halves, 0);
  // 53 bits, as many as a number holds exactly.
  return (halves[0]! >>> 0) * 2 ** 21 + (halves[1]! >>> 11);
}
