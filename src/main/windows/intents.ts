/**
 * What each window shows first. The page asks for it after every load, so nothing is lost while it loads and a reload
 * shows the same again. Once taken, it no longer tells what the window shows now.
 */
import type { WindowIntent } from '../../bridge/families/app.ts';
import type { WindowId } from '../../platform/types.ts';

export interface Intents {
  set(window: WindowId, intent: WindowIntent): void;
  /** What the window was made for. */
  of(window: WindowId): WindowIntent | null;
  /** The same, for its page. */
  take(window: WindowId): WindowIntent | null;
  /** What the window is about to show; null once its page has taken it. */
  unclaimed(window: WindowId): WindowIntent | null;
  forget(window: WindowId): void;
}

export function createIntents(): Intents {
  const pendingIntents = new Map<WindowId, WindowIntent>();
  const intentClaimed = new Set<WindowId>();
  const of = (window: WindowId) => pendingIntents.get(window) ?? null;
  return {
    set: (window, intent) => void pendingIntents.set(window, intent),
    of,
    take(window) {
      if (pendingIntents.has(window)) intentClaimed.add(window);
      return of(window);
    },
    unclaimed: (window) => (intentClaimed.has(window) ? null : of(window)),
    forget(window) {
      pendingIntents.delete(window);
      intentClaimed.delete(window);
    },
  };
}
