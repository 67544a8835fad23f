/** The parts of a document that the book marks as hidden. Their text has its place in the book, and nobody sees it. */

import { firstWhere } from '../../core/book/first-where.ts';
import type { Tag } from '../markup.ts';

/** From the tag with which it begins to the one that ends it. */
interface Part {
  readonly from: number;
  readonly to: number;
}

const QUOTED = /"[^"]*"|'[^']*'/g;
const HIDDEN = /(?:^|\s)hidden(?=[\s=]|$)/i;

function isMarked({ closing, attributes }: Tag): boolean {
  return !closing && HIDDEN.test(attributes) && HIDDEN.test(attributes.replace(QUOTED, ''));
}

export class HiddenParts {
  readonly #parts: readonly Part[];

  constructor(tags: readonly Tag[]) {
    this.#parts = hiddenParts(tags);
  }

  /** Whether the text before this tag is hidden. */
  hasTextBefore(at: number): boolean {
    return (this.#partTo(at)?.from ?? at) < at;
  }

  has(at: number): boolean {
    return (this.#partTo(at)?.from ?? at + 1) <= at;
  }

  /** The first part that ends here or later. */
  #partTo(at: number): Part | undefined {
    const parts = this.#parts;
    return parts[firstWhere(parts.length, (index) => parts[index]!.to >= at)];
  }
}

/** In their order; none stands within another. What never ends is shown: the book may have forgotten to end it. */
function hiddenParts(tags: readonly Tag[]): readonly Part[] {
  const open = new Map<string, number[]>();
  const parts: Part[] = [];
  for (const [at, tag] of tags.entries()) {
    const { name, closing, selfClosing } = tag;
    if (selfClosing) {
      if (isMarked(tag)) parts.push({ from: at, to: at });
    } else if (!closing) {
      const begun = open.get(name);
      if (begun) begun.push(at);
      else open.set(name, [at]);
    } else {
      const from = open.get(name)?.pop();
      if (from !== undefined && isMarked(tags[from]!)) parts.push({ from, to: at });
    }
  }
  let end = -1;
  return parts
    .sort((one, other) => one.from - other.from)
    .filter(({ from, to }) => {
      if (from <= end) return false;
      end = to;
      return true;
    });
}
