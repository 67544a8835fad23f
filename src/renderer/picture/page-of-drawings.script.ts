/**
 * Runs in a page that nobody sees, and that is ended when this takes too long: draws each drawing as a window would, as large
 * as it may stand there.
 */

import { textToBytes } from '../bridge/byte-text.ts';
import { load, type Size, type StillDrawing, standStill } from './still-drawing.ts';

/** A large window, in pixels of the screen. */
const LONGEST_SIDE = 2000;
/** Pixels of a sharp screen to each of the drawing's own. */
const SHARPNESS = 2;

/** What has come of the next drawing's bytes. */
let text = '';
let last: Promise<Size | null> = Promise.resolve(null);

/** The drawing's own size once it is drawn, null for what is none. They are drawn in the order in which they come. */
function take(piece: string, isWhole: boolean): typeof last | null {
  text += piece;
  if (!isWhole) return null;
  const drawing = textToBytes(text);
  text = '';
  last = last.then(() => tryDrawing(drawing)).catch(() => null);
  return last;
}

async function tryDrawing(drawing: Uint8Array<ArrayBuffer>): Promise<Size> {
  const image = await load(drawing);
  const size = { width: image.naturalWidth, height: image.naturalHeight };
  const light = standStill(drawing, size, 'only light');
  if (light.bytes === drawing) {
    draw(image, light);
    return size;
  }
  // Only these may ask which paper they are on.
  for (const still of [light, standStill(drawing, size, 'only dark')]) draw(await load(still.bytes), still);
  return size;
}

// This process draws on it, and not before somebody reads what is there.
const context = document.createElement('canvas').getContext('2d', { willReadFrequently: true })!;

function draw(image: HTMLImageElement, { isSizeless }: StillDrawing): void {
  const { naturalWidth, naturalHeight } = image;
  const fitting = LONGEST_SIDE / Math.max(naturalWidth, naturalHeight, 1);
  const scale = isSizeless ? fitting : Math.min(SHARPNESS, fitting);
  const { canvas } = context;
  canvas.width = Math.max(1, naturalWidth * scale);
  canvas.height = Math.max(1, naturalHeight * scale);
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  context.getImageData(0, 0, 1, 1);
  canvas.width = canvas.height = 0;
}

Object.assign(globalThis, { take });
