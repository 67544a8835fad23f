/**
 * The pictures of a rendered document. Those beside the document load by themselves, a few at a time and up to a limit,
 * through the application's own origin; those on the web load on a click, without telling where it came from; all others
 * stay named places.
 */

import {
  isRemoteAddress,
  localPictureAddress,
  localPictureFile,
  PICTURE_PIECE_BYTES,
} from '../../parsers/markdown/pictures.ts';
import { element } from '../dom/element.ts';
import { countDrawing, DRAWING_TYPE } from '../picture/drawing-cost.ts';

const LOADED_AT_ONCE = 4;
/** The most that all pictures of a document may take together. */
const MAX_DOCUMENT_BYTES = 256 * 1024 * 1024;

export function setupPictures(article: HTMLElement, documentPath: string): void {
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
  loadLocal(local, documentPath);
}

/** Loads the pictures in the order of the document, until it is closed. */
function loadLocal(buttons: readonly HTMLButtonElement[], documentPath: string): void {
  const waiting = buttons.values();
  let bytesLeft = MAX_DOCUMENT_BYTES;

  async function load(): Promise<void> {
    for (const button of waiting) {
      if (!button.isConnected) return;
      try {
        const picture = await fetchPicture(documentPath, button.dataset.mdSrc!, bytesLeft);
        bytesLeft -= picture.size + (await costOf(picture, bytesLeft));
        loadPicture(button, URL.createObjectURL(picture));
      } catch {
        showFailure(button);
      }
    }
  }

  for (let i = 0; i < LOADED_AT_ONCE; i++) void load();
}

/** Bytes that a drawing takes beside its own. Fails when there are too many. */
async function costOf(picture: Blob, most: number): Promise<number> {
  if (!picture.type.startsWith(DRAWING_TYPE)) return 0;
  const bytes = countDrawing(await picture.text())?.bytes;
  if (bytes === undefined || bytes > most) throw new Error('The drawing comes to too much');
  return bytes;
}

async function fetchPicture(documentPath: string, source: string, maxBytes: number): Promise<Blob> {
  const pieces: Blob[] = [];
  for (let size = 0; size <= maxBytes; ) {
    const response = await fetch(localPictureAddress(documentPath, source, size));
    const piece = await response.blob();
    pieces.push(piece);
    size += piece.size;
    if (piece.size < PICTURE_PIECE_BYTES) return new Blob(pieces, { type: piece.type });
  }
  throw new Error('The pictures of the document are too large');
}

/** Puts the picture in the place of its button, and the button back should it fail. */
export function loadPicture(button: HTMLButtonElement, address: string): void {
  const alt = button.dataset.mdAlt || '图片';
  const picture = element('img', { alt, loading: 'eager', referrerPolicy: 'no-referrer' });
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

function showFailure(button: HTMLButtonElement): void {
  button.textContent = `图片加载失败：${button.dataset.mdAlt || '图片'}`;
  button.disabled = true;
}
