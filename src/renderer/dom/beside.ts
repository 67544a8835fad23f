/**
 * Puts a sheet that shows already beside a place on the page: below it, or above where there is no room. Whatever size the
 * window gets, the sheet stays beside that place and within the window.
 */

import { nextFrame } from './next-frame.ts';

const GAP_PX = 8;

interface Place {
  boxNow(): DOMRect | undefined;
  /** The place's box as it was last seen: text that is drawn anew takes its elements away. */
  box: DOMRect;
}

const places = new Map<HTMLElement, Place>();

/** `boxNow`: where the place is, whenever it is asked. */
export function placeBeside(sheet: HTMLElement, boxNow: () => DOMRect | undefined): void {
  const place = { boxNow, box: boxNow()! };
  places.set(sheet, place);
  putBeside(sheet, place.box);
  addEventListener('resize', placeAnew);
}

async function placeAnew(): Promise<void> {
  // The text is laid out for the new size first.
  await nextFrame();
  for (const [sheet, place] of places) {
    if (sheet.offsetWidth > 0) {
      const box = place.boxNow();
      if (box && box.height > 0) place.box = box;
      putBeside(sheet, place.box);
    } else places.delete(sheet);
  }
}

function putBeside(sheet: HTMLElement, box: DOMRect): void {
  const { style } = sheet;
  // Where it stood before, it may have had less room.
  style.left = '0';
  const { offsetWidth, offsetHeight } = sheet;
  const below = box.bottom + GAP_PX;
  const lowest = innerHeight - offsetHeight - GAP_PX;
  const top = below <= lowest ? below : Math.min(lowest, box.top - offsetHeight - GAP_PX);
  style.left = `${Math.max(GAP_PX, Math.min(innerWidth - offsetWidth - GAP_PX, box.left))}px`;
  style.top = `${Math.max(GAP_PX, top)}px`;
}
