/*
 * Tests the geometry between the reveal shape and lines of text. Rectangles are first joined into
 * bands, then circles and sweeps are cut against a band at half its height. Expected chords come
 * from hand-worked numbers and, for slanted sweeps, from many single circles put through
 * `bandChord`.
 */
import { describe, expect, it } from 'vitest';
import { bandChord, lineBands, motionBounds, motionChord, toMotion } from './circle.ts';

const box = (left: number, right: number, top: number, bottom = top + 20) => ({ left, right, top, bottom });

describe('lines of text', () => {
  // Both limits are inclusive: a gap of exactly 2 px and tops exactly 1.5 px apart still join. A
  // side of exactly 0.5 px is too small to count.
  it.each([
    ['pieces up to 2 px apart are one line', [box(0, 50, 0), box(52, 90, 0)], 1],
    ['a wider gap separates columns', [box(0, 50, 0), box(52.5, 90, 0)], 2],
    ['tops may differ by 1.5 px', [box(0, 50, 0), box(50, 90, 1.5)], 1],
    ['and by no more', [box(0, 50, 0), box(50, 90, 1.6)], 2],
    ['slivers are no text', [box(0, 0.5, 0), box(0, 50, 0, 0.5)], 0],
  ])('%s', (_, rects, count) => expect(lineBands(rects)).toHaveLength(count));

  it('come out the same whatever the order of pieces whose tops drift', () => {
    // The top at 2.4 is within 1.5 px of its neighbour at 1.2 but not of the line's first at 0, so
    // comparing neighbours pairwise would make the result depend on order.
    const drifting = [box(0, 50, 0), box(50, 90, 1.2), box(90, 130, 2.4), box(0, 50, 20), box(300, 350, 1)];
    const expected = lineBands(drifting);
    for (let i = 0; i < drifting.length; i++) {
      // Rotates the list in place through each starting piece; `toReversed` copies, so the
      // rotation isn't disturbed.
      drifting.push(drifting.shift()!);
      expect(lineBands(drifting)).toEqual(expected);
      expect(lineBands(drifting.toReversed())).toEqual(expected);
    }
  });
});

describe('chords', () => {
  // Its centre line is y = 100, where all chords below are measured.
  const band = box(0, 1000, 90, 110);

  // The slanted sweep crosses y = 100 at x = 200. Its half-width there is r * length / dy = 10 *
  // 215.41 / 80 = 26.93, which gives 173.07 and 226.93.
  it.each([
    ['level', { x0: 100, y0: 100, x1: 500, y1: 100, r: 20 }, 80, 520],
    ['upright', { x0: 200, y0: 0, x1: 200, y1: 300, r: 15 }, 185, 215],
    ['slanted', { x0: 100, y0: 60, x1: 300, y1: 140, r: 10 }, 173.07, 226.93],
    ['beyond the text', { x0: -50, y0: 100, x1: 1200, y1: 100, r: 20 }, 0, 1000],
  ])('of a sweep %s', (_, sweep, left, right) => {
    const chord = motionChord(band, sweep)!;
    expect(chord.left).toBeCloseTo(left, 2);
    expect(chord.right).toBeCloseTo(right, 2);
  });

  it('agree with circles stamped densely along the sweep', () => {
    for (let turn = 0; turn < 24; turn++) {
      const angle = (turn * Math.PI) / 12;
      // The start lies 12 px above the centre line with a radius of 17, so at least one circle
      // meets the line in each direction.
      const sweep = { x0: 500, y0: 88, x1: 500 + 90 * Math.cos(angle), y1: 88 + 90 * Math.sin(angle), r: 17 };
      const circles = Array.from({ length: 5001 }, (_, i) => {
        const along = i / 5000;
        return bandChord(band, { x: 500 + (sweep.x1 - 500) * along, y: 88 + (sweep.y1 - 88) * along, r: 17 });
      }).filter((chord) => chord !== null);
      const chord = motionChord(band, sweep)!;
      // One decimal only, since stamped circles approach the straight edge of the capsule without
      // quite filling it.
      expect(chord.left).toBeCloseTo(Math.min(...circles.map(({ left }) => left)), 1);
      expect(chord.right).toBeCloseTo(Math.max(...circles.map(({ right }) => right)), 1);
    }
  });

  // The first circle overlaps the lower half of the band, yet its distance of 20 from the centre
  // line equals its radius, and a chord without width counts as none.
  it.each([
    ['touches the centre line from below', { x: 100, y: 120, r: 20 }],
    ['has no radius', { x: 100, y: 100, r: 0 }],
    ['is nowhere', { x: Number.NaN, y: 100, r: 20 }],
    ['lies beside the text', { x: 1100, y: 100, r: 20 }],
  ])('are none where the circle %s', (_, circle) => expect(motionChord(band, circle)).toBeNull());

  it('bound a circle as a sweep that ends where it began', () => {
    expect(toMotion({ x: 5, y: 6, r: 2 })).toEqual({ x0: 5, y0: 6, x1: 5, y1: 6, r: 2 });
    // The sweep runs upward, so top comes from `y1`: 20 - 5 = 15, and bottom from `y0`: 50 + 5 =
    // 55.
    expect(motionBounds({ x0: 10, y0: 50, x1: 30, y1: 20, r: 5 })).toEqual(box(5, 35, 15, 55));
    expect(motionBounds({ x: 5, y: 6, r: -1 })).toBeNull();
  });
});
