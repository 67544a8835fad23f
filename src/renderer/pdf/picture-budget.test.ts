/*
 * Gives `hasRoom` pictures made of a few facts and counts how many of a page fit into its bytes.
 * Each case has a `reading` of its own, so it starts from zero, and takes its pictures in order,
 * because what the earlier ones keep leaves less for the later ones.
 */
import { expect, it } from 'vitest';
import { hasRoom, type Picture } from './picture-budget.ts';
import type { PictureNews } from './picture-news.ts';

type Side = readonly [width: number, height: number];

/** Sheets in dots, by their size and the dots an inch. */
const A3_600: Side = [7016, 9921];
const A0_400: Side = [13_244, 18_724];
const A0_600: Side = [19_866, 28_087];
const A1_600: Side = [14_043, 19_866];
const PHOTO: Side = [6000, 4000];

function picture([width, height]: Side, facts: Readonly<Record<string, unknown>> = {}): Picture {
  const all: Readonly<Record<string, unknown>> = {
    Width: width,
    Height: height,
    BitsPerComponent: 8,
    ...facts,
  };
  // The facts stand under their long names here, so a question for `W` or `BPC` finds its answer
  // by the second name.
  return { dict: { get: (name, longName = name) => all[name] ?? all[longName] } };
}
const blackAndWhite = { BitsPerComponent: 1, ColorSpace: { name: 'DeviceGray' } };
const times = (count: number, made: Picture) => new Array<Picture>(count).fill(made);

// Decoding takes 8 bytes a dot in black and white and 17 otherwise; 6 stay. Of the thirty, the
// first takes 439.2 million dots × 8 = 3.5e9 and keeps 2.6e9, so a second would come to 6.1e9,
// over the 4.8e9.
it.each<[string, readonly Picture[], number]>([
  ['a plan of A0 in black and white', [picture(A0_600, blackAndWhite)], 1],
  ['a map of A0 in colour', [picture(A0_400)], 1],
  ['a plan of A1 in grey', [picture(A1_600, { ColorSpace: { name: 'DeviceGray' } })], 1],
  ['the layers of a scanned sheet of A3', times(4, picture(A3_600, { SMask: picture(A3_600) })), 4],
  ['a page of photos', times(24, picture(PHOTO)), 24],
  ['many that each just fit', times(30, picture([24_400, 18_000], blackAndWhite)), 1],
  ['a line whose mask makes it a square', [picture([24_400, 1], { SMask: picture([1, 24_400]) })], 0],
  ['one without a size', [picture([Number.NaN, 1])], 1],
])('shows of %s what fits', (_, pictures, shown) => {
  const page = { page: 0, reading: {} };
  const told: PictureNews[] = [];
  const fit = pictures.filter((each) => hasRoom(page, each, null, (news) => told.push(news)));
  expect(fit).toHaveLength(shown);
  expect(told.filter(({ lack }) => lack === 'huge')).toHaveLength(pictures.length - shown);
});

// 256 million dots at 14 bytes take 3.6e9 and leave 1.5e9 behind, too much for a second one. By
// the 100 × 100 of the dictionary all thirty would fit.
it('counts a JPEG 2000 picture as large as its data say', () => {
  const lying = { ...picture([100, 100]), stream: { reset() {} } };
  const reader = { parseImageProperties: () => ({ width: 16_000, height: 16_000, componentsCount: 1 }) };
  const page = { page: 0, reading: {} };
  const fit = times(30, lying).filter((each) => hasRoom(page, each, reader, () => {}));
  expect(fit).toHaveLength(1);
});
