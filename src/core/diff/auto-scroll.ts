/** How fast a page scrolls while the middle button has it follow the pointer: the browser's own curve. */

const DEAD_ZONE_PX = 15;
const EXPONENT = 2.2;
const PX_PER_MS = 0.000008;

/** From the pointer's distance to where the button was pressed; in px a millisecond, right and down positive. */
export function autoscrollVelocity(dx: number, dy: number): { readonly vx: number; readonly vy: number } {
  return { vx: speedAt(dx), vy: speedAt(dy) };
}

function speedAt(distance: number): number {
  const away = Math.abs(distance);
  // Also for a distance that is no number.
  if (!(away > DEAD_ZONE_PX && away < Number.POSITIVE_INFINITY)) return 0;
  return Math.sign(distance) * away ** EXPONENT * PX_PER_MS;
}
