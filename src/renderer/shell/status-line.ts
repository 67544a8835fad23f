/**
 * The words at the lower left edge of the window: what was done last, and otherwise what the open file says of itself with
 * `describeFile`.
 */

export interface StatusLine {
  /** A sentence that goes after some seconds. */
  showStatus(text: string): void;
  /** One that stays until the next: a failure, or work that goes on. */
  keepStatus(text: string): void;
  /** What stands there while nothing is said. */
  describeFile(text: string): void;
}

const SHOWN_MS = 6000;

export function createStatusLine(line: { textContent: string | null }): StatusLine {
  let ofFile = '';
  let isSaying = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** Without words, the file's come back. */
  function say(text: string): void {
    clearTimeout(timer);
    isSaying = text !== '';
    line.textContent = text || ofFile;
  }

  return {
    showStatus(text) {
      say(text);
      timer = setTimeout(say, SHOWN_MS, '');
    },
    keepStatus: say,
    describeFile(text) {
      ofFile = text;
      if (!isSaying) line.textContent = text;
    },
  };
}

/** A sentence that the line has no room for can be read to its end under the pointer. */
export function showWholeUnderPointer(line: HTMLElement): void {
  let shown = '';
  line.addEventListener('pointerenter', () => {
    if (line.title !== shown) return;
    shown = line.scrollWidth > line.clientWidth ? line.textContent : '';
    line.title = shown;
  });
}
