/** The formulas of a document, which are written in MathML: what they add to the text, and from what they are drawn. */

import type { Tag } from '../markup.ts';
import { localName } from './package.ts';

export interface Formula {
  /** The place of its last tag. */
  readonly to: number;
  /** The texts as written, without the annotations: they say the same in another language. */
  readonly texts: readonly string[];
  /** The MathML without prefixes, which a page doesn't understand. */
  readonly source: string;
}

/** By the place of the first tag. One that never ends is text like any other. */
export function findFormulas(tags: readonly Tag[]): ReadonlyMap<number, Formula> {
  const formulas = new Map<number, Formula>();
  let from: number | null = null;
  for (const [at, tag] of tags.entries()) {
    if (!tag.name.endsWith('math') || localName(tag) !== 'math' || tag.selfClosing) continue;
    if (!tag.closing) from ??= at;
    else if (from !== null) {
      formulas.set(from, readFormula(tags.slice(from, at + 1), at));
      from = null;
    }
  }
  return formulas;
}

function readFormula([first, ...tags]: readonly Tag[], to: number): Formula {
  const texts: string[] = [];
  let source = tagOf(first!);
  let annotation = '';
  for (const tag of tags) {
    const name = localName(tag);
    if (annotation) {
      if (tag.closing && name === annotation) annotation = '';
      continue;
    }
    texts.push(tag.text);
    source += tag.text;
    if (name.startsWith('annotation') && !tag.closing) annotation = tag.selfClosing ? '' : name;
    else source += tagOf(tag);
  }
  return { to, texts, source };
}

function tagOf(tag: Tag): string {
  return `<${tag.closing ? '/' : ''}${localName(tag)}${tag.attributes}${tag.selfClosing ? '/' : ''}>`;
}
