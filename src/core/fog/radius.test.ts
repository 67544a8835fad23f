/*
 * Pins how stored radius values are read, rounded and clamped to 1.2 to 3 em, then converted for
 * text, pictures and the wheel.
 */
import { describe, expect, it } from 'vitest';
import {
  coerceRadiusValue,
  radiusEmAfterWheel,
  radiusEmFromWheel,
  radiusEmOf,
  radiusPxOf,
  radiusValueOf,
  regionRadiusRatioOf,
} from './radius.ts';

describe('reveal radius', () => {
  // The number -1 is clamped to the smallest level, but the text '-1' is refused, since text may
  // hold only plain decimal digits.
  it.each([
    ['large', 'large'],
    ['3', 'large'],
    ['3.0', 'large'],
    ['2.5', '2.5'],
    ['2.456', '2.46'],
    [' 2.4 ', '2.4'],
    ['0.5', 'small'],
    ['10', 'large'],
    [-1, 'small'],
    ['2em', null],
    ['', null],
    ['-1', null],
    ['1e1', null],
    ['toString', null],
    [null, null],
  ])('the option value %j is written %j', (value, written) => expect(coerceRadiusValue(value)).toBe(written));

  it('lands on a level when it is as good as one', () => {
    // 2.0049 lies within 0.005 of medium and takes its name; 2.0051 does not and is rounded.
    expect([2.0049, 2.0051, 5, Number.NaN].map(radiusValueOf)).toEqual(['medium', '2.01', 'large', 'medium']);
  });

  it('reads any value, and converts it for text and pictures', () => {
    expect(['small', 2.7, '9', 'wide', null].map(radiusEmOf)).toEqual([1.2, 2.7, 3, 2, 2]);
    expect([radiusPxOf('medium', 19), radiusPxOf('medium', 0), radiusPxOf('medium', Number.NaN)]).toEqual([
      38, 0, 0,
    ]);
    expect(regionRadiusRatioOf('large')).toBeCloseTo(0.075);
  });

  it('shrinks as the wheel turns down, by the same step in every unit of the wheel', () => {
    expect(radiusEmFromWheel(100)).toBeCloseTo(-0.1);
    // Three lines are 48 pixels, hence 0.048 em.
    expect(radiusEmFromWheel(3, 1)).toBeCloseTo(-0.048);
    expect(radiusEmFromWheel(1, 2)).toBeCloseTo(-0.8);
    expect(radiusEmAfterWheel(3, -100)).toBe(3);
    // 1.25 less 0.1 would be 1.15, below the smallest level.
    expect(radiusEmAfterWheel(1.25, 100)).toBe(1.2);
  });
});
