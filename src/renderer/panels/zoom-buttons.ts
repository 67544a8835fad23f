/** Three buttons: smaller, back to the width of the page, larger. How much a step is, each view decides. */

import { element } from '../dom/element.ts';
import { joinTabStops, setTabStop } from '../dom/tab-stop.ts';
import type { Zoom } from '../shell/open-file.ts';

export interface ZoomButtons {
  readonly element: HTMLElement;
  /** Puts the size into words, where there is no other place for it. */
  show(factor: number): void;
}

/** `done` comes when a step has ended, also when it failed. */
export function createZoomButtons(zoom: () => Zoom | undefined, done: () => void): ZoomButtons {
  const button = (textContent: string, title: string, step: 'zoomOut' | 'fitWidth' | 'zoomIn') => {
    const made = element('button', { type: 'button', textContent, title });
    made.addEventListener('click', async () => {
      try {
        await zoom()?.[step]();
      } finally {
        done();
      }
    });
    return made;
  };
  const fit = button('适配宽度', '回到适配宽度', 'fitWidth');
  const group = element(
    'div',
    { className: 'choice', role: 'group', ariaLabel: '页面大小' },
    button('−', '缩小', 'zoomOut'),
    fit,
    button('＋', '放大', 'zoomIn'),
  );
  joinTabStops(group);
  setTabStop(group, null);
  return {
    element: group,
    show(factor) {
      fit.textContent = factor === 1 ? '适配宽度' : `${Math.round(factor * 100)}%`;
    },
  };
}
