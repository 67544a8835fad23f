/**
 * Reads the pictures that Markdown documents show. The page has checked the address; here the same holds again, and for
 * the files that the names really lead to: a picture inside the document's folder, on no network share.
 */

import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { pictureTypeOf } from '../../core/text/file-types.ts';
import {
  isNetworkPath,
  localPictureFile,
  MAX_PICTURE_BYTES,
  PICTURE_PIECE_BYTES,
} from '../../parsers/markdown/pictures.ts';
import { readOrdinary } from '../ordinary-file.ts';

export interface LocalPicture {
  readonly body: Uint8Array;
  readonly contentType: string;
}

/** Answers an address made by `localPictureAddress` with that piece of the picture; null refuses it. */
export async function answerLocalPicture({ searchParams }: URL): Promise<LocalPicture | null> {
  const document = searchParams.get('document') ?? '';
  const named = localPictureFile(document, searchParams.get('source') ?? '');
  if (!named || !path.isAbsolute(document)) return null;
  try {
    const [file, folder] = await Promise.all([realpath(named), realpath(path.dirname(document))]);
    const contentType = pictureTypeOf(file);
    if (!contentType || isNetworkPath(file) || !isBelow(file, folder)) return null;
    const from = Math.max(0, Math.trunc(Number(searchParams.get('from'))) || 0);
    const part = { from, to: from + PICTURE_PIECE_BYTES };
    return { body: await readOrdinary(file, MAX_PICTURE_BYTES, part), contentType };
  } catch {
    return null;
  }
}

function isBelow(file: string, folder: string): boolean {
  const way = path.relative(folder, file);
  return way !== '' && way !== '..' && !way.startsWith(`..${path.sep}`) && !path.isAbsolute(way);
}
