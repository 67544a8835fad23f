/** Work that waits for the main process or for a worker, of which only the newest counts. A later start ends it. */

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

/** `subject`: what the work is about, such as the rows on the screen. A turn is over as soon as that is something else. */
export function createTurns(subject: () => object): Turns {
  let newest = new AbortController();
  const end = () => newest.abort();
  return {
    end,
    begin() {
      end();
      const work = new AbortController();
      newest = work;
      const begunFor = subject();
      const { signal } = work;
      const isOver = () => {
        if (subject() !== begunFor) work.abort();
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
