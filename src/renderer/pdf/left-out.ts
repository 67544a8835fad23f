/** Pictures that the renderer leaves out, since they would take gigabytes. */

/** Pixels. A sheet of A0 that was scanned at 600 dots an inch has fewer. */
export const MOST_PICTURE_PIXELS = 600_000_000;

/** What the renderer's worker sends for each of them, while it reads the page. */
export type LeftOut = 'picture left out';

/** Counts them from now on. */
export function countLeftOut(worker: Worker, signal: AbortSignal): () => number {
  let count = 0;
  const take = ({ data }: MessageEvent) => {
    if (data === ('picture left out' satisfies LeftOut)) count++;
  };
  worker.addEventListener('message', take, { signal });
  return () => count;
}
