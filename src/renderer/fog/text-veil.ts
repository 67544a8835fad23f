// Draws a fogged text: clear runs as the view draws them, the rest as transparent letters with a blurred shadow.
// The looks stand in fog.css and change neither font nor line height, so fog on or off moves no text.

import type { FogSegment } from '../../core/fog/segments.ts';
import { element } from '../dom/element.ts';

const VEIL_CLASS = { half: 'fog-half', veil: 'fog-veil' } as const;

/** `appendClear` draws a clear run, with the search marks and whatever else the view puts on plain text. */
export function appendFogged(
  parent: Node,
  text: string,
  segments: readonly FogSegment[],
  appendClear: (parent: Node, run: string, from: number) => void = (to, run) => to.appendChild(new Text(run)),
): void {
  if (segments.length === 0) parent.appendChild(new Text(text));
  for (const { kind, from, to } of segments) {
    const run = text.slice(from, to);
    if (kind === 'clear') {
      appendClear(parent, run, from);
      continue;
    }
    parent.appendChild(element('span', { className: VEIL_CLASS[kind] }, run));
  }
}
