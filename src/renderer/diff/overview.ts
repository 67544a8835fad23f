/** Where in the whole comparison the changes are: marks on the track of the scroll bar, which leads to them. */

import type { DiffHunk } from '../../bridge/families/diff.ts';
import type { ShownRows } from './shown-rows.ts';

export interface Overview {
  readonly element: SVGSVGElement;
  show(changes: readonly DiffHunk[], shown: ShownRows): void;
}

const SVG = 'http://www.w3.org/2000/svg';
/** More marks than a screen has lines can't be told apart. */
const MOST_MARKS = 2_000;

export function createOverview(): Overview {
  const element = document.createElementNS(SVG, 'svg');
  const marks = document.createElementNS(SVG, 'path');
  element.id = 'diff-overview';
  element.ariaHidden = 'true';
  element.setAttribute('preserveAspectRatio', 'none');
  element.append(marks);
  return {
    element,
    show(changes, shown) {
      const least = shown.total / MOST_MARKS;
      const drawn: [from: number, to: number][] = [];
      for (const [first, last] of changes) {
        const from = shown.find(first);
        if (from === null) continue;
        const to = from + last - first + 1;
        const before = drawn.at(-1);
        if (before && from - before[1] < least) before[1] = to;
        else drawn.push([from, to]);
      }
      element.style.setProperty('--diff-rows', String(shown.total));
      element.setAttribute('viewBox', `0 0 1 ${Math.max(1, shown.total)}`);
      marks.setAttribute('d', drawn.map(([from, to]) => `M0 ${from}H1V${to}H0Z`).join(''));
    },
  };
}
