/** Names of files and folders as the page shows them. */

import { element } from '../dom/element.ts';
import { closeCutGap } from '../dom/even-cut.ts';

/** The name of a file or a folder by its path; a root like "/" is its own name. */
export function lastPartOf(path: string): string {
  return path.split(/[\\/]/).at(-1) || path;
}

/** The name without its last extension. */
export const stemOf = (name: string): string => name.replace(/(.)\.[^.]*$/, '$1');

/** Characters of the name itself that stay before the extension. */
const KEPT = 4;
const LONGEST_EXTENSION = 8;

const characters = new Intl.Segmenter();
/** Letters that join or run from right to left can't be set in two parts. What stands behind the last of them can. */
const BEHIND_JOINED = /[^\p{scx=Arab}\p{scx=Hebr}\p{scx=Syrc}\p{scx=Thaa}\p{scx=Nkoo}\p{scx=Mong}]*$/u;

/**
 * A name in a place that may be too narrow for it. It gives way in the middle, since its end tells the volume, the date or
 * the kind; the text as a whole stays the name.
 */
export function shortenableName(name: string): HTMLElement {
  const dot = name.lastIndexOf('.');
  const end = dot > 0 && name.length - dot <= LONGEST_EXTENSION ? dot : name.length;
  const last = Array.from(characters.segment(name.slice(0, end)), ({ segment }) => segment).slice(-KEPT);
  const cut = end - BEHIND_JOINED.exec(last.join(''))![0].length;
  const parts = [name.slice(0, cut), name.slice(cut)].map((part) => element('span', {}, part));
  // The two parts would be read as two words.
  const look = { className: 'file-name', role: 'img', ariaLabel: name, dir: 'auto' };
  const shown = element('span', look, ...parts);
  closeCutGap(shown);
  return shown;
}
