/**
 * Runs in a page that nobody sees, and that is ended when this takes too much: draws each drawing as a window would, as large
 * as it may stand there. `main/picture/trial-page.ts` asks for each step and watches it.
 */

import { textToBytes } from '../bridge/byte-text.ts';
import { load, type Size, type StillDrawing, standStill } from './still-drawing.ts';

/** A large window, in pixels of the screen. */
const LONGEST_SIDE = 2000;
/** Pixels of a sharp screen to each of the drawing's own. */
const SHARPNESS = 2;

/** What has come of the next drawing's bytes. */
let text = '';
/** What is still to be drawn of the last one; a window shows what comes last. */
let looks: (() => Promise<HTMLImageElement>)[] = [];
/** As windows keep them. The next drawing would take the room of one that had gone, and seem to need none. */
const kept: HTMLImageElement[] = [];

/** The drawing's own size, null for what is none. */
async function take(piece: string, isWhole: boolean): Promise<Size | null> {
  text += piece;
  if (!isWhole) return null;
  const drawing = textToBytes(text);
  text = '';
  const image = await load(drawing).catch(() => null);
  if (!image) return null;
  const size = { width: image.naturalWidth, height: image.naturalHeight };
  const light = standStill(drawing, size, 'only light');
  if (light.bytes === drawing) {
    looks = [async () => draw(image, light)];
  } else {
    const stills = [...(light.hasDarkLook ? [standStill(drawing, size, 'only dark')] : []), light];
    looks = stills.map((still) => async () => draw(await load(still.bytes), still));
  }
  return size;
}

/** Whether there is more to draw. */
async function drawNext(): Promise<boolean> {
  const image = await looks.shift()!();
  if (looks.length === 0) kept.push(image);
  return looks.length > 0;
}

// This process draws on it, and not before somebody reads what is there.
const context = document.createElement('canvas').getContext('2d', { willReadFrequently: true })!;

function draw(image: HTMLImageElement, { isSizeless }: StillDrawing): HTMLImageElement {
  const { naturalWidth, naturalHeight } = image;
  const fitting = LONGEST_SIDE / Math.max(naturalWidth, naturalHeight, 1);
  const scale = isSizeless ? fitting : Math.min(SHARPNESS, fitting);
  const { canvas } = context;
  canvas.width = Math.max(1, naturalWidth * scale);
  canvas.height = Math.max(1, naturalHeight * scale);
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  context.getImageData(0, 0, 1, 1);
  canvas.width = canvas.height = 0;
  return image;
}

Object.assign(globalThis, { take, drawNext });
