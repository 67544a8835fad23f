/*
 * Checks how circles on pictures become keys and ranges, and how clearing and covering them act on
 * the shared progress record. Points and radii are given as fractions, quantised, and read back as
 * grid cells and radius steps. The circle tests then follow covers at the same centre, at other
 * centres and on other units.
 */
import { describe, expect, it } from 'vitest';
import { decodeRegionAnchor, encodeParagraphAnchor, encodeRegionAnchor } from './fog-keys.ts';
import { createFogState, unlock } from './progress.ts';
import {
  quantizeRegionPoint,
  quantizeRegionRadius,
  regionCount,
  regionLayersOfUnit,
  unlockRegion,
  veiledRegionCount,
  veilRegion,
} from './regions.ts';

describe('keys', () => {
  it('keeps a paragraph too many out of the next chapter', () => {
    expect(encodeParagraphAnchor(2, 99_999)).toBe(299_999);
    expect(encodeParagraphAnchor(2, 100_000)).toBeNull();
    expect(encodeParagraphAnchor(-1, 0)).toBeNull();
  });

  it('stores a circle centre in the key, and refuses what would not be exact', () => {
    expect(encodeRegionAnchor(0, 0, 0)).toBe(1_000_000_000_000);
    // The offset is 3 * 262144 + 20 * 512 + 10 = 796682.
    expect(encodeRegionAnchor(3, 10, 20)).toBe(1_000_000_796_682);
    expect(decodeRegionAnchor(1_000_000_796_682)).toEqual({ unit: 3, qx: 10, qy: 20 });
    expect(encodeRegionAnchor(0, 512, 0)).toBeNull();
    // The product would be 2 ** 54, past the integers a number holds exactly.
    expect(encodeRegionAnchor(2 ** 36, 0, 0)).toBeNull();
    expect(decodeRegionAnchor(299_999)).toBeNull();
  });

  it('quantises positions and radii', () => {
    // Points scale by 511, so 1 still falls on the last cell; radii scale by 512 and are at least
    // one step.
    expect([0.5, 1, -0.2, Number.NaN].map(quantizeRegionPoint)).toEqual([256, 511, 0, 0]);
    expect([0, 0.001, 0.025, 2].map(quantizeRegionRadius)).toEqual([1, 1, 13, 512]);
  });
});

describe('circles', () => {
  // Written over 512 so that they quantise to exactly 20, 40 and 100 steps.
  const [small, medium, large] = [20 / 512, 40 / 512, 100 / 512];

  it('keep the largest radius at one centre; a smaller cover leaves a ring', () => {
    const state = createFogState();
    expect(unlockRegion(state, 0, 0.5, 0.5, large).added).toBe(100);
    expect(unlockRegion(state, 0, 0.5, 0.5, medium).added).toBe(0);
    // The cover takes [0, 40) and leaves [40, 100) clear; clearing [0, 20) next trims it to the
    // ring [20, 40).
    expect(veilRegion(state, 0, 0.5, 0.5, medium)).toBe(40);
    unlockRegion(state, 0, 0.5, 0.5, small);
    expect(regionLayersOfUnit(state, 0)).toEqual({
      cleared: [{ qx: 256, qy: 256, radius: 100 }],
      veiled: [{ qx: 256, qy: 256, from: 20, to: 40 }],
    });
  });

  it('drop the covers of other centres that they reach, on their own unit only', () => {
    const state = createFogState();
    for (const unit of [0, 1]) expect(veilRegion(state, unit, 0.5, 0.5, medium)).toBe(0);
    // 0.1 of the height of a page twice as high as wide is 0.2 of its width: out of reach.
    expect(unlockRegion(state, 0, 0.5, 0.6, medium, 2).veilsDropped).toBe(0);
    // Without an aspect no distance is measured, so other centres keep their covers.
    expect(unlockRegion(state, 0, 0.5, 0.6, medium).veilsDropped).toBe(0);
    const { revision } = state;
    // The centres are about 0.1 apart and the two radii sum to about 0.16, so the cover is
    // reached; the circle itself was already clear.
    expect(unlockRegion(state, 0, 0.5, 0.6, medium, 1)).toEqual({ added: 0, veilsDropped: 1 });
    expect(state.revision).toBeGreaterThan(revision);
    expect(regionLayersOfUnit(state, 0).veiled).toEqual([]);
    expect(veiledRegionCount(state)).toBe(1);
  });

  it('are counted apart from text', () => {
    const state = createFogState();
    // This is a paragraph key, below the region keys, so the count passes over it.
    unlock(state, 299_999, 0, 5);
    unlockRegion(state, 2, 0.1, 0.1, small);
    expect(regionCount(state)).toBe(1);
  });
});
