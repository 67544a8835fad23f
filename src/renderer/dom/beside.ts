/** Puts a sheet that shows already beside a place on the page: below it, or above where there is no room. */

const GAP_PX = 8;

export function placeBeside({ offsetWidth, offsetHeight, style }: HTMLElement, box: DOMRect): void {
  const fitsBelow = box.bottom + GAP_PX + offsetHeight <= innerHeight - GAP_PX;
  const top = fitsBelow ? box.bottom + GAP_PX : box.top - offsetHeight - GAP_PX;
  style.left = `${Math.max(GAP_PX, Math.min(innerWidth - offsetWidth - GAP_PX, box.left))}px`;
  style.top = `${Math.max(GAP_PX, top)}px`;
}
