/**
 * The keys that size all letters. Where the largest text ends the browser's zoom goes on, menus and panels included; it is
 * taken back before the text gets smaller. All windows share both.
 */

import type { KoviReader } from '../../../bridge/api.ts';
import type { Preferences } from '../preferences.ts';
import { ctrl, type KeyRow } from './press.ts';

export function letterKeys(
  { stepSize, isLargest }: Pick<Preferences, 'stepSize' | 'isLargest'>,
  { window: { zoom } }: Pick<KoviReader, 'window'>,
): readonly KeyRow[] {
  let isZoomed = false;
  let ratio = 0;

  /** A zoom changes the ratio, and so does another screen. */
  async function look(): Promise<void> {
    if (devicePixelRatio === ratio) return;
    ratio = devicePixelRatio;
    isZoomed = (await zoom()) > 1;
  }
  void look();
  addEventListener('resize', () => void look());

  return [
    { meant: ctrl('=', '+'), possible: () => !isLargest(), act: () => stepSize(1) },
    { meant: ctrl('-', '_'), possible: () => !isZoomed, act: () => stepSize(-1) },
    { meant: ctrl('=', '+', '-', '_'), isBrowsers: true, act() {} },
    { meant: ctrl('0'), isBrowsers: true, act: () => stepSize(0) },
  ];
}
