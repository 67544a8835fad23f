/**
 * What a scan of a whole file may cost. The number of hits has no cap: a scan pauses only when the window's memory has
 * reached a limit, and the person decides how it goes on. Memory counts in kilobytes, as the main process reports it.
 */

/** Hits of the first page of a search: a page, not a cap. */
export const SCAN_FIRST_PAGE = 500;

/** Between two looks at the window's memory. */
export const SCAN_MEM_CHECK_MS = 1000;

const MEMORY_LIMIT_MIN_KB = 384 * 1024;
const MEMORY_LIMIT_MAX_KB = 1536 * 1024;
/** While nobody knows how much memory the machine has. */
const MEMORY_LIMIT_FALLBACK_KB = 768 * 1024;
const MEMORY_LIMIT_SYSTEM_RATIO = 0.25;
/** What each "go on" adds. */
const MEMORY_LIMIT_STEP_KB = 512 * 1024;

export type ScanState = 'idle' | 'scanning' | 'gated' | 'stopped' | 'done';

export interface ScanProgress {
  readonly scanned?: number;
  readonly total?: number;
}

const isPositive = (value: number): boolean => Number.isFinite(value) && value > 0;

/** The limit for a machine with so much memory. */
export function memoryLimitKB(systemTotalKB: number): number {
  if (!isPositive(systemTotalKB)) return MEMORY_LIMIT_FALLBACK_KB;
  const share = Math.round(systemTotalKB * MEMORY_LIMIT_SYSTEM_RATIO);
  return Math.min(MEMORY_LIMIT_MAX_KB, Math.max(MEMORY_LIMIT_MIN_KB, share));
}

/** The limit after a person has chosen to go on, as often as he likes. */
export function nextMemoryLimitKB(currentKB: number): number {
  return (isPositive(currentKB) ? currentKB : MEMORY_LIMIT_FALLBACK_KB) + MEMORY_LIMIT_STEP_KB;
}

/** A missing number is never taken for a full memory. */
export function overMemoryLimit(usedKB: number, limitKB: number): boolean {
  return isPositive(usedKB) && isPositive(limitKB) && usedKB >= limitKB;
}

/** From 0 to 99: that a scan has ended is told by its state, not by a number. */
export function scanPercent(scanned: number, totalBytes: number): number {
  if (!isPositive(scanned) || !isPositive(totalBytes)) return 0;
  return Math.min(99, Math.floor((scanned / totalBytes) * 100));
}

/** What follows a count while it may still grow. */
export function scanStatusSuffix(state: ScanState, { scanned = 0, total = 0 }: ScanProgress = {}): string {
  if (state === 'scanning') return ` · 扫描中 ${scanPercent(scanned, total)}%`;
  return { gated: ' · 已暂停', stopped: ' · 已停止', done: '', idle: '' }[state];
}
