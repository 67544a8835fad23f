/**
 * The pictures of the open book, fetched one by one as they come near the page. The size of each is remembered, so a figure
 * that is drawn again has its place before its picture is there.
 */

import type { KoviReader } from '../../bridge/api.ts';
import { mayFail } from '../../core/app/faults.ts';
import { LINE_PICTURE_PX } from '../../core/book/signs.ts';
import { textToBytes } from '../bridge/byte-text.ts';
import { element } from '../dom/element.ts';
import { type NamedSize, namedSize } from '../picture/named-size.ts';
import type { Size } from '../picture/still-drawing.ts';
import { addressOf, isDrawing, type TriedPicture, tryPicture } from '../picture/tried-picture.ts';
import { framedPicture } from './framed-picture.ts';

/** Addresses kept; each holds a whole picture in memory. Large ones are fewer. */
const ASSET_URL_LIMIT = 64;
const KEPT_BYTES = 128 * 1024 * 1024;

/** A drawing without a size takes what room there is. */
const ANY_SIZE = 10;

interface Picture extends Size {
  readonly url: string;
  readonly bytes: number;
}

export interface Figures {
  /** Another book, by its path; null for one without a place on the disk. The same book keeps its pictures. */
  open(path: string | null): void;
  create(asset: string, alt: string): HTMLElement;
  /** Known to be higher than what stands in a line. */
  isHigh(asset: string): boolean;
  /** Gives a picture that is drawn again the room that it had. */
  keepRoom(image: HTMLImageElement): void;
  /** Sees to it that the picture comes. */
  load(image: HTMLImageElement): void;
  /** For showing the picture once more: the address that it came from may have been given up since. */
  addressOf(image: HTMLImageElement): Promise<string | null>;
}

/** `show` is called with a change that may move text: it makes the change and keeps the place. */
export function createFigures(
  koviReader: Pick<KoviReader, 'asset' | 'tryDrawing'>,
  show: (image: HTMLImageElement, change: () => void) => void,
): Figures {
  let path: string | null = null;
  /** By their names, the oldest first; also those on their way. */
  const pictures = new Map<string, Promise<Picture | null>>();
  let sizes = new Map<string, Size>();
  /** Those that have no picture yet. */
  const waiting = new Set<HTMLImageElement>();

  async function fetchPicture(from: string, asset: string): Promise<Picture | null> {
    const blob = await fetchBlob(from, asset);
    if (!blob) return null;
    if (isDrawing(blob)) void keepNamedRoom(from, asset, blob);
    const found = await tryPicture(koviReader, blob).catch(mayFail);
    if (!found) return null;
    const { drawing } = found;
    const name = drawing && framedPicture(drawing.root, asset);
    const framed = name ? await fetchFile(from, name) : null;
    const shown = framed ?? found;
    const url = addressOf(shown);
    const size = shown.drawing ?? (await sizeOf(url));
    if (!size) {
      URL.revokeObjectURL(url);
      return null;
    }
    return { url, ...roomOf({ isSizeless: false, ...size }), bytes: shown.bytes };
  }

  /** A drawing may wait long until it is tried. The text around it doesn't. */
  async function keepNamedRoom(from: string, asset: string, file: Blob): Promise<void> {
    const named = await namedSize(file).catch(mayFail);
    if (!named || path !== from || sizes.has(asset)) return;
    const room = roomOf(named);
    sizes.set(asset, room);
    for (const image of waiting) if (image.dataset.asset === asset) show(image, () => setSize(image, room));
  }

  async function fetchFile(from: string, asset: string): Promise<TriedPicture | null> {
    const blob = await fetchBlob(from, asset);
    return blob && tryPicture(koviReader, blob).catch(mayFail);
  }

  async function fetchBlob(from: string, asset: string): Promise<Blob | null> {
    if (asset.startsWith('data:')) return blobWithin(asset);
    const reply = await koviReader.asset(from, asset).catch(mayFail);
    if (!reply || reply.error !== undefined) return null;
    return new Blob([reply.bytes as BlobPart], { type: reply.type || 'image/jpeg' });
  }

  function pictureOf(asset: string): Promise<Picture | null> {
    const known = pictures.get(asset);
    if (known || path === null) return known ?? Promise.resolve(null);
    const [oldest] = pictures.keys();
    if (pictures.size === ASSET_URL_LIMIT) forget(oldest!);
    const picture = fetchPicture(path, asset);
    pictures.set(asset, picture);
    // The next figure asks again for one that couldn't be had.
    void picture.then((found) => {
      if (found) void keepRoomBeside(asset);
      else pictures.delete(asset);
    });
    return picture;
  }

  async function keepRoomBeside(newest: string): Promise<void> {
    const all = await Promise.all([...pictures].map(async ([asset, each]) => ({ asset, each: await each })));
    let total = all.reduce((sum, { each }) => sum + (each?.bytes ?? 0), 0);
    for (const { asset, each } of all) {
      if (total <= KEPT_BYTES) return;
      if (asset === newest || !each || !pictures.has(asset)) continue;
      forget(asset);
      total -= each.bytes;
    }
  }

  function forget(asset: string): void {
    void pictures.get(asset)?.then((picture) => picture && URL.revokeObjectURL(picture.url));
    pictures.delete(asset);
  }

  async function load(image: HTMLImageElement): Promise<void> {
    const { asset, loaded } = image.dataset;
    if (asset === undefined || loaded) return;
    image.dataset.loaded = '1';
    waiting.add(image);
    const picture = await pictureOf(asset);
    waiting.delete(image);
    // Another book may have come meanwhile.
    if (!image.isConnected) return;
    show(image, () => {
      image.classList.toggle('fig-missing', picture === null);
      if (!picture) {
        sizes.delete(asset);
        return;
      }
      image.src = picture.url;
      sizes.set(asset, picture);
      setSize(image, picture);
    });
  }

  function keepRoom(image: HTMLImageElement): void {
    const size = sizes.get(image.dataset.asset!);
    if (size) setSize(image, size);
  }

  return {
    open(next) {
      if (next === path) return;
      path = next;
      for (const asset of [...pictures.keys()]) forget(asset);
      sizes = new Map();
    },
    create(asset, alt) {
      const image = element('img', { className: 'fig-image', alt, decoding: 'async' });
      image.dataset.asset = asset;
      const wrap = element('span', { className: 'fig-wrap' }, image);
      keepRoom(image);
      return wrap;
    },
    isHigh: (asset) => (sizes.get(asset)?.height ?? 0) > LINE_PICTURE_PX,
    keepRoom,
    load: (image) => void load(image),
    addressOf: async ({ dataset }) => (await pictureOf(dataset.asset!))?.url ?? null,
  };
}

const roomOf = ({ width, height, isSizeless }: NamedSize): Size => {
  const scale = isSizeless ? ANY_SIZE : 1;
  return { width: scale * width, height: scale * height };
};

/** Null for what is no picture. */
async function sizeOf(url: string): Promise<Size | null> {
  const probe = element('img', { src: url });
  try {
    await probe.decode();
    return { width: probe.naturalWidth, height: probe.naturalHeight };
  } catch {
    return null;
  }
}

/** Whether the text stands around the picture as it will stay. What is no higher than a line moves nothing. */
export const hasItsRoom = (image: HTMLImageElement): boolean =>
  image.matches('.fig-missing, .glyph > img, [src]') ||
  image.parentElement!.style.getPropertyValue('--natural-height') !== '';

/** The picture that an address itself holds; null for one that is damaged. */
function blobWithin(address: string): Blob | null {
  const comma = address.indexOf(',');
  const [type, ...how] = address.slice('data:'.length, comma).split(';');
  const data = address.slice(comma + 1);
  try {
    const text = decodeURIComponent(data);
    return new Blob([how.includes('base64') ? textToBytes(text) : text], { type });
  } catch {
    return null;
  }
}

/** A drawing may have no size of its own; the style sheet has one for it. */
function setSize(image: HTMLImageElement, { width, height }: Size): void {
  if (width === 0 || height === 0) return;
  const { style } = image.parentElement!;
  style.setProperty('--natural-width', String(width));
  style.setProperty('--natural-height', String(height));
}
