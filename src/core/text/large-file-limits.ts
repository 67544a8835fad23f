/**
 * The numbers that several modules for large files share; what only one needs stands there. Where a budget is exceeded the
 * result degrades and says so (an estimated count, scaled scrolling, virtual rows), it never fails.
 */

/**
 * The longest string the script engine can build, in UTF-16 code units. It is a limit of the engine, not of
 * memory: more memory raises nothing. Whatever would read a whole file into one string is gated by it.
 */
export const V8_MAX_STRING_CHARS = 0x1fffffe8;

/** Lines per anchor of the line index. A power of two: a read skips at most 255 lines from its anchor. */
export const ANCHOR_DENSITY = 256;

/** The read from offset 0 that gives the first screen, whatever the file's size. */
export const FIRST_SCREEN_BYTES = 64 * 1024;

/** The sampled line-count estimate: probes spread evenly over the file. */
export const ESTIMATE = { PROBES: 8, PROBE_BYTES: 64 * 1024 } as const;

/** The read buffer of index building, of line reads (their cap) and of every streaming scan. */
export const SCAN_CHUNK_BYTES = 1024 * 1024;

/** The most lines a view may build as one element each; above it rendering must be virtual. */
const FULL_DOM_LINE_CEILING = 20000;

/** Lines rendered beyond the viewport above and below. */
export const OVERSCAN = 8;

/** What opening a file may take, whatever its size. */
export const OPEN_BUDGET = { FIRST_SCREEN_MS: 50, ESTIMATE_MS: 50 } as const;

/**
 * The tallest element a page builds, in CSS pixels. The page engine clips taller ones silently at 2^25 device
 * pixels (33,554,432); the constant stays below that wall. It is the upper bound: see `elementHeightLimit`.
 */
export const MAX_ELEMENT_HEIGHT_PX = 33_000_000;

/**
 * The tallest element at a page's device pixel ratio. The engine's wall stands in device pixels, so at 150 % an
 * element is clipped at two thirds of the height.
 */
export function elementHeightLimit(devicePixelRatio: number): number {
  return devicePixelRatio > 1 ? Math.floor(MAX_ELEMENT_HEIGHT_PX / devicePixelRatio) : MAX_ELEMENT_HEIGHT_PX;
}

export interface RenderPath {
  readonly virtual: boolean;
  readonly reason: string;
}

/** Judged by lines alone, never by bytes: the cost of a view grows with its number of line elements. */
export function chooseRenderPath(lineCount: number): RenderPath {
  return lineCount <= FULL_DOM_LINE_CEILING
    ? { virtual: false, reason: `${lineCount} 行在全量建 DOM 的实测安全区内` }
    : { virtual: true, reason: `${lineCount} 行超过 ${FULL_DOM_LINE_CEILING}，必须虚拟渲染` };
}

/** Bytes stand in for characters: decoding never yields more code units than there are bytes. */
export function canReadWholeAsString(byteSize: number): boolean {
  return byteSize < V8_MAX_STRING_CHARS;
}
