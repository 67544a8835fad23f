/** The drawings that stand in a document itself. Each becomes a picture, so that nothing in it can run. */

import { decodeEntities } from '../../core/text/entities.ts';
import { attrOf, collapseSpace, type Tag } from '../markup.ts';
import { localName } from './package.ts';
import { type DocumentPicture, isSmallPicture, signOf } from './pictures.ts';

export interface Drawing {
  /** The place of its last tag. */
  readonly to: number;
  /** Null for what is only used by other drawings. */
  readonly picture: DocumentPicture | null;
}

/** By the place of the first tag. One that frames a picture of the book is none, nor one that never ends. */
export function findDrawings(tags: readonly Tag[], source: string): ReadonlyMap<number, Drawing> {
  const drawings = new Map<number, Drawing>();
  let from = -1;
  let depth = 0;
  let isFrame = false;
  for (const [at, tag] of tags.entries()) {
    if (from >= 0 && localName(tag) === 'image') isFrame = true;
    if (!tag.name.endsWith('svg') || localName(tag) !== 'svg' || tag.selfClosing) continue;
    if (!tag.closing) {
      if (depth === 0) [from, isFrame] = [at, false];
      depth += 1;
    } else if (depth > 0) {
      depth -= 1;
      if (depth > 0) continue;
      if (!isFrame) drawings.set(from, { to: at, picture: readDrawing(tags.slice(from, at + 1), source) });
      from = -1;
    }
  }
  return drawings;
}

const HIDDEN = /display\s*:\s*none|(?:^|\s)(?:width|height)\s*=\s*["']0(?:px)?["']/i;

function readDrawing(tags: readonly Tag[], source: string): DocumentPicture | null {
  const first = tags[0]!;
  if (HIDDEN.test(first.attributes)) return null;
  const title = tags.findIndex((tag) => tag.closing && localName(tag) === 'title');
  const name = source.slice(first.from + 1, first.to).match(/^[\w:.-]+/)![0];
  const rest = source.slice(first.from + 1 + name.length, tags.at(-1)!.to);
  const drawing = `<${name}${missingNames(name, first.attributes)}${rest.replaceAll('&nbsp;', '&#160;')}`;
  return {
    asset: `data:image/svg+xml,${encodeURIComponent(drawing)}`,
    alt: title < 0 ? '' : collapseSpace(decodeEntities(tags[title]!.text)),
    isSmall: isSmallPicture(first.attributes),
    isNoteIcon: false,
    sign: signOf(first.attributes, ''),
  };
}

/** Alone, a drawing must say itself what its document may have said for it. */
function missingNames(name: string, attributes: string): string {
  const colon = name.indexOf(':');
  const names = {
    [colon < 0 ? 'xmlns' : `xmlns:${name.slice(0, colon)}`]: 'http://www.w3.org/2000/svg',
    'xmlns:xlink': 'http://www.w3.org/1999/xlink',
  };
  return Object.entries(names)
    .filter(([key]) => attrOf(attributes, key) === null)
    .map(([key, value]) => ` ${key}="${value}"`)
    .join('');
}
