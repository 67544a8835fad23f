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
const MAX_DOCUMENT_BYTES = 256 * 1024 * 1024;

export function setupPictures(article: HTMLElement, documentPath: string, koviReader: TryDrawing): void {
  const local: HTMLButtonElement[] = [];
  for (const button of article.querySelectorAll<HTMLButtonElement>('button.md-image')) {
    const { mdSrc: source = '', mdAlt: alt } = button.dataset;
    if (isRemoteAddress(source)) {
      button.textContent = `加载远程图片：${alt || source}`;
      button.title = '点击后向图片服务器发起请求';
    } else if (localPictureFile(documentPath, source)) {
      local.push(button);
    } else {
      button.disabled = true;
      button.title = '仅支持文档同目录或子目录图片，以及手动加载的 HTTP/HTTPS 图片';
    }
  }
  loadLocal(local, documentPath, koviReader);
}

/** Loads the pictures in the order of the document, until it is closed. */
function loadLocal(
  buttons: readonly HTMLButtonElement[],
  documentPath: string,
  koviReader: TryDrawing,
): void {
  const waiting = buttons.values();
  let bytesLeft = MAX_DOCUMENT_BYTES;

  async function load(): Promise<void> {
    for (const button of waiting) {
      if (!button.isConnected) return;
      try {
        const addressFrom = (from: number) => localPictureAddress(documentPath, button.dataset.mdSrc!, from);
        const picture = await tried(await fetchPicture(addressFrom, bytesLeft), koviReader);
        if (picture.bytes > bytesLeft) throw new Error('The pictures of the document take too much');
        bytesLeft -= picture.bytes;
        loadPicture(button, addressOf(picture));
      } catch {
        showFailure(button);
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
    loadPicture(button, addressOf(await tried(file, koviReader)));
  } catch (error) {
    showFailure(button, messageOf(error));
  }
}

async function tried(file: Blob, koviReader: TryDrawing): Promise<TriedPicture> {
  const picture = await tryPicture(koviReader, file);
  if (!picture) throw new Error('这幅图已损坏，或者太复杂，无法显示');
  return picture;
}

/** `addressFrom`: of the piece that begins there. Fails with the sentence that comes in place of a picture. */
async function fetchPicture(addressFrom: (from: number) => string, maxBytes: number): Promise<Blob> {
  const pieces: Blob[] = [];
  for (let size = 0; size <= maxBytes; ) {
    const response = await fetch(addressFrom(size));
    const piece = await response.blob();
    if (piece.type.startsWith('text/')) throw new Error(await piece.text());
    pieces.push(piece);
    size += piece.size;
    if (piece.size < PICTURE_PIECE_BYTES) return new Blob(pieces, { type: piece.type });
  }
  throw new Error('图片太大，无法显示');
}

/** Puts the picture in the place of its button, and the button back should it fail. */
function loadPicture(button: HTMLButtonElement, address: string): void {
  const alt = button.dataset.mdAlt || '图片';
  const picture = element('img', { alt, loading: 'eager' });
  const forget = () => URL.revokeObjectURL(address);
  picture.addEventListener('load', forget, { once: true });
  const fail = () => {
    forget();
    showFailure(button);
    picture.replaceWith(button);
  };
  picture.addEventListener('error', fail, { once: true });
  picture.src = address;
  button.replaceWith(picture);
}

function showFailure(button: HTMLButtonElement, reason = ''): void {
  button.textContent = `图片加载失败：${button.dataset.mdAlt || '图片'}`;
  button.title = reason;
  button.disabled = true;
}
