/** What PDF files and pictures have in common as files of the window. */

import { mayFail } from '../../core/app/faults.ts';
import { valueLabel } from '../../core/view/option-rules.ts';
import type { FoggedPicturesContext } from '../fog/fogged-pictures.ts';
import type { FilePage } from './file-page.ts';
import type { Zoom } from './open-file.ts';

const LONGEST_WAIT_MS = 500;

/**
 * Waits for a first picture, so that the file comes with it. Not for long: one that takes its time follows later, and in
 * a window that nobody sees nothing is drawn at all.
 */
export async function waitForPicture(drawn: Promise<unknown>): Promise<void> {
  await Promise.race([drawn.catch(mayFail), new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT_MS))]);
}

export function fogContext(page: FilePage): Pick<FoggedPicturesContext, 'store' | 'onFogRadius'> {
  return {
    store: page.koviReader.project,
    onFogRadius(value) {
      page.options.follow();
      page.showStatus(`揭示范围：${valueLabel('fogRadius', value)}`);
    },
  };
}

/** A view's own steps, as the panels know them. */
export function zoomOf(
  view: Pick<Zoom, 'zoomIn' | 'zoomOut'> & { readonly zoom: number; readonly resetZoom: Zoom['fitWidth'] },
): Zoom {
  return {
    get factor() {
      return view.zoom;
    },
    zoomIn: view.zoomIn,
    zoomOut: view.zoomOut,
    fitWidth: view.resetZoom,
  };
}
