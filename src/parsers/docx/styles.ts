/** What the styles of a Word document say of its text. */

import { attrOf, readTags } from '../markup.ts';
import { Borders, type Lines } from './borders.ts';

export interface DocxStyle {
  /** The level of a heading, 1 to 6; 0 for any other text. */
  readonly level: number;
  /** Of the whole document. */
  readonly isTitle: boolean;
  /** The properties that hold for its text. */
  readonly switches: Readonly<Switches>;
  /** Those around the cells of a table that has this style. */
  readonly lines: Lines;
}

/**
 * A property of text that is on or off, by its element. Two strokes are another property than one. `w:numId` is the list in
 * which Word counts a paragraph, and 0 is none.
 */
const SWITCHES = ['w:vanish', 'w:strike', 'w:dstrike', 'w:numid'] as const;
export type Switch = (typeof SWITCHES)[number];
/** Those that are said; another style, or none, tells of the others. */
export type Switches = Partial<Record<Switch, boolean>>;

export function takeSwitch(switches: Switches, name: string, attributes: string): void {
  const found = SWITCHES.find((each) => each === name);
  if (found) switches[found] = isOn(attributes);
}

/** By the ids of the styles. Localised programs number them, but keep the English names of the built-in ones. */
export type DocxStyles = ReadonlyMap<string, DocxStyle>;

export function readStyles(source: string): DocxStyles {
  const read = new Map<string, ReadStyle>();
  let style = newStyle();
  for (const tag of readTags(source)) {
    const { name, closing, attributes } = tag;
    style.lines.take(tag);
    if (closing) continue;
    const value = attrOf(attributes, 'w:val') ?? '';
    if (name === 'w:style') {
      style = newStyle();
      read.set(attrOf(attributes, 'w:styleid') ?? '', style);
    } else if (name === 'w:name') style.name = value;
    else if (name === 'w:basedon') style.parent = value;
    else takeSwitch(style.switches, name, attributes);
  }
  return new Map(
    Array.from(read, ([id, { name }]): [string, DocxStyle] => {
      const family = familyOf(id, read);
      const level = Number(/^heading ([1-6])$/i.exec(name)?.[1] ?? 0);
      const switches: Switches = Object.assign({}, ...family.map((each) => each.switches));
      const lines: Lines = Object.assign({}, ...family.map((each) => each.lines.all));
      return [id, { level, isTitle: /^title$/i.test(name), switches, lines }];
    }),
  );
}

/** What a style is based on, and behind that the style, which has the last word. */
function familyOf(id: string, all: ReadonlyMap<string, ReadStyle>, depth = 0): readonly ReadStyle[] {
  const style = all.get(id);
  if (!style || depth > MOST_PARENTS) return [];
  return [...(style.parent === undefined ? [] : familyOf(style.parent, all, depth + 1)), style];
}

interface ReadStyle {
  name: string;
  readonly switches: Switches;
  readonly lines: Borders;
  parent?: string;
}

const newStyle = (): ReadStyle => ({ name: '', switches: {}, lines: new Borders() });

/** A style may be said to be based on itself. */
const MOST_PARENTS = 20;

/** Whether a property holds that needs no value. */
export const isOn = (attributes: string): boolean =>
  !/^(?:0|false|off)$/i.test(attrOf(attributes, 'w:val') ?? '');
