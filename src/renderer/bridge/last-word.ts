/**
 * Decides about the browser's own answer to an event after every listener of the page, also when one of them keeps
 * the event from going on. The page's code thus sees the event untouched and need not know of the decision.
 */
export function haveLastWord<K extends keyof WindowEventMap>(
  type: K,
  decide: (event: WindowEventMap[K]) => void,
): void {
  const options = { passive: false };
  const watch = (event: WindowEventMap[K]) => {
    for (const stop of ['stopPropagation', 'stopImmediatePropagation'] as const) {
      event[stop] = () => {
        Event.prototype[stop].call(event);
        // Runs when the listener that stopped the event has finished, and before the browser's answer.
        queueMicrotask(() => decide(event));
      };
    }
    // Moves behind the listeners that have come since the last event.
    removeEventListener(type, decide);
    addEventListener(type, decide, options);
  };
  addEventListener(type, watch, { ...options, capture: true });
}

/** Where the browser's answer is wanted: it edits the text. */
export function isEditable(target: EventTarget | null): boolean {
  if (!(target instanceof HTMLElement)) return false;
  return target.isContentEditable || target.matches('input, textarea');
}
