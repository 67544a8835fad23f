/**
 * When something is saved that a reader changes all the time, such as his place: a moment after the change, and after a longer
 * one where saves take long. So they never take more than a share of the time, whatever else is kept in the same file.
 */

const SHORTEST_PAUSE_MS = 800;
/** What a killed process may lose. */
const LONGEST_PAUSE_MS = 10_000;
/** The shortest pause after a save, as a multiple of the time that it took. */
const PAUSE_SHARE = 4;

export class SavePace {
  /** Answers null when there is nothing to save; never fails. */
  readonly #save: () => Promise<unknown> | null;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #pauseMs = SHORTEST_PAUSE_MS;
  /** The save under way. */
  #current: Promise<unknown> | null = null;
  /** Something has changed since it began. */
  #isBehind = false;

  constructor(save: () => Promise<unknown> | null) {
    this.#save = save;
  }

  /** There is something new to be saved. */
  changed(): void {
    if (this.#current) this.#isBehind = true;
    else this.#timer ??= setTimeout(() => this.flush(), this.#pauseMs);
  }

  /** Saves at once what is not saved. For when its reader leaves. */
  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const started = performance.now();
    const saving = this.#save();
    if (!saving) return;
    this.#current = saving;
    this.#isBehind = false;
    void saving.then(() => {
      if (this.#current !== saving) return;
      this.#current = null;
      const pause = PAUSE_SHARE * (performance.now() - started);
      this.#pauseMs = Math.min(LONGEST_PAUSE_MS, Math.max(SHORTEST_PAUSE_MS, pause));
      if (this.#isBehind) this.changed();
    });
  }
}
