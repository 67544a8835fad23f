/** How long a person waits for what a key does. */

import type { Page } from 'playwright-core';

declare global {
  interface Window {
    painted: Promise<number>;
  }
}

/** The median of many presses, each after some preparation, to the end of the next frame, in ms. */
export async function pressToPaintMs(
  page: Page,
  key: string,
  presses: number,
  prepare: () => Promise<unknown>,
): Promise<number> {
  const times: number[] = [];
  for (let press = 0; press < presses; press++) {
    await prepare();
    await page.evaluate(() => {
      window.painted = new Promise((resolve) => {
        const onKey = ({ timeStamp }: KeyboardEvent) =>
          requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - timeStamp)));
        addEventListener('keydown', onKey, { once: true, capture: true });
      });
    });
    await page.keyboard.press(key);
    times.push(await page.evaluate(() => window.painted));
  }
  return times.sort((a, b) => a - b)[presses >> 1]!;
}
