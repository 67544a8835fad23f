/**
 * Which pictures of a Markdown document load by themselves: those in the document's folder or below it. The page asks
 * for one by an address of the application's own origin; the main process checks the same again before it reads a file.
 * So it asks for those on the web, which a person has clicked: the page itself reaches no other host.
 */

import { pictureTypeOf } from '../../core/text/file-types.ts';

/** Below the application's origin; the query names document and picture. */
export const LOCAL_PICTURE_PATH = '/markdown-picture';

/** The query names the picture's address on the web. */
export const REMOTE_PICTURE_PATH = '/remote-picture';

/** A picture comes in pieces of this size, the last one shorter: a large one would hold up every window. */
export const PICTURE_PIECE_BYTES = 512 * 1024;
export const MAX_PICTURE_BYTES = 64 * 1024 * 1024;

export const isRemoteAddress = (source: string) => /^https?:\/\//i.test(source);

/** Two slashes lead to another machine. */
export const isNetworkPath = (path: string) => /^[\\/]{2}/.test(path);

/**
 * The file behind a picture's address as the document writes it, percent-encoded and relative to the document; null when
 * it lies elsewhere or is no picture. Pure text: where links on the disk lead is for the main process to find out.
 */
export function localPictureFile(documentPath: string, source: string): string | null {
  const elsewhere = isNetworkPath(documentPath) || /^(?:$|[a-z][a-z\d+.-]*:|[\\/])/i.test(source);
  const steps = elsewhere ? null : decodeSteps(source.replace(/[?#].*$/s, ''));
  if (!steps) return null;
  const folder = documentPath.replaceAll('\\', '/').split('/').slice(0, -1);
  const place = [...folder];
  for (const step of steps) {
    if (step === '..') place.pop();
    else if (step !== '.' && step !== '') place.push(step);
  }
  const isInside = place.length > folder.length && folder.every((name, i) => name === place[i]);
  return isInside && pictureTypeOf(place.at(-1)!) ? place.join('/') : null;
}

/** Null when a name would hide a separator, or can't be read at all. */
function decodeSteps(path: string): string[] | null {
  try {
    const steps = path.split('/').map(decodeURIComponent);
    return steps.some((step) => /[\\/\0]/.test(step)) ? null : steps;
  } catch {
    return null;
  }
}

/** The address of the piece of a local picture that begins at the byte `from`. */
export const localPictureAddress = (document: string, source: string, from = 0) =>
  `${LOCAL_PICTURE_PATH}?document=${encodeURIComponent(document)}&source=${encodeURIComponent(source)}&from=${from}`;

export const remotePictureAddress = (source: string, from = 0) =>
  `${REMOTE_PICTURE_PATH}?address=${encodeURIComponent(source)}&from=${from}`;
