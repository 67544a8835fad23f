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
  /** In those of one page, since they were last let go of. */
  bytesOf(page: number): number;
  lackOf(page: number): Lack | undefined;
  letGo(page: number): void;
}

/** Counts them from now on. */
export function countPictures(worker: Worker, signal: AbortSignal): PictureCount {
  let allBytes = 0;
  const bytes = new Map<number, number>();
  const lacks = new Map<number, Lack>();
  const take = ({ data }: MessageEvent<Partial<PictureNews>>) => {
    const { page, pictureBytes, lack } = data;
    if (page === undefined || pictureBytes === undefined) return;
    allBytes += pictureBytes;
    bytes.set(page, (bytes.get(page) ?? 0) + pictureBytes);
    if (lack) lacks.set(page, lack);
  };
  worker.addEventListener('message', take, { signal });
  return {
    get allBytes() {
      return allBytes;
    },
    bytesOf: (page) => bytes.get(page) ?? 0,
    lackOf: (page) => lacks.get(page),
    letGo: (page) => void bytes.delete(page),
  };
}
