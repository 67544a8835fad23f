/** Which entries of a folder are pictures, in the order of its listing, and which of them is the open one. */

import { DOMAIN, domainOf } from '../text/domains.ts';

export interface ImageSequence {
  /** As the listing writes them. */
  readonly names: readonly string[];
  /** The place of the current picture, −1 when it is none of them. */
  readonly index: number;
}

export function imageSequence(
  entries: readonly { readonly name: string; readonly type: string }[],
  currentName = '',
): ImageSequence {
  const names = entries
    .filter(({ name, type }) => type === 'file' && domainOf(name) === DOMAIN.IMAGE)
    .map(({ name }) => name);
  const current = currentName.toLowerCase();
  return { names, index: current ? names.findIndex((name) => name.toLowerCase() === current) : -1 };
}
