/** The pictures of a document: which file of the archive each shows, and whether it belongs to a line of text. */

import type { SignKind } from '../../core/book/document.ts';
import { decodeEntities } from '../../core/text/entities.ts';
import { attrOf, collapseSpace, type Tag } from '../markup.ts';
import { fontSizePx } from './headings.ts';
import { readLink, resolvePath } from './links.ts';
import { SHORT_LABEL } from './references.ts';

export interface DocumentPicture {
  /** Its entry name, or the address that holds the picture itself. */
  readonly asset: string;
  /** Empty when its text says nothing about it. */
  readonly alt: string;
  /** No larger than a character. */
  readonly isSmall: boolean;
  /** Stands for the number of a footnote. */
  readonly isNoteIcon: boolean;
  /** Null for one that may be higher than a line. */
  readonly sign: SignKind | null;
}

const PICTURE = /\.(?:png|jpe?g|gif|webp|bmp|svg|avif)$/i;
export const isPictureName = (path: string): boolean => PICTURE.test(path);

const GENERIC_ALT = /^(?:cover(?:\s*image)?|image|img|picture|photo|插图|图片|封面|无|\d+)$/i;
const NOTE_ICON = /footnote|noteref|footer_note|note-?icon/i;
/** Says that there is a note, and not what it says. */
const NOTE_WORD = /^(?:注释|註釋|脚注|腳註|尾注|(?:foot|end)?notes?)$/i;
const ICON_MAX_WIDTH = 40;

/** Null for what is no picture. `document` is the entry name of the document that shows it. */
export function pictureOf({ attributes }: Tag, document: string): DocumentPicture | null {
  const reference =
    attrOf(attributes, 'src') || attrOf(attributes, 'xlink:href') || attrOf(attributes, 'href') || '';
  const isWithin = /^\s*data:image\//i.test(reference);
  const path = isWithin ? decodeEntities(reference).trim() : readLink(reference).path;
  if (!path || !(isWithin || PICTURE.test(path))) return null;
  const words = collapseSpace(decodeEntities(attrOf(attributes, 'alt') ?? ''));
  const alt = GENERIC_ALT.test(words) || PICTURE.test(words) || words === nameOf(path) ? '' : words;
  return {
    asset: isWithin ? path : resolvePath(document, path),
    alt,
    isSmall: isSmallPicture(attributes),
    isNoteIcon: NOTE_ICON.test(attributes),
    sign: signOf(attributes, alt),
  };
}

export function isSmallPicture(attributes: string): boolean {
  const [width, height] = ['width', 'height'].map((name) => pixelsOf(attrOf(attributes, name)));
  return width! >= 1 && width! <= ICON_MAX_WIDTH && height! <= 2 * ICON_MAX_WIDTH;
}

/** What its own attributes say: a picture that only stands for a note is as small, wherever that is said. */
export function signOf(attributes: string, alt: string): SignKind | null {
  const marks = ['class', 'epub:type', 'role'].map((name) => attrOf(attributes, name)).join(' ');
  if (NOTE_ICON.test(marks)) return SHORT_LABEL.test(alt) || NOTE_WORD.test(alt) ? 'character' : 'note';
  const height = pixelsOf(attrOf(attributes, 'height')) || styledHeight(attrOf(attributes, 'style') ?? '');
  return height >= 1 && height <= ICON_MAX_WIDTH ? 'character' : null;
}

const HEIGHT_STYLE = /(?:^|[\s;])height\s*:\s*([\d.]+(?:px|pt|em|rem))/i;

function styledHeight(style: string): number {
  const [, height] = HEIGHT_STYLE.exec(style) ?? [];
  return height ? fontSizePx(`font-size:${height}`) : 0;
}

/** 0 for a share of the page, too. */
function pixelsOf(length: string | null): number {
  return length?.trim().endsWith('%') ? 0 : Number.parseInt(length ?? '', 10) || 0;
}

/** The name of a file, without its folder and its ending. */
function nameOf(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1).replace(PICTURE, '');
}
