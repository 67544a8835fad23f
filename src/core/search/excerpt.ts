/** Which part of a line a row of the hit list shows: its beginning where the whole match is in sight, else a stretch around it. */

import type { LineMatch } from '../text/query.ts';

interface Excerpt {
  readonly from: number;
  /** Exclusive. More than a row has room for, and little enough to be laid out at once. */
  readonly to: number;
}

/** The share of a row that stands before a match that would be out of sight, unless the match needs the room. */
const SHARE_BEFORE = 0.3;

const LONGEST = 600;

/** `columns`: the room of a row in characters of a monospaced font, of which a Chinese one takes two. */
export function excerptOf(text: string, match: LineMatch | undefined, columns: number): Excerpt {
  const start = match?.start ?? 0;
  const end = match?.end ?? 0;
  const isInSight = end <= columns && columnsOf(text.slice(0, end)) <= columns;
  const spare = columns - columnsOf(text.slice(start, Math.min(end, start + LONGEST))) - 1;
  const from = isInSight ? 0 : backFrom(text, start, Math.min(columns * SHARE_BEFORE, spare));
  return { from, to: Math.min(text.length, from + LONGEST) };
}

/** So many columns before a place, never between the halves of a character. */
function backFrom(text: string, start: number, columns: number): number {
  let from = start;
  for (let left = columns; from > 0 && left > 0; left -= columnsOf(text[from]!)) from--;
  const isHalf = (text.charCodeAt(from) & 0xfc00) === 0xdc00;
  return isHalf ? from - 1 : from;
}

function columnsOf(text: string): number {
  return (
    text.length +
    (text.match(/[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\uff60]/g)?.length ?? 0)
  );
}
