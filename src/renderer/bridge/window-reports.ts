/** Tells the main process what only the page notices of its window. The first report begins the load. */
import type { ToMain } from '../../bridge/wire/messages.ts';

export function reportWindow(send: (message: ToMain) => void): void {
  send({ is: 'hello', focused: document.hasFocus() });
  // A frame's callbacks run before it is painted, tasks after it.
  requestAnimationFrame(() => setTimeout(() => send({ is: 'first-frame' })));
  const changed = () => send({ is: 'window-changed' });
  addEventListener('resize', changed);
  document.addEventListener('visibilitychange', changed);
  addEventListener('focus', () => send({ is: 'focus', focused: true }));
  addEventListener('blur', () => send({ is: 'focus', focused: false }));
}
