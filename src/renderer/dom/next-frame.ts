const LONGEST_FRAME_MS = 500;

/** What is on the screen has been laid out and painted. A window that nobody sees paints nothing. */
export function nextFrame(): Promise<void> {
  return new Promise((resolve) => {
    requestAnimationFrame(() => setTimeout(resolve));
    setTimeout(resolve, LONGEST_FRAME_MS);
  });
}
