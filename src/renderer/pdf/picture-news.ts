/** What the page hears of the pictures that the renderer's worker decodes. */

export interface PictureNews {
  /** What the browser keeps of it while its page is drawn. 0: the picture was left out, for it would take too much. */
  readonly pictureBytes: number;
}

export interface PictureCount {
  readonly leftOut: number;
  readonly bytes: number;
}

export const NO_PICTURES: PictureCount = { leftOut: 0, bytes: 0 };

/** Counts them from now on. */
export function countPictures(worker: Worker, signal: AbortSignal): () => PictureCount {
  let count = NO_PICTURES;
  const take = ({ data }: MessageEvent<Partial<PictureNews>>) => {
    const { pictureBytes } = data;
    if (pictureBytes === undefined) return;
    count = { leftOut: count.leftOut + (pictureBytes === 0 ? 1 : 0), bytes: count.bytes + pictureBytes };
  };
  worker.addEventListener('message', take, { signal });
  return () => count;
}
