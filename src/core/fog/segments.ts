// How a fogged text is drawn: the one rule by which every view tells clear, half-veiled and veiled text apart, so
// that they always agree. The grain takes no part in it.
import { NO_RANGES, type RangeList } from './ranges.ts';

/**
 * The shortest band of half-veiled characters after the reading frontier: a skilled reader of Chinese takes in two to
 * three characters behind the one looked at. Not an option: less would slow reading.
 */
const PREVIEW_MIN_CHARS = 3;

export type FogKind = 'clear' | 'half' | 'veil';

export interface FogSegment {
  readonly kind: FogKind;
  readonly from: number;
  readonly to: number;
}

/**
 * Cuts a text into runs, in order and without gaps, neighbours of different kinds. A cover wins over everything;
 * the characters right after the furthest clear one are half-veiled. An untouched text has no preview, else the
 * beginning of every line would show through.
 */
export function fogSegments(
  text: string,
  unlocked: RangeList = NO_RANGES,
  covered: RangeList = NO_RANGES,
): FogSegment[] {
  const segments: { kind: FogKind; from: number; to: number }[] = [];
  const { length } = text;
  const frontier = unlocked.at(-1)?.[1] ?? Number.POSITIVE_INFINITY;
  // Never between the two halves of a character: drawn apart, they are other characters, of another width.
  const previewEnd =
    frontier + PREVIEW_MIN_CHARS + (isSecondHalf(text.charCodeAt(frontier + PREVIEW_MIN_CHARS)) ? 1 : 0);
  let [at, nextOpen, nextCover] = [0, 0, 0];
  while (at < length) {
    while (nextOpen < unlocked.length && unlocked[nextOpen]![1] <= at) nextOpen++;
    while (nextCover < covered.length && covered[nextCover]![1] <= at) nextCover++;
    const open = unlocked[nextOpen] ?? NOWHERE;
    const cover = covered[nextCover] ?? NOWHERE;
    let kind: FogKind = 'veil';
    let end = Math.min(open[0], cover[0]);
    if (cover[0] <= at) {
      end = cover[1];
    } else if (open[0] <= at) {
      kind = 'clear';
      end = Math.min(open[1], cover[0]);
    } else if (at >= frontier && at < previewEnd) {
      kind = 'half';
      end = Math.min(previewEnd, cover[0]);
    }
    const to = Math.min(end, length);
    const last = segments.at(-1);
    if (last?.kind === kind) last.to = to;
    else segments.push({ kind, from: at, to });
    at = to;
  }
  return segments;
}

const isSecondHalf = (code: number): boolean => code >= 0xdc00 && code < 0xe000;

const NOWHERE = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY] as const;
