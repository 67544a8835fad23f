// Lists of half-open ranges [from, to): sorted, disjoint, never touching. A list is never changed in place: every
// change gives a new one, and an operation that changes nothing may hand back the list it was given.

export type CharRange = readonly [from: number, to: number];
export type RangeList = readonly CharRange[];

export const NO_RANGES: RangeList = Object.freeze([]);

export const lengthOf = (ranges: RangeList): number => ranges.reduce((sum, [from, to]) => sum + to - from, 0);

/** Joins [from, to) in, with every range it overlaps or touches; `added` counts what no range held before. */
export function mergeRange(
  ranges: RangeList,
  from: number,
  to: number,
): { readonly ranges: RangeList; readonly added: number } {
  if (!(to > from)) return { ranges, added: 0 };
  let first = 0;
  while (first < ranges.length && ranges[first]![1] < from) first++;
  let next = first;
  let [low, high, swallowed] = [from, to, 0];
  for (; next < ranges.length && ranges[next]![0] <= high; next++) {
    const [start, end] = ranges[next]!;
    swallowed += end - start;
    low = Math.min(low, start);
    high = Math.max(high, end);
  }
  return {
    ranges: [...ranges.slice(0, first), [low, high], ...ranges.slice(next)],
    added: high - low - swallowed,
  };
}

/** Takes [from, to) out. Gives the very list it was given when nothing had to go: callers tell by identity. */
export function subtractRange(ranges: RangeList, from: number, to: number): RangeList {
  const untouched = ([start, end]: CharRange) => end <= from || start >= to;
  if (!(to > from) || ranges.every(untouched)) return ranges;
  return ranges.flatMap((range): CharRange[] => {
    if (untouched(range)) return [range];
    const [start, end] = range;
    const rest: CharRange[] = [];
    if (start < from) rest.push([start, from]);
    if (end > to) rest.push([to, end]);
    return rest;
  });
}

/** Brings ranges in any order, overlapping or empty, into the form of a list. */
export function mergeCharRanges(ranges: readonly CharRange[]): RangeList {
  const merged: [number, number][] = [];
  const sorted = ranges.filter(([from, to]) => to > from).sort((a, b) => a[0] - b[0]);
  for (const [from, to] of sorted) {
    const last = merged.at(-1);
    if (last && from <= last[1]) last[1] = Math.max(last[1], to);
    else merged.push([from, to]);
  }
  return merged;
}
