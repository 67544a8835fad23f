/**
 * Copies text that has yet to be read, called in the copy's own event. The browser gets the promise: by the time the text is
 * at hand the person may be in another window, and a page that has lost the focus can't write to the clipboard. What is
 * copied here meanwhile stays on it.
 */
export async function copyLater(text: Promise<string>): Promise<void> {
  const next = new AbortController();
  document.addEventListener('copy', () => next.abort(), { once: true });
  const written = text.then((read) => {
    next.signal.throwIfAborted();
    return new Blob([read], { type: 'text/plain' });
  });
  try {
    const writing = navigator.clipboard.write([new ClipboardItem({ 'text/plain': written })]);
    // Of a text that couldn't be read, the browser tells only that there is none.
    await Promise.all([text, writing]);
  } catch (error) {
    if (!next.signal.aborted) throw error;
  }
}
