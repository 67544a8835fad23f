// The numbers that name what fog lies on. One progress record holds three kinds of keys that never meet: a text
// line (its 0-based number), a book paragraph, and, from REGION_KEY_BASE on, the centre of a circle on a picture.
// All of them are stored, so no constant here may ever change.

export type FogKey = number;

const PARAGRAPHS_PER_CHAPTER = 100_000;

/** Every line and paragraph key lies below it, every region key at or above it. */
export const REGION_KEY_BASE = 1_000_000_000_000;

/** Cells along each side of a picture on which circle centres fall, and radius steps across its width. */
export const REGION_GRID = 512;
export const REGION_CELLS = REGION_GRID * REGION_GRID;

/** `unit` names the picture: a PDF page, the one picture of an image file, the paragraph of a book's figure. */
export interface RegionAnchor {
  readonly unit: number;
  readonly qx: number;
  readonly qy: number;
}

export const isIndex = (value: number): boolean => Number.isInteger(value) && value >= 0;

/** Null for an anchor that has no key of its own: a paragraph too many would be taken for the next chapter's. */
export function encodeParagraphAnchor(chapter: number, paragraph: number): FogKey | null {
  if (!isIndex(chapter) || !isIndex(paragraph) || paragraph >= PARAGRAPHS_PER_CHAPTER) return null;
  return chapter * PARAGRAPHS_PER_CHAPTER + paragraph;
}

export function encodeRegionAnchor(unit: number, qx: number, qy: number): FogKey | null {
  const onGrid = (cell: number) => isIndex(cell) && cell < REGION_GRID;
  if (!isIndex(unit) || !onGrid(qx) || !onGrid(qy)) return null;
  const key = REGION_KEY_BASE + unit * REGION_CELLS + qy * REGION_GRID + qx;
  return Number.isSafeInteger(key) ? key : null;
}

export function decodeRegionAnchor(key: FogKey): RegionAnchor | null {
  if (!Number.isSafeInteger(key) || key < REGION_KEY_BASE) return null;
  const offset = key - REGION_KEY_BASE;
  const cell = offset % REGION_CELLS;
  return {
    unit: Math.floor(offset / REGION_CELLS),
    qx: cell % REGION_GRID,
    qy: Math.floor(cell / REGION_GRID),
  };
}
