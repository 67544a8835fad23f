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

export interface EmptyDrawing {
  readonly bytes: Uint8Array;
  readonly isSizeless: boolean;
}

/** Takes the same room on a page, with nothing in it. Null for what is no drawing. The beginning of `file` is enough. */
export async function emptied(file: Blob): Promise<EmptyDrawing | null> {
  const { value: root } = readTags(textOf(new Uint8Array(await file.arrayBuffer()))).next();
  if (!root || !/^(?:[^:]+:)?svg$/.test(root.name)) return null;
  const values = SHAPE.map((name) => valueIn(root, name));
  const shape = SHAPE.map((name, at) => (values[at] === null ? '' : `${name}="${values[at]}"`)).join(' ');
  const bytes = new TextEncoder().encode(`<svg xmlns="${SVG}" ${shape}/>`);
  return { bytes, isSizeless: isSizeless(values[0]!, values[1]!) };
}

/** Null for what is no drawing. */
export async function namedSize(file: Blob): Promise<NamedSize | null> {
  const empty = await emptied(file);
  if (!empty) return null;
  const { naturalWidth, naturalHeight } = await load(empty.bytes);
  return { width: naturalWidth, height: naturalHeight, isSizeless: empty.isSizeless };
}

const valueIn = ({ attributes }: Tag, name: string) =>
  attrOf(attributes, name.toLowerCase())?.replaceAll('"', '&quot;') ?? null;
