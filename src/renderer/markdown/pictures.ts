/**
 * The pictures of a rendered document. Those beside the document load by themselves, a few at a time and up to a limit,
 * through the application's own origin; those on the web load on a click, through the same; all others stay named places.
 * Pictures in sight come first, and until a drawing has been tried, its place has the room that it names.
 */

import { mayFail, messageOf } from '../../core/app/faults.ts';
import { pictureTypeOf } from '../../core/text/file-types.ts';
import {
  isRemoteAddress,
  localPictureAddress,
  localPictureFile,
  MAX_PICTURE_BYTES,
  PICTURE_PIECE_BYTES,
  remotePictureAddress,
} from '../../parsers/markdown/pictures.ts';
import { element } from '../dom/element.ts';
import { emptied } from '../picture/named-size.ts';
import { addressWith } from '../picture/still-drawing.ts';
import { addressOf, type TriedPicture, type TryDrawing, tryPicture } from '../picture/tried-picture.ts';
import type { ChangedPictures, PicturePlace } from './held-text.ts';
import { ReaderFirst } from './reader-first.ts';

const LOADED_AT_ONCE = 4;
/** The most that all pictures of a document may take together. */
const MAX_DOCUMENT_BYTES = 512 * 1024 * 1024;

interface Place extends PicturePlace {
  readonly picture: Picture;
  readonly button: HTMLButtonElement;
  /** The button itself, the room of a drawing that is still to come, or a picture. */
  shown: HTMLElement;
  /** One on the web that a person has asked for, until it shows. */
  coming: Promise<TriedPicture> | null;
}

interface Picture {
  /** As the document names it. */
  readonly source: string;
  readonly places: Place[];
  /** It is tried before it shows, which may take long. Its room is known before. */
  readonly isDrawing: boolean;
  /** It has come, or won't. */
  isSettled: boolean;
}

export interface PicturePage {
  /** Scrolls, and has the document in it. */
  readonly host: HTMLElement;
  readonly path: string;
  readonly koviReader: TryDrawing;
  /** Changes what these places show. What is read stays where it is. */
  keepPlace(changed: ChangedPictures, change: () => void): void;
}

export class DocumentPictures {
  /** By their files, or their addresses on the web. */
  readonly #pictures = new Map<string, Picture>();
  /** Of the pictures that load by themselves, in the order of the document. */
  readonly #localPlaces: Place[] = [];
  #bytesLeft = MAX_DOCUMENT_BYTES;
  readonly #closing = new AbortController();

  /** `before`: of the document whose place this one takes. What stood there stays until the new pictures are there. */
  constructor(
    private readonly page: PicturePage,
    before: DocumentPictures | null,
  ) {
    for (const button of page.host.querySelectorAll<HTMLButtonElement>('button.md-image')) this.#add(button);
    for (const [name, { places }] of this.#pictures) {
      const old = before ? before.#pictures.get(name) : undefined;
      for (const [at, place] of places.entries()) {
        const stood = old?.places[at];
        if (stood?.coming) {
          place.coming = stood.coming;
          tellComing(place);
        }
        if (!stood || !hasRoom(stood)) continue;
        nameAs(stood.shown, place.button);
        put(place, stood.shown);
      }
    }
  }

  /** Called once the reader's place is in view. */
  load(): void {
    const { signal: closed } = this.#closing;
    const order = new ReaderFirst(this.page.host, this.#localPlaces, closed);
    const forEach = async (waiting: Set<Picture>, work: (picture: Picture) => Promise<void>) => {
      while (!closed.aborted) {
        const next = order.take(waiting);
        if (!next) return;
        await work(next);
      }
    };
    const pictures = this.#localPlaces.map(({ picture }) => picture);
    const drawings = new Set(pictures.filter(({ isDrawing }) => isDrawing));
    const others = new Set(pictures.filter(({ isDrawing }) => !isDrawing));
    for (const { places } of this.#pictures.values()) {
      for (const place of places) if (place.coming) void this.#showComing(place, place.coming);
    }
    void forEach(new Set(drawings), (picture) => this.#keepNamedRoom(picture));
    for (let i = 0; i < LOADED_AT_ONCE; i++) {
      void forEach(drawings, (picture) => this.#load(picture));
      void forEach(others, (picture) => this.#load(picture));
    }
  }

  /** Nothing more comes. */
  close(): void {
    this.#closing.abort();
  }

  #add(button: HTMLButtonElement): void {
    const { mdSrc: source = '', mdAlt: alt } = button.dataset;
    const isRemote = isRemoteAddress(source);
    const name = isRemote ? source : localPictureFile(this.page.path, source);
    if (!name) {
      button.disabled = true;
      button.title = '仅支持文档同目录或子目录图片，以及手动加载的 HTTP/HTTPS 图片';
      return;
    }
    const isDrawing = pictureTypeOf(name)?.includes('svg') ?? false;
    const picture = this.#pictures.get(name) ?? { source, places: [], isDrawing, isSettled: false };
    const place: Place = { picture, button, shown: button, coming: null };
    this.#pictures.set(name, picture);
    picture.places.push(place);
    if (isRemote) {
      button.textContent = `加载远程图片：${alt || source}`;
      button.title = '点击后向图片服务器发起请求';
      return;
    }
    this.#localPlaces.push(place);
  }

  /** A drawing may wait long until it is tried. The text around it doesn't. */
  async #keepNamedRoom(picture: Picture): Promise<void> {
    const { source, places } = picture;
    const isLate = () => picture.isSettled || places.some(hasRoom);
    if (isLate()) return;
    try {
      const response = await fetch(localPictureAddress(this.page.path, source));
      const empty = await emptied(await response.blob());
      const images = empty && (await imagesOf(places, addressWith(empty.bytes)));
      if (!images || isLate()) return;
      this.#show(
        places,
        images.map((image, at) => roomOf(image, places[at]!)),
      );
    } catch (error) {
      // Whoever loads it tells.
      mayFail(error);
    }
  }

  async #load(picture: Picture): Promise<void> {
    const { source, places } = picture;
    try {
      const loaded = await this.#loadWithin(source);
      if (loaded) await this.#showPicture(places, loaded);
      else this.#refuse(places, showLeftOut);
    } catch (error) {
      mayFail(error);
      this.#refuse(places, (button) => showFailure(button));
    }
    picture.isSettled = true;
  }

  /** Null for one that there is no room for. */
  async #loadWithin(source: string): Promise<TriedPicture | null> {
    const addressFrom = (from: number) => localPictureAddress(this.page.path, source, from);
    const file = await fetchPicture(addressFrom, this.#bytesLeft);
    const picture = file && (await this.#tried(file));
    if (!picture || picture.bytes > this.#bytesLeft) return null;
    this.#bytesLeft -= picture.bytes;
    return picture;
  }

  /** Loads a picture from the web, for a person who has clicked its button. */
  async loadRemote(button: HTMLButtonElement): Promise<void> {
    const { mdSrc: source = '' } = button.dataset;
    const place = this.#pictures.get(source)!.places.find((each) => each.button === button)!;
    place.coming = this.#fetchRemote(source);
    this.#change([place], () => tellComing(place));
    await this.#showComing(place, place.coming);
  }

  async #fetchRemote(source: string): Promise<TriedPicture> {
    const file = await fetchPicture((from) => remotePictureAddress(source, from), MAX_PICTURE_BYTES);
    if (!file) throw new Error('图片太大，无法显示');
    return this.#tried(file);
  }

  /** Where the document is made anew meanwhile, the picture is left to the one that shows by then. */
  async #showComing(place: Place, coming: Promise<TriedPicture>): Promise<void> {
    try {
      const picture = await coming;
      if (this.#closing.signal.aborted) return;
      await this.#showPicture([place], picture);
    } catch (error) {
      this.#refuse([place], (button) => showFailure(button, messageOf(error)));
    }
    place.coming = null;
  }

  async #tried(file: Blob): Promise<TriedPicture> {
    const picture = await tryPicture(this.page.koviReader, file);
    if (!picture) throw new Error('这幅图已损坏，或者太复杂，无法显示');
    return picture;
  }

  async #showPicture(places: readonly Place[], picture: TriedPicture): Promise<void> {
    const address = addressOf(picture);
    try {
      this.#show(places, await imagesOf(places, address));
    } finally {
      URL.revokeObjectURL(address);
    }
  }

  #refuse(places: readonly Place[], tell: (button: HTMLButtonElement) => void): void {
    this.#change(places, () => {
      for (const place of places) {
        const { button } = place;
        tell(button);
        if (hasRoom(place)) takeRoom(place);
        put(place, button);
      }
    });
  }

  #show(places: readonly Place[], elements: readonly HTMLElement[]): void {
    this.#change(places, () => {
      for (const [at, place] of places.entries()) put(place, elements[at]!);
    });
  }

  /** A longer name may take a line more, and moves the text as a picture does. */
  #change(places: readonly Place[], change: () => void): void {
    if (this.#closing.signal.aborted) return;
    const isAskedFor = places.some(({ picture }) => isRemoteAddress(picture.source));
    this.page.keepPlace({ places, isAskedFor }, change);
  }
}

const altOf = (button: HTMLButtonElement) => button.dataset.mdAlt || '图片';

const hasRoom = ({ shown, button }: Place) => shown !== button;

/** The room of a drawing that is still to come says what its button said. */
function roomOf(image: HTMLImageElement, { button }: Place): HTMLElement {
  const room = element('span', { className: 'md-coming', role: 'img' }, image);
  nameAs(room, button);
  return room;
}

function nameAs(shown: HTMLElement, button: HTMLButtonElement): void {
  if (shown instanceof HTMLImageElement) shown.alt = altOf(button);
  else shown.ariaLabel = button.textContent;
}

/** The text behind a picture that isn't shown stays where it was, however little there is to say. */
function takeRoom({ button, shown }: Place): void {
  const { width, height } = (shown.querySelector('img') ?? shown).getBoundingClientRect();
  button.classList.add('md-in-room');
  button.style.minWidth = `min(100%, ${width}px)`;
  button.style.minHeight = `${height}px`;
}

function put(place: Place, shown: HTMLElement): void {
  place.shown.replaceWith(shown);
  place.shown = shown;
}

/** One for each place. Fails where it isn't one that the browser can draw. */
function imagesOf(places: readonly Place[], address: string): Promise<HTMLImageElement[]> {
  const images = places.map(async ({ button }) => {
    const image = element('img', { alt: altOf(button) });
    await new Promise((resolve, reject) => {
      image.addEventListener('load', resolve, { once: true });
      image.addEventListener('error', reject, { once: true });
      image.src = address;
    });
    return image;
  });
  return Promise.all(images);
}

/**
 * `addressFrom`: of the piece that begins there. Null for a picture of more than `maxBytes`; fails with the sentence that comes
 * in place of one.
 */
async function fetchPicture(addressFrom: (from: number) => string, maxBytes: number): Promise<Blob | null> {
  const pieces: Blob[] = [];
  for (let size = 0; size <= maxBytes; ) {
    const response = await fetch(addressFrom(size));
    const piece = await response.blob();
    if (piece.type.startsWith('text/')) throw new Error(await piece.text());
    pieces.push(piece);
    size += piece.size;
    if (piece.size < PICTURE_PIECE_BYTES) return new Blob(pieces, { type: piece.type });
  }
  return null;
}

function tellComing({ button, picture: { source } }: Place): void {
  button.disabled = true;
  button.textContent = `正在加载远程图片：${button.dataset.mdAlt || source}`;
}

function showLeftOut(button: HTMLButtonElement): void {
  button.textContent = `图片太多，未显示：${altOf(button)}`;
  button.title = `一份文档的图片最多占用 ${MAX_DOCUMENT_BYTES / 2 ** 20} MB 内存，这幅可以单独打开`;
  button.disabled = true;
}

function showFailure(button: HTMLButtonElement, reason = ''): void {
  button.textContent = `图片加载失败：${altOf(button)}`;
  button.title = reason;
  button.disabled = true;
}
