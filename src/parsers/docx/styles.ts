/** What the styles of a Word document say of its text. */

import { attrOf, readTags } from '../markup.ts';

export interface DocxStyle {
  /** The level of a heading, 1 to 6; 0 for any other text. */
  readonly level: number;
  readonly isHidden: boolean;
  /** Of the whole document. */
  readonly isTitle: boolean;
}

/** By the ids of the styles. Localised programs number them, but keep the English names of the built-in ones. */
export type DocxStyles = ReadonlyMap<string, DocxStyle>;

export function readStyles(source: string): DocxStyles {
  const read = new Map<string, ReadStyle>();
  let style: ReadStyle = { name: '' };
  for (const { name, closing, attributes } of readTags(source)) {
    if (closing) continue;
    const value = attrOf(attributes, 'w:val') ?? '';
    if (name === 'w:style') {
      style = { name: '' };
      read.set(attrOf(attributes, 'w:styleid') ?? '', style);
    } else if (name === 'w:name') style.name = value;
    else if (name === 'w:basedon') style.parent = value;
    else if (name === 'w:vanish') style.isHidden = isOn(attributes);
  }
  const isHidden = (id: string, depth = 0): boolean => {
    const { isHidden: own, parent } = read.get(id) ?? {};
    return own ?? (parent !== undefined && depth < MOST_PARENTS && isHidden(parent, depth + 1));
  };
  return new Map(
    [...read].map(([id, { name }]) => {
      const level = Number(/^heading ([1-6])$/i.exec(name)?.[1] ?? 0);
      return [id, { level, isHidden: isHidden(id), isTitle: /^title$/i.test(name) }];
    }),
  );
}

interface ReadStyle {
  name: string;
  isHidden?: boolean;
  parent?: string;
}

/** A style may be said to be based on itself. */
const MOST_PARENTS = 20;

/** Whether a property holds that needs no value. */
export const isOn = (attributes: string): boolean =>
  !/^(?:0|false|off)$/i.test(attrOf(attributes, 'w:val') ?? '');
