/**
 * Which part is drawn of a row whose lines are too long for it: that around a change, or around what a person looks for. Both
 * sides show the same place.
 */

import { changedPlaces, compareCharacters, type Place, placeOf, withSurroundings } from './characters.ts';
import { LONGEST_DRAWN_LINE, partOf, type Stretch } from './long-lines.ts';

/**
 * A change by its number in the row, −1 for the last one; or a part of one side's line. "first": the first change, found
 * without looking at what stands behind it.
 */
export type Sought =
  | { readonly change: number | 'first' }
  | { readonly side: 'a' | 'b'; readonly start: number; readonly end: number };

export interface RowPart {
  /** Null where the row has no line of that side. */
  readonly a: Stretch | null;
  readonly b: Stretch | null;
  /** The change that it shows or that stands before it, from 0, and how many there are in the row: 0 while nobody knows. */
  readonly change: number;
  readonly changes: number;
}

/** The lines of a row, and where they differ. */
export interface LongRow {
  readonly a: string | null;
  readonly b: string | null;
  readonly places: readonly Place[];
}

export function longRow(a: string | null, b: string | null, isChanged: boolean): LongRow {
  const isPair = isChanged && a !== null && b !== null;
  return { a, b, places: isPair ? changedPlaces(compareCharacters(a, b).runs) : [] };
}

export const isLong = (a: string | null, b: string | null) =>
  Math.max(a?.length ?? 0, b?.length ?? 0) > LONGEST_DRAWN_LINE;

export function partOfRow({ a, b, places }: LongRow, sought: Sought): RowPart {
  const changes = places.length;
  const cut = (place: Place, change: number): RowPart => ({
    a: a === null ? null : partOf(a, place.a, place.aEnd),
    b: b === null ? null : partOf(b, place.b, place.bEnd),
    ...{ change, changes },
  });
  if ('change' in sought) {
    if (sought.change === 'first') return cut(withSurroundings(firstPlace(a ?? '', b ?? '')), 0);
    const change = Math.max(0, Math.min(changes - 1, sought.change < 0 ? changes - 1 : sought.change));
    const place = places[change];
    return place ? cut(withSurroundings(place), change) : cut(WHOLE, 0);
  }
  const { side, start, end } = sought;
  const own = side === 'a' ? 'a' : 'b';
  const change = Math.max(
    0,
    places.findLastIndex((place) => place[own] <= start),
  );
  return cut(withSurroundings(placeOf(places, side, start, end)), change);
}

/** A change that is longer is seen from its beginning. */
const FIRST_CHARS = 4_000;

function firstPlace(a: string, b: string): Place {
  const shorter = Math.min(a.length, b.length);
  let start = 0;
  while (start < shorter && a.charCodeAt(start) === b.charCodeAt(start)) start++;
  const next = (text: string) => text.slice(start, start + FIRST_CHARS);
  const [place] = changedPlaces(compareCharacters(next(a), next(b)).runs);
  const { aEnd, bEnd } = place ?? { aEnd: 0, bEnd: 0 };
  return { a: start, aEnd: start + aEnd, b: start, bEnd: start + bEnd };
}

const WHOLE: Place = { a: 0, aEnd: Number.POSITIVE_INFINITY, b: 0, bEnd: Number.POSITIVE_INFINITY };
