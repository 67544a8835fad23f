/** An enlarged picture is moved by the hand that holds it: the left button, wherever `isFree` leaves that to it. */

export function moveByDragging(host: HTMLElement, isFree: () => boolean, closed: AbortSignal): void {
  host.addEventListener(
    'pointerdown',
    ({ target, button, pointerId, clientX, clientY }) => {
      // A press on the host itself is meant for its scroll bars; a finger scrolls by itself.
      if (target === host || button !== 0 || !isFree()) return;
      const { scrollLeft, scrollTop } = host;
      const held = new AbortController();
      const signal = AbortSignal.any([held.signal, closed]);
      const follow = (move: PointerEvent) =>
        host.scrollTo(scrollLeft + clientX - move.clientX, scrollTop + clientY - move.clientY);
      host.setPointerCapture(pointerId);
      host.addEventListener('pointermove', follow, { signal, passive: true });
      host.addEventListener('lostpointercapture', () => held.abort(), { signal });
    },
    { signal: closed },
  );
}
