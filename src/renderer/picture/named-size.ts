/**
 * The size that a drawing (SVG) names in its first tag. It is known before anybody has tried the drawing, and keeps its place
 * on the page meanwhile.
 */

import { attrOf, readTags, type Tag } from '../../parsers/markup.ts';
import { isSizeless, load, type Size, SVG, textOf } from './still-drawing.ts';

export interface NamedSize extends Size {
  /** Only the shape is named. */
  readonly isSizeless: boolean;
}

const SHAPE = ['width', 'height', 'viewBox', 'preserveAspectRatio'];

/** Null for what is no drawing. */
export async function namedSize(file: Blob): Promise<NamedSize | null> {
  const { value: root } = readTags(textOf(new Uint8Array(await file.arrayBuffer()))).next();
  if (!root || !/^(?:[^:]+:)?svg$/.test(root.name)) return null;
  const values = SHAPE.map((name) => valueIn(root, name));
  const shape = SHAPE.map((name, at) => (values[at] === null ? '' : `${name}="${values[at]}"`)).join(' ');
  // The browser computes it from a drawing with nothing in it.
  const { naturalWidth, naturalHeight } = await load(
    new TextEncoder().encode(`<svg xmlns="${SVG}" ${shape}/>`),
  );
  return { width: naturalWidth, height: naturalHeight, isSizeless: isSizeless(values[0]!, values[1]!) };
}

const valueIn = ({ attributes }: Tag, name: string) =>
  attrOf(attributes, name.toLowerCase())?.replaceAll('"', '&quot;') ?? null;
