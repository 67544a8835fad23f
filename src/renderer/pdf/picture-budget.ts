/**
 * How much of the memory the pictures of a PDF file may take. A few kilobytes can hold pictures that take gigabytes, so
 * the renderer asks here, in its worker, before it decodes one. What doesn't fit is missing from its page, and the page
 * is told, as it is of what is damaged.
 */

import type { PictureNews } from './picture-news.ts';

/**
 * For the pictures of one page: a sheet of A0, scanned in colour at 400 dots an inch or in black and white at 600, or one of
 * A1 in grey at 600.
 */
const MOST_BYTES = 4.8e9;
/** What the browser takes for a dot while it is decoded. Grey has one colour, black and white has none. */
const decodingBytes = (colours: number) => 8 + 3 * colours;
/** And until its page is drawn. */
const KEPT_BYTES = 6;
/** Of fewer dots the page needn't hear. */
const FEW_DOTS = 1e6;
/** The renderer draws larger JPEG 2000 pictures smaller. */
const MOST_JPX_SAMPLES = 2 ** 28;

interface Facts {
  /** By its short name or its long one. */
  get(name: string, longName?: string): unknown;
}

/** What the renderer knows of a picture before it decodes it. */
export interface Picture {
  readonly dict: Facts;
  readonly stream?: { reset(): void };
}

/** The renderer's reader of JPEG 2000 pictures. They are drawn as large as their own data say. */
export interface JpxReader {
  parseImageProperties(data: Picture['stream']): {
    readonly width: number;
    readonly height: number;
    readonly componentsCount: number;
  };
}

interface Size {
  readonly dots: number;
  readonly colours: number;
}

interface PageReading {
  /** From 0. */
  readonly page: number;
  /** Stands for this one reading of the page. */
  readonly reading: object;
}

/** Bytes by reading. */
const taken = new WeakMap<object, number>();

/** `jpx` comes with a JPEG 2000 picture. */
export function hasRoom(
  { page, reading }: PageReading,
  picture: Picture,
  jpx: JpxReader | null,
  tell = tellPage,
): boolean {
  const { dots, colours } = jpx ? jpxSize(picture, jpx) : claimedSize(picture.dict);
  const before = taken.get(reading) ?? 0;
  const fits = before + dots * decodingBytes(colours) <= MOST_BYTES;
  const pictureBytes = fits ? dots * KEPT_BYTES : 0;
  taken.set(reading, before + pictureBytes);
  if (!fits) tell({ page, pictureBytes, lack: 'huge' });
  else if (dots > FEW_DOTS) tell({ page, pictureBytes });
  return fits;
}

const tellPage = (news: PictureNews): void => postMessage(news);

const HUGE = new Error('The picture is larger than the file says');

/** The renderer goes on without a part of a page, counted from 0. `reason` is what it has failed with. */
export function tellLack(page: number, reason: unknown): void {
  tellPage({ page, pictureBytes: 0, lack: reason === HUGE ? 'huge' : 'damaged' });
}

function jpxSize({ stream }: Picture, reader: JpxReader): Size {
  const { width, height, componentsCount } = reader.parseImageProperties(stream);
  stream?.reset();
  // Their decoder has a memory of its own, which it keeps.
  return { dots: Math.min(width * height, MOST_JPX_SAMPLES / componentsCount), colours: componentsCount + 1 };
}

/** A picture is drawn as wide and as high as the largest of itself and its masks. */
function claimedSize(dict: Facts): Size {
  const masks = [dict.get('SMask'), dict.get('Mask')].flatMap(
    (mask) => (mask as Partial<Picture>)?.dict ?? [],
  );
  const longest = (...names: [string, string]) =>
    Math.max(...[dict, ...masks].map((facts) => Number(facts.get(...names)) || 0));
  const isBlackAndWhite =
    masks.length === 0 &&
    (dict.get('IM', 'ImageMask') === true ||
      (dict.get('BPC', 'BitsPerComponent') === 1 && isGrey(dict.get('CS', 'ColorSpace'))));
  return { dots: longest('W', 'Width') * longest('H', 'Height'), colours: isBlackAndWhite ? 0 : 3 };
}

const isGrey = (space: unknown) => /^(G|DeviceGray)$/.test(String((space as { name?: unknown })?.name));

function refuseHuge(dots: number, colours: number): void {
  if (dots * decodingBytes(colours) > MOST_BYTES) throw HUGE;
}

/** A JPEG is decoded as large as its own data say, whatever size the file gives it. */
export function refuseHugeJpeg(frame: {
  readonly samplesPerLine: number;
  readonly scanLines: number;
  readonly components: readonly unknown[];
}): void {
  refuseHuge(frame.samplesPerLine * frame.scanLines, frame.components.length);
}

/**
 * For JBIG2 pictures that its decoder refuses, the renderer has a second one. That takes a byte for each dot that the
 * data name, however many these are.
 */
export function refuseSecondTry(): never {
  throw new Error('The picture is damaged');
}

/** What the renderer knows of a picture once it has read its colours. */
interface ReadPicture {
  readonly drawWidth: number;
  readonly drawHeight: number;
  readonly numComps: number;
  /** Bits for each of its colours. */
  readonly bpc: number;
}

let last: Promise<unknown> = Promise.resolve();

/** Decodes one picture after the other, also those of pages that were turned: many at once would take the sum of all. */
export function inTurn<T>(picture: ReadPicture, decode: () => Promise<T>): Promise<T> {
  const { drawWidth, drawHeight, numComps, bpc } = picture;
  const decoded = last.then(() => {
    refuseHuge(drawWidth * drawHeight, bpc * numComps === 1 ? 0 : numComps * Math.ceil(bpc / 8));
    return decode();
  });
  last = decoded.catch(() => {});
  return decoded;
}
