/**
 * The pictures of a rendered document. Those beside the document load by themselves, a few at a time and up to a limit,
 * through the application's own origin; those on the web load on a click, through the same; all others stay named places.
 */

import { messageOf } from '../../core/app/faults.ts';
import {
  isRemoteAddress,
  localPictureAddress,
  localPictureFile,
  MAX_PICTURE_BYTES,
  PICTURE_PIECE_BYTES,
  remotePictureAddress,
} from '../../parsers/markdown/pictures.ts';
import { element } from '../dom/element.ts';
import { addressOf, type TriedPicture, type TryDrawing, tryPicture } from '../picture/tried-picture.ts';

const LOADED_AT_ONCE = 4;
/** The most that all pictures of a document may take together. */
const MAX_DOCUMENT_BYTES = 512 * 1024 * 1024;

export function setupPictures(article: HTMLElement, documentPath: string, koviReader: TryDrawing): void {
  /** By their files, in the order of the document: one may stand there several times. */
  const local = new Map<string, HTMLButtonElement[]>();
  for (const button of article.querySelectorAll<HTMLButtonElement>('button.md-image')) {
    const { mdSrc: source = '', mdAlt: alt } = button.dataset;
    const file = localPictureFile(documentPath, source);
    if (isRemoteAddress(source)) {
      button.textContent = `加载远程图片：${alt || source}`;
      button.title = '点击后向图片服务器发起请求';
    } else if (file) {
      const places = local.get(file);
      if (places) places.push(button);
      else local.set(file, [button]);
    } else {
      button.disabled = true;
      button.title = '仅支持文档同目录或子目录图片，以及手动加载的 HTTP/HTTPS 图片';
    }
  }
  loadLocal([...local.values()], documentPath, koviReader);
}

/** Loads the pictures in the order of the document, until it is closed. */
function loadLocal(
  pictures: readonly (readonly HTMLButtonElement[])[],
  documentPath: string,
  koviReader: TryDrawing,
): void {
  const waiting = pictures.values();
  let bytesLeft = MAX_DOCUMENT_BYTES;

  /** Null for one that there is no room for. */
  async function loadOne(source: string): Promise<TriedPicture | null> {
    const addressFrom = (from: number) => localPictureAddress(documentPath, source, from);
    const file = await fetchPicture(addressFrom, bytesLeft);
    const picture = file && (await tried(file, koviReader));
    if (!picture || picture.bytes > bytesLeft) return null;
    bytesLeft -= picture.bytes;
    return picture;
  }

  async function load(): Promise<void> {
    for (const buttons of waiting) {
      const [first] = buttons;
      if (!first!.isConnected) return;
      try {
        const picture = await loadOne(first!.dataset.mdSrc!);
        if (picture) showPicture(buttons, addressOf(picture));
        else for (const button of buttons) showLeftOut(button);
      } catch {
        for (const button of buttons) showFailure(button);
      }
    }
  }

  for (let i = 0; i < LOADED_AT_ONCE; i++) void load();
}

/** Loads a picture from the web, for a person who has clicked its button. */
export async function loadRemote(button: HTMLButtonElement, koviReader: TryDrawing): Promise<void> {
  const { mdSrc: source = '', mdAlt: alt } = button.dataset;
  button.disabled = true;
  button.textContent = `正在加载远程图片：${alt || source}`;
  try {
    const file = await fetchPicture((from) => remotePictureAddress(source, from), MAX_PICTURE_BYTES);
    if (!file) throw new Error('图片太大，无法显示');
    showPicture([button], addressOf(await tried(file, koviReader)));
  } catch (error) {
    showFailure(button, messageOf(error));
  }
}

async function tried(file: Blob, koviReader: TryDrawing): Promise<TriedPicture> {
  const picture = await tryPicture(koviReader, file);
  if (!picture) throw new Error('这幅图已损坏，或者太复杂，无法显示');
  return picture;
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

/** Puts the picture in the places of its buttons, and a button back should it fail there. The last one forgets the address. */
function showPicture(buttons: readonly HTMLButtonElement[], address: string): void {
  let loading = buttons.length;
  const settled = () => {
    if (--loading === 0) URL.revokeObjectURL(address);
  };
  for (const button of buttons) {
    const alt = button.dataset.mdAlt || '图片';
    const picture = element('img', { alt, loading: 'eager' });
    picture.addEventListener('load', settled, { once: true });
    const fail = () => {
      settled();
      showFailure(button);
      picture.replaceWith(button);
    };
    picture.addEventListener('error', fail, { once: true });
    picture.src = address;
    button.replaceWith(picture);
  }
}

function showLeftOut(button: HTMLButtonElement): void {
  button.textContent = `图片太多，未显示：${button.dataset.mdAlt || '图片'}`;
  button.title = `一份文档的图片最多占用 ${MAX_DOCUMENT_BYTES / 2 ** 20} MB 内存，这幅可以单独打开`;
  button.disabled = true;
}

function showFailure(button: HTMLButtonElement, reason = ''): void {
  button.textContent = `图片加载失败：${button.dataset.mdAlt || '图片'}`;
  button.title = reason;
  button.disabled = true;
}
