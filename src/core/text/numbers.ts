/** Numbers: kept within bounds, and as a person reads them. */

export const clamp = (value: number, low: number, high: number): number =>
  Math.min(high, Math.max(low, value));

/** Groups the digits of a whole number by thousands, as the system's own formatter does, which takes 20 ms to load. */
export function fmtNum(count: number): string {
  return String(count).replace(/\B(?=(?:\d{3})+$)/g, ',');
}
