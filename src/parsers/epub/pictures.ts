/** The pictures of a document: which file of the archive each shows, and whether it belongs to a line of text. */

import { decodeEntities } from '../../core/text/entities.ts';
import { attrOf, collapseSpace, type Tag } from '../markup.ts';
import { readLink, resolvePath } from './links.ts';

export interface DocumentPicture {
  /** Its entry name, or the address that holds the picture itself. */
  readonly asset: string;
  /** Empty when its text says nothing about it. */
  readonly alt: string;
  /** No larger than a character. */
  readonly isSmall: boolean;
  /** Stands for the number of a footnote. */
  readonly isNoteIcon: boolean;
}

const PICTURE = /\.(?:png|jpe?g|gif|webp|bmp|svg|avif)$/i;
export const isPictureName = (path: string): boolean => PICTURE.test(path);

const GENERIC_ALT = /^(?:cover(?:\s*image)?|image|img|picture|photo|插图|图片|封面|无|\d+)$/i;
const NOTE_ICON = /footnote|noteref|footer_note|note-?icon/i;
const ICON_MAX_WIDTH = 40;

/** Null for what is no picture. `document` is the entry name of the document that shows it. */
export function pictureOf({ attributes }: Tag, document: string): DocumentPicture | null {
  const reference =
    attrOf(attributes, 'src') || attrOf(attributes, 'xlink:href') || attrOf(attributes, 'href') || '';
  const isWithin = /^\s*data:image\//i.test(reference);
  const path = isWithin ? decodeEntities(reference).trim() : readLink(reference).path;
  if (!path || !(isWithin || PICTURE.test(path))) return null;
  const alt = collapseSpace(decodeEntities(attrOf(attributes, 'alt') ?? ''));
  return {
    asset: isWithin ? path : resolvePath(document, path),
    alt: GENERIC_ALT.test(alt) || PICTURE.test(alt) || alt === nameOf(path) ? '' : alt,
    isSmall: isSmallPicture(attributes),
    isNoteIcon: NOTE_ICON.test(attributes),
  };
}

export function isSmallPicture(attributes: string): boolean {
  const [width, height] = ['width', 'height'].map((name) => pixelsOf(attrOf(attributes, name)));
  return width! >= 1 && width! <= ICON_MAX_WIDTH && height! <= 2 * ICON_MAX_WIDTH;
}

/** 0 for a share of the page, too. */
function pixelsOf(length: string | null): number {
  return length?.trim().endsWith('%') ? 0 : Number.parseInt(length ?? '', 10) || 0;
}

/** Of a file, without its folder and its ending. */
function nameOf(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1).replace(PICTURE, '');
}
