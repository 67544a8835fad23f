// How each domain's places become fog keys and back.
import {
  decodeParagraphAnchor,
  decodeRegionAnchor,
  encodeParagraphAnchor,
  encodeRegionAnchor,
  type FogKey,
  isIndex,
  type ParagraphAnchor,
  type RegionAnchor,
} from './keys.ts';
import type { CharRange } from './ranges.ts';
import { quantizeRegionPoint } from './regions.ts';
import { splitUnits } from './units.ts';

/**
 * `Place` is what a domain hands in, `Resolved` what a key turns back into; they differ where
 * encoding doesn't return the original place. The functions may be null here, and callers of this
 * type have to check.
 */
export interface FogAdapter<Place, Resolved = Place> {
  readonly anchorKind: 'lineNumber' | 'chapterParagraphOffset' | 'pageAndPoint';
  readonly unitsOf: ((text: string, grain?: string) => CharRange[]) | null;
  readonly anchorOf: ((place: Place | null | undefined) => FogKey | null) | null;
  readonly resolveAnchor: ((key: FogKey) => Resolved | null) | null;
}

/**
 * Takes null out of the fields only: the functions themselves can still return null for a place or
 * key without a counterpart.
 */
type Complete<Adapter> = { readonly [Field in keyof Adapter]: NonNullable<Adapter[Field]> };

export interface PagePoint {
  readonly page: number;
  readonly nx: number;
  readonly ny: number;
}

export const FOG_ADAPTER_SHAPE: FogAdapter<never> = Object.freeze({
  anchorKind: 'lineNumber',
  unitsOf: null,
  anchorOf: null,
  resolveAnchor: null,
});

export const textFogAdapter: Complete<FogAdapter<number>> = {
  anchorKind: 'lineNumber',
  unitsOf: splitUnits,
  anchorOf: (line) => line ?? null,
  resolveAnchor: (key) => (isIndex(key) ? key : null),
};

export const epubFogAdapter: Complete<FogAdapter<ParagraphAnchor>> = {
  anchorKind: 'chapterParagraphOffset',
  unitsOf: splitUnits,
  anchorOf: (place) => (place ? encodeParagraphAnchor(place.chapter, place.paragraph) : null),
  resolveAnchor: decodeParagraphAnchor,
};

export const pdfRegionFogAdapter: Complete<FogAdapter<PagePoint, RegionAnchor>> = {
  anchorKind: 'pageAndPoint',
  // A region is one indivisible unit, whatever the text, so its only range is 0 to 1.
  unitsOf: () => [[0, 1]],
  anchorOf(place) {
    // A page that isn't laid out gives no finite point: it must not become a circle in the corner.
    if (!place || !Number.isFinite(place.nx) || !Number.isFinite(place.ny)) return null;
    return encodeRegionAnchor(place.page, quantizeRegionPoint(place.nx), quantizeRegionPoint(place.ny));
  },
  resolveAnchor: decodeRegionAnchor,
};

/**
 * Word places share the adapter of epub, so a change to its keys affects both domains.
 */
const ADAPTERS = {
  text: textFogAdapter,
  epub: epubFogAdapter,
  word: epubFogAdapter,
  pdf: pdfRegionFogAdapter,
} as const;

/**
 * `Object.hasOwn` keeps inherited names such as 'toString' from passing as a domain; those give
 * null too.
 */
export const fogAdapterFor = (domain: string) =>
  Object.hasOwn(ADAPTERS, domain) ? ADAPTERS[domain as keyof typeof ADAPTERS] : null;
