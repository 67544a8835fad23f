/** Names of files and folders as the page shows them. */

import { element } from '../dom/element.ts';
import { closeCutGap } from '../dom/even-cut.ts';

/** The name of a file or a folder by its path; a root like "/" is its own name. */
export function lastPartOf(path: string): string {
  return path.split(/[\\/]/).at(-1) || path;
}

/** Without the last extension. */
export const stemOf = (name: string): string => name.replace(/(.)\.[^.]*$/, '$1');

/** Characters of the name itself that stay before the extension. */
const KEPT = 4;
const LONGEST_EXTENSION = 8;

/**
 * A name in a place that may be too narrow for it. It gives way in the middle, since its end tells the volume, the date or
 * the kind; the text as a whole stays the name.
 */
export function shortenableName(name: string): HTMLElement {
  const dot = name.lastIndexOf('.');
  const end = dot > 0 && name.length - dot <= LONGEST_EXTENSION ? dot : name.length;
  const cut = end - [...name.slice(0, end)].slice(-KEPT).join('').length;
  const parts = [name.slice(0, cut), name.slice(cut)].map((part) => element('span', {}, part));
  // The two parts would be read as two words.
  const shown = element('span', { className: 'file-name', role: 'img', ariaLabel: name }, ...parts);
  closeCutGap(shown);
  return shown;
}
