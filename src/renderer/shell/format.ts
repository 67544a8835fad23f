/** Sizes as the page writes them. */

const KIB = 1024;
const MIB = 1024 ** 2;
const GIB = 1024 ** 3;

/** Sizes of files that are read. */
export function fmtBytes(n: number): string {
  return n >= GIB ? `${(n / GIB).toFixed(2)} GB` : `${(n / MIB).toFixed(1)} MB`;
}

/** Sizes of folders; "" for one that is not known. */
export function formatBytes(n: unknown): string {
  if (typeof n !== 'number' || !Number.isFinite(n) || n < 0) return '';
  if (n >= MIB) return `${(n / MIB).toFixed(1)} MB`;
  return n >= KIB ? `${Math.round(n / KIB)} KB` : `${n} B`;
}
