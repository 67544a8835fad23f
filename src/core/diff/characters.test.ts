/*
 * Checks compareCharacters through the text that changedPlaces cuts out of each side, then maps
 * parts of one line onto the other with placeOf, which needs the places of that same pair.
 */
import { expect, it } from 'vitest';
import { changedPlaces, compareCharacters, placeOf, withSurroundings } from './characters.ts';

const placesIn = (a: string, b: string) => changedPlaces(compareCharacters(a, b).runs);
const textsAt = (a: string, b: string) =>
  placesIn(a, b).map((place) => [a.slice(place.a, place.aEnd), b.slice(place.b, place.bEnd)]);

it('finds every place in which a long line has changed, and sees near ones together', () => {
  const text = (from: number) =>
    Array.from({ length: 200_000 }, (_, at) => `"key${from + at}":${at % 9},`).join('');
  // Keys start a million apart, so none repeats. Each line has about 8.7 million units, below
  // MAX_COMPARED_CHARS; above it all between the common ends would be one place.
  const [first, second, third] = [text(0), text(1e6), text(2e6)];
  const a = `{${first}"old":1,${second}"gone":true,"x":"two",${third}}`;
  const b = `{"new":1,${first}"old":2,${second}"x":"one",${third}}`;
  // The common beginning takes the first quote too, so the first place starts behind it. In the
  // third, only four equal units part two changes, fewer than 40, so they join.
  expect(textsAt(a, b)).toEqual([
    ['', 'new":1,"'],
    ['1', '2'],
    ['gone":true,"x":"two', 'x":"one'],
  ]);
  expect(placesIn(a, a)).toEqual([]);
  expect(textsAt('', 'abc')).toEqual([['', 'abc']]);
});

it('tells where a part of one line stands in the other', () => {
  const [a, b] = [
    `${'a'.repeat(100)} old ${'b'.repeat(100)}`,
    `${'a'.repeat(100)} quite new ${'b'.repeat(100)}`,
  ];
  const places = placesIn(a, b);
  const at = (side: 'a' | 'b', from: number, to: number) => {
    const place = placeOf(places, side, from, to);
    return [a.slice(place.a, place.aEnd), b.slice(place.b, place.bEnd)];
  };
  expect(at('a', 90, 95)).toEqual(['aaaaa', 'aaaaa']);
  // The change covers 101 to 110 in b and 101 to 104 in a. A start at 108 falls back to 101; the
  // end, 113, lies 3 behind the change and becomes 107.
  expect(at('b', 108, 113)).toEqual(['old bb', 'ew bb']);
  expect(at('a', 200, 205)).toEqual(['bbbbb', 'bbbbb']);
  const [place] = places;
  const around = withSurroundings(place!);
  expect(a.slice(around.a, around.aEnd)).toBe(`${'a'.repeat(39)} old ${'b'.repeat(39)}`);
});
