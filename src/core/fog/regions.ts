// Fog on pictures. A picture has no characters, so what the pointer clears is a circle: its centre is quantised into
// the key, its radius into a range on that key, and the progress record, its stored form and its range algebra serve
// unchanged. Positions are fractions of the unit's width and height, radii fractions of its width: circles stay on
// the same content at any zoom, and round on a picture of any shape.
import {
  decodeRegionAnchor,
  encodeRegionAnchor,
  type FogKey,
  isIndex,
  REGION_CELLS,
  REGION_GRID,
  REGION_KEY_BASE,
} from './fog-keys.ts';
import { dropVeil, type FogState, relock, unlock, unlockedOf, veiledOf } from './progress.ts';
import type { RangeList } from './ranges.ts';

export interface RegionCircle {
  readonly qx: number;
  readonly qy: number;
  readonly radius: number;
}

/** A covered ring; `from` 0 makes it a full disc. */
export interface RegionRing {
  readonly qx: number;
  readonly qy: number;
  readonly from: number;
  readonly to: number;
}

/** What one unit shows, in key order: the circles are cleared first, then the rings are painted back over them. */
export interface FogRegionLayers {
  readonly cleared: readonly RegionCircle[];
  readonly veiled: readonly RegionRing[];
}

const fraction = (value: number) => (Number.isFinite(value) ? Math.min(1, Math.max(0, value)) : 0);

export const quantizeRegionPoint = (value: number): number => Math.round(fraction(value) * (REGION_GRID - 1));

export const quantizeRegionRadius = (value: number): number =>
  Math.max(1, Math.round(fraction(value) * REGION_GRID));

const keyAt = (unit: number, nx: number, ny: number): FogKey | null =>
  encodeRegionAnchor(unit, quantizeRegionPoint(nx), quantizeRegionPoint(ny));

/**
 * Clears a circle. Given the unit's aspect (height by width), covered circles of other centres that it reaches are
 * dropped whole: they can't be trimmed by ranges, and would otherwise keep a sweep from ever clearing them.
 */
export function unlockRegion(
  state: FogState,
  unit: number,
  nx: number,
  ny: number,
  radius: number,
  aspect?: number,
): { readonly added: number; readonly veilsDropped: number } {
  const key = keyAt(unit, nx, ny);
  if (key === null) return { added: 0, veilsDropped: 0 };
  const added = unlock(state, key, 0, quantizeRegionRadius(radius));
  if (!aspect || state.veils.size === 0) return { added, veilsDropped: 0 };
  const reached = keysOfUnit(state.veils, unit).filter((covered) => {
    if (covered === key) return false;
    const { qx, qy } = decodeRegionAnchor(covered)!;
    const distance = Math.hypot(qx / (REGION_GRID - 1) - nx, (qy / (REGION_GRID - 1) - ny) * aspect);
    return distance <= radius + reachOf(veiledOf(state, covered)) / REGION_GRID;
  });
  for (const covered of reached) dropVeil(state, covered);
  return { added, veilsDropped: reached.length };
}

/** Covers a circle; returns the clear radius steps that took away at its centre. Other centres keep theirs. */
export function veilRegion(state: FogState, unit: number, nx: number, ny: number, radius: number): number {
  const key = keyAt(unit, nx, ny);
  return key === null ? 0 : relock(state, key, 0, quantizeRegionRadius(radius));
}

/** Walks the whole progress: for a full repaint, never for a pointer move. */
export function regionLayersOfUnit(state: FogState, unit: number): FogRegionLayers {
  return {
    cleared: keysOfUnit(state.lines, unit).map((key) => {
      const { qx, qy } = decodeRegionAnchor(key)!;
      return { qx, qy, radius: reachOf(unlockedOf(state, key)) };
    }),
    veiled: keysOfUnit(state.veils, unit).flatMap((key) => {
      const { qx, qy } = decodeRegionAnchor(key)!;
      return veiledOf(state, key).map(([from, to]) => ({ qx, qy, from, to }));
    }),
  };
}

export const regionCount = (state: FogState): number => countRegions(state.lines);
export const veiledRegionCount = (state: FogState): number => countRegions(state.veils);

const reachOf = (ranges: RangeList): number => ranges.at(-1)?.[1] ?? 0;

function keysOfUnit(layer: ReadonlyMap<FogKey, RangeList>, unit: number): FogKey[] {
  if (!isIndex(unit)) return [];
  const first = REGION_KEY_BASE + unit * REGION_CELLS;
  return [...layer.keys()].filter((key) => key >= first && key < first + REGION_CELLS).sort((a, b) => a - b);
}

function countRegions(layer: ReadonlyMap<FogKey, RangeList>): number {
  let count = 0;
  for (const key of layer.keys()) if (key >= REGION_KEY_BASE) count++;
  return count;
}
