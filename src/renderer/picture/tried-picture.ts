/**
 * The one road of a stranger's picture into the page. A drawing (SVG) is tried first where it can be ended, and shows as it was
 * tried; all others show as they are.
 */

import type { KoviReader } from '../../bridge/api.ts';
import { addressWith, type Size, type StillDrawing, standStill } from './still-drawing.ts';

export interface TriedPicture {
  readonly file: Blob;
  /** Null for all other pictures. */
  readonly drawing: (StillDrawing & Size) | null;
  /** Of memory, while it shows. */
  readonly bytes: number;
}

export type TryDrawing = Pick<KoviReader, 'tryDrawing'>;

/** Whatever its bytes hold, the browser takes nothing else for a drawing. */
export const isDrawing = ({ type }: Blob): boolean => type.includes('svg');

/** Null for what can't be drawn, or only at a cost that the window would notice. */
export async function tryPicture(koviReader: TryDrawing, file: Blob): Promise<TriedPicture | null> {
  if (!isDrawing(file)) return { file, drawing: null, bytes: file.size };
  const bytes = new Uint8Array(await file.arrayBuffer());
  const facts = await koviReader.tryDrawing(bytes);
  if (!facts) return null;
  const { width, height } = facts;
  const drawing = { ...standStill(bytes, facts), width, height };
  return { file, drawing, bytes: file.size + facts.bytes };
}

/** For an `img`. Whoever is done with it revokes it. */
export const addressOf = ({ file, drawing }: TriedPicture): string =>
  drawing ? addressWith(drawing.bytes) : URL.createObjectURL(file);
