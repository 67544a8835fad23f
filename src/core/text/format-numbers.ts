/** Numbers: kept within bounds, and as a person reads them, sizes among them. */

export const clamp = (value: number, low: number, high: number): number =>
  Math.min(high, Math.max(low, value));

/** Groups the digits of a whole number by thousands, as the system's own formatter does, which takes 20 ms to load. */
export function fmtNum(count: number): string {
  return String(count).replace(/\B(?=(?:\d{3})+$)/g, ',');
}

const KIB = 1024;
const MIB = 1024 ** 2;
const GIB = 1024 ** 3;

/** Sizes of files that are read. */
export function fileSize(n: number): string {
  return n >= GIB ? `${(n / GIB).toFixed(2)} GB` : `${(n / MIB).toFixed(1)} MB`;
}

/** Sizes of folders; "" for one that is not known. */
export function folderSize(n: unknown): string {
  if (typeof n !== 'number' || !Number.isFinite(n) || n < 0) return '';
  if (n >= MIB) return `${(n / MIB).toFixed(1)} MB`;
  return n >= KIB ? `${Math.round(n / KIB)} KB` : `${n} B`;
}
