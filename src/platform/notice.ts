/** A notice that others listen to: the sender keeps `send`, everybody else gets `listen`. */
import type { Listen } from './types.ts';

export interface Notice<T> {
  readonly listen: Listen<T>;
  /** Calls the listeners in the order they came. */
  send(notice: T): void;
}

export function createNotice<T>(): Notice<T> {
  const listeners = new Set<{ readonly call: (notice: T) => void }>();
  return {
    listen(call) {
      const entry = { call };
      listeners.add(entry);
      return () => listeners.delete(entry);
    },
    send(notice) {
      for (const { call } of [...listeners]) call(notice);
    },
  };
}
