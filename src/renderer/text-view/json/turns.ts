/**
 * Work that waits for the main process or for a worker, of which only the newest counts. A later start ends it, and so
 * does everything after which the text view shows other lines.
 */

import type { TextState } from '../state.ts';

export interface Turn {
  /** For work done elsewhere, which then stops as well. */
  readonly signal: AbortSignal;
  isOver(): boolean;
  /** To be called after every wait: throws when the turn is over. */
  check(): void;
}

export interface Turns {
  begin(): Turn;
  end(): void;
}

export function createTurns(state: TextState): Turns {
  let newest = new AbortController();
  const end = () => newest.abort();
  return {
    end,
    begin() {
      end();
      const work = new AbortController();
      newest = work;
      const { generation } = state;
      const { signal } = work;
      const isOver = () => {
        if (state.generation !== generation) work.abort();
        return signal.aborted;
      };
      return {
        signal,
        isOver,
        check() {
          if (isOver()) throw signal.reason;
        },
      };
    },
  };
}
