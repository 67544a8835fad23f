/**
 * The canvases that pages are drawn on. One that a page has left serves the next page of its size: making new ones takes
 * longer than drawing on them.
 */

import { element } from '../dom/element.ts';

export interface Canvases {
  take(width: number, height: number): HTMLCanvasElement;
  giveBack(canvas: HTMLCanvasElement): void;
  /** Frees the memory at once: the browser would keep it for a while. */
  clear(): void;
}

const MOST_SPARE = 2;

export function createCanvases(): Canvases {
  let spare: HTMLCanvasElement[] = [];

  function keep(wanted: (canvas: HTMLCanvasElement) => boolean): void {
    for (const canvas of spare) if (!wanted(canvas)) canvas.width = canvas.height = 0;
    spare = spare.filter(wanted);
  }

  return {
    take(width, height) {
      keep((canvas) => canvas.width === width && canvas.height === height);
      return spare.pop() ?? element('canvas', { className: 'pdf-page', width, height });
    },
    giveBack(canvas) {
      spare.push(canvas);
      if (spare.length > MOST_SPARE) keep((other) => other !== spare[0]);
    },
    clear: () => keep(() => false),
  };
}
