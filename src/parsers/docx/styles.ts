/** What the styles of a Word document say of its text. */

import { attrOf, readTags } from '../markup.ts';

export interface DocxStyle {
  /** The level of a heading, 1 to 6; 0 for any other text. */
  readonly level: number;
  /** Of the whole document. */
  readonly isTitle: boolean;
  /** The properties that hold for its text. */
  readonly switches: Readonly<Record<Switch, boolean>>;
}

/** A property of text that is on or off, by its element. Two strokes are another property than one. */
const SWITCHES = ['w:vanish', 'w:strike', 'w:dstrike'] as const;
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
  for (const { name, closing, attributes } of readTags(source)) {
    if (closing) continue;
    const value = attrOf(attributes, 'w:val') ?? '';
    if (name === 'w:style') {
      style = newStyle();
      read.set(attrOf(attributes, 'w:styleid') ?? '', style);
    } else if (name === 'w:name') style.name = value;
    else if (name === 'w:basedon') style.parent = value;
    else takeSwitch(style.switches, name, attributes);
  }
  const isOnIn = (id: string, name: Switch, depth = 0): boolean => {
    const { switches, parent } = read.get(id) ?? {};
    const isInherited = () => parent !== undefined && depth < MOST_PARENTS && isOnIn(parent, name, depth + 1);
    return switches?.[name] ?? isInherited();
  };
  return new Map(
    [...read].map(([id, { name }]) => {
      const level = Number(/^heading ([1-6])$/i.exec(name)?.[1] ?? 0);
      const switches = Object.fromEntries(SWITCHES.map((name) => [name, isOnIn(id, name)]));
      return [id, { level, isTitle: /^title$/i.test(name), switches: switches as Record<Switch, boolean> }];
    }),
  );
}

interface ReadStyle {
  name: string;
  readonly switches: Switches;
  parent?: string;
}

const newStyle = (): ReadStyle => ({ name: '', switches: {} });

/** A style may be said to be based on itself. */
const MOST_PARENTS = 20;

/** Whether a property holds that needs no value. */
export const isOn = (attributes: string): boolean =>
  !/^(?:0|false|off)$/i.test(attrOf(attributes, 'w:val') ?? '');
