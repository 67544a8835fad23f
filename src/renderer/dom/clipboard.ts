/** Fills the clipboard. What a person copies or cuts last stays on it, however long an earlier copy takes. */

/** Ends the copy of which the text has yet to be read. */
let overtaken = new AbortController();

function overtake(): AbortSignal {
  overtaken.abort();
  overtaken = new AbortController();
  return overtaken.signal;
}

/** For a button: what a key copies, its event takes. */
export function copyText(text: string): Promise<void> {
  overtake();
  return navigator.clipboard.writeText(text);
}

/**
 * Copies text that has yet to be read, called in the copy's own event. The browser gets the promise: by the time the text is
 * at hand the person may be in another window, and a page that has lost the focus can't write to the clipboard.
 */
export async function copyLater(text: Promise<string>): Promise<void> {
  const signal = overtake();
  // The keys take nothing where nothing is selected, and cut nothing that is only read.
  const onTaken = (event: Event) => {
    if (event.defaultPrevented || document.queryCommandEnabled(event.type)) overtake();
  };
  for (const type of ['copy', 'cut']) document.addEventListener(type, onTaken, { signal });
  const written = text.then((read) => {
    signal.throwIfAborted();
    return new Blob([read], { type: 'text/plain' });
  });
  try {
    const writing = navigator.clipboard.write([new ClipboardItem({ 'text/plain': written })]);
    // Of a text that couldn't be read, the browser tells only that there is none.
    await Promise.all([text, writing]);
  } catch (error) {
    if (!signal.aborted) throw error;
  }
}
