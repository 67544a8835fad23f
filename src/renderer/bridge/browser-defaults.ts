/**
 * No page opens or leaves a window by itself: a link followed and `window.open` become a request to the main process,
 * `window.close` too, and nothing dropped or chosen from the browser's own menu replaces the page.
 */
import type { ToMain } from '../../bridge/wire/messages.ts';
import { haveLastWord, isEditable } from './last-word.ts';

export function keepWindowsToOurselves(send: (message: ToMain) => void): void {
  const follow = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (event.defaultPrevented || !link?.href || event.button === 2) return;
    if (isInThisPage(link) && event.button === 0) return;
    event.preventDefault();
    send({ is: 'open', url: link.href });
  };
  haveLastWord('click', follow);
  haveLastWord('auxclick', follow);

  window.open = (url = '') => {
    send({ is: 'open', url: new URL(url, location.href).href });
    return null;
  };
  // The browser refuses a page's own close once it has followed a link within itself.
  window.close = () => send({ is: 'close' });

  const refuse = (event: Event) => {
    if (!isEditable(event.target)) event.preventDefault();
  };
  haveLastWord('contextmenu', refuse);
  haveLastWord('drop', refuse);
  haveLastWord('dragover', (event) => {
    if (event.defaultPrevented || isEditable(event.target)) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  });
}

function isInThisPage({ href, hash }: HTMLAnchorElement): boolean {
  return hash !== '' && href.split('#')[0] === location.href.split('#')[0];
}
