/**
 * The right-button hold that turns clearing into covering. A press shorter than the hold does nothing at all and
 * leaves the click to whatever else wants it. Touches no element.
 */

/** How long the right button is held before a press covers instead of being a click. */
const COVER_HOLD_MS = 320;

export interface FogCoverOptions {
  readonly holdMs?: number;
  /** True on entering cover mode, false on leaving it: once each for a press that covers. */
  readonly onChange?: (covering: boolean) => void;
  readonly now?: () => number;
  /** Starts a one-shot timer and returns what cancels it. */
  readonly startTimer?: (run: () => void, ms: number) => () => void;
}

export interface FogCoverGesture {
  /** The right button is down. */
  readonly armed: boolean;
  readonly covering: boolean;
  begin(): void;
  /** For every pointer move: a timer held up by a busy page must not keep a held button from covering. */
  progress(): boolean;
  end(): void;
}

const pageTimer = (run: () => void, ms: number) => {
  const timer = setTimeout(run, ms);
  return () => clearTimeout(timer);
};

export function createFogCoverGesture({
  holdMs = COVER_HOLD_MS,
  onChange = () => {},
  now = () => performance.now(),
  startTimer = pageTimer,
}: FogCoverOptions = {}): FogCoverGesture {
  let armed = false;
  let covering = false;
  let startedAt = 0;
  let cancelTimer = () => {};

  function enter(): void {
    cancelTimer();
    if (!armed || covering) return;
    covering = true;
    onChange(true);
  }

  function end(): void {
    const covered = covering;
    cancelTimer();
    armed = covering = false;
    if (covered) onChange(false);
  }

  return {
    get armed() {
      return armed;
    },
    get covering() {
      return covering;
    },
    begin() {
      cancelTimer();
      armed = true;
      startedAt = now();
      cancelTimer = startTimer(enter, Math.max(0, holdMs));
    },
    progress() {
      if (armed && now() - startedAt >= holdMs) enter();
      return covering;
    },
    end,
  };
}
