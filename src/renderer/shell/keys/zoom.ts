/** The keys that size what a view shows, the same for every file that can be sized. */

import type { Zoom } from '../open-file.ts';
import { ctrl, type KeyRow } from './press.ts';

export function zoomKeys(zoom: () => Zoom | undefined): readonly KeyRow[] {
  return [
    { meant: ctrl('=', '+'), act: () => void zoom()?.zoomIn() },
    { meant: ctrl('-', '_'), act: () => void zoom()?.zoomOut() },
    { meant: ctrl('0'), act: () => void zoom()?.fitWidth() },
  ];
}
