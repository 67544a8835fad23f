/**
 * Lets a page's text be selected from beside it. Its pieces lie apart from one another, and the browser knows no order
 * between them: so the piece next to the pointer reaches as far as the page does.
 */

interface Place {
  readonly piece: HTMLElement;
  readonly box: DOMRect;
}

/** Distances up and down count more: who points beside a short line means that line. */
const LINE_WEIGHT = 100;

export function reachForPointer(page: HTMLElement, pieces: readonly HTMLElement[]): void {
  /** In parts of the page's size, which may change. */
  let places: readonly Place[] | null = null;
  let reaching: HTMLElement | undefined;
  let frame = 0;

  function reachFrom(x: number, y: number): void {
    const box = page.getBoundingClientRect();
    places ??= pieces.map((piece) => ({ piece, box: within(box, piece.getBoundingClientRect()) }));
    const next = nearest(places, (x - box.x) / box.width, (y - box.y) / box.height);
    if (next === reaching) return;
    reaching?.classList.remove('reaching');
    next?.classList.add('reaching');
    reaching = next;
  }

  page.addEventListener(
    'pointermove',
    ({ clientX, clientY }) => {
      cancelAnimationFrame(frame);
      // Not before the browser has selected up to here, which it does in the piece that it found under the pointer.
      frame = requestAnimationFrame(() => reachFrom(clientX, clientY));
    },
    { passive: true },
  );
}

function nearest(places: readonly Place[], x: number, y: number): HTMLElement | undefined {
  const distances = places.map(
    ({ box }) => outside(x, box.left, box.right) + LINE_WEIGHT * outside(y, box.top, box.bottom),
  );
  return places[distances.indexOf(Math.min(...distances))]?.piece;
}

const within = (frame: DOMRect, { x, y, width, height }: DOMRect) =>
  new DOMRect(
    (x - frame.x) / frame.width,
    (y - frame.y) / frame.height,
    width / frame.width,
    height / frame.height,
  );

const outside = (value: number, low: number, high: number) => Math.max(low - value, 0, value - high);
