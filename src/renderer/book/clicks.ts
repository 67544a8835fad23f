/**
 * The fog clears under the pointer also during a press. The text is drawn anew then, and the browser sends no click for an
 * element that has gone. Who has pressed a note's number gets its note all the same.
 */

/** A press that moves further is no click. */
export const CLICK_REACH_PX = 4;

export function keepClicks(viewport: HTMLElement): void {
  let press: PointerEvent | null = null;
  viewport.addEventListener('pointerdown', (event) => {
    press = event.button === 0 ? event : null;
  });
  viewport.addEventListener('mouseup', ({ target, button, clientX, clientY, detail }) => {
    if (!press || button !== 0) return;
    const hasGone = press.target instanceof Node && !press.target.isConnected;
    const reach = Math.hypot(clientX - press.clientX, clientY - press.clientY);
    press = null;
    if (!hasGone || reach >= CLICK_REACH_PX) return;
    target!.dispatchEvent(
      new MouseEvent('click', { bubbles: true, cancelable: true, clientX, clientY, detail }),
    );
  });
}
