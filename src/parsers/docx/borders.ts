/** The lines that a Word table has around its cells, or that a style gives to tables. */

import { attrOf, type Tag } from '../markup.ts';

/** By the names of their sides: whether there is one, where anything is said of it. */
export type Lines = Readonly<Record<string, boolean>>;

const GROUPS: ReadonlySet<string> = new Set(['w:tblborders', 'w:tcborders']);

/** What stands there holds for a part of the table, such as a row: it takes no line away from the others. */
const PARTS: ReadonlySet<string> = new Set(['w:tblstylepr', 'w:tblprex', 'w:tcpr']);

export class Borders {
  readonly #lines: Record<string, boolean> = {};
  #isInBorders = false;
  #isOfPart = false;

  get all(): Lines {
    return this.#lines;
  }

  take({ name, closing, selfClosing, attributes }: Tag): void {
    const begins = !closing && !selfClosing;
    if (GROUPS.has(name)) this.#isInBorders = begins;
    else if (PARTS.has(name)) this.#isOfPart = begins;
    else if (this.#isInBorders && !closing) {
      const isLine = !/^(?:none|nil)?$/.test(attrOf(attributes, 'w:val') ?? '');
      if (isLine || !this.#isOfPart) this.#lines[name] = isLine;
    }
  }
}
