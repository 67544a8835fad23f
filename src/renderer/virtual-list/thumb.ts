/**
 * Whether a person drags the thumb of an element's vertical scroll bar. Only then does a scroll position mean a place
 * in the whole text; the wheel, keys and a click beside the thumb move by pixels.
 */

/** Style sheets may give a thumb a least length; a press this near to a short thumb counts as a press on it. */
const LEAST_THUMB_PX = 64;

export interface ThumbWatch {
  readonly held: boolean;
  dispose(): void;
}

export function watchThumb(host: HTMLElement, onRelease: () => void): ThumbWatch {
  let held = false;
  const listening = new AbortController();
  const { signal } = listening;

  function release(): void {
    if (!held) return;
    held = false;
    onRelease();
  }

  host.addEventListener(
    'pointerdown',
    (event) => {
      held = event.target === host && isOnThumb(host, event);
    },
    { signal, passive: true },
  );
  // A release outside the window may send nothing: the next move without a button tells as well.
  window.addEventListener('pointerup', release, { signal, passive: true });
  window.addEventListener('pointermove', (event) => event.buttons === 0 && release(), {
    signal,
    passive: true,
  });
  return {
    get held() {
      return held;
    },
    dispose: () => listening.abort(),
  };
}

function isOnThumb(host: HTMLElement, press: PointerEvent): boolean {
  const box = host.getBoundingClientRect();
  if (press.clientX < box.left + host.clientLeft + host.clientWidth) return false;
  const track = host.clientHeight;
  const length = Math.max(LEAST_THUMB_PX, (track * track) / host.scrollHeight);
  const progress = host.scrollTop / Math.max(1, host.scrollHeight - track);
  const top = box.top + host.clientTop + progress * Math.max(0, track - length);
  return press.clientY >= top && press.clientY <= top + length;
}
