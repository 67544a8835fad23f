/** What the page hears of the pictures that the renderer's worker reads. */

/** Why a part of a page doesn't show. */
export type Lack = 'huge' | 'damaged';

export interface PictureNews {
  /** From 0. */
  readonly page: number;
  /** What the browser keeps of it while its page is drawn. */
  readonly pictureBytes: number;
  readonly lack?: Lack;
}

export interface PictureCount {
  /** In all pictures that were decoded so far. */
  readonly allBytes: number;
  lackOf(page: number): Lack | undefined;
}

/** Counts them from now on. */
export function countPictures(worker: Worker, signal: AbortSignal): PictureCount {
  let allBytes = 0;
  const lacks = new Map<number, Lack>();
  const take = ({ data }: MessageEvent<Partial<PictureNews>>) => {
    const { page, pictureBytes, lack } = data;
    if (page === undefined || pictureBytes === undefined) return;
    allBytes += pictureBytes;
    if (lack) lacks.set(page, lack);
  };
  worker.addEventListener('message', take, { signal });
  return {
    get allBytes() {
      return allBytes;
    },
    lackOf: (page) => lacks.get(page),
  };
}
