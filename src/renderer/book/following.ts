/**
 * Behind the last words on pages that are laid out together stands a link to the next ones, for who is read to: a screen
 * reader finds nothing else, and turns no page.
 */

import { element } from '../dom/element.ts';
import { titleToShow } from './contents.ts';
import type { ReaderView } from './reader-view.ts';

/** Answers what is to be called when something else is on the page. */
export function wireFollowing(reader: ReaderView): () => void {
  const link = element('button', { type: 'button', className: 'heard-only', role: 'link', tabIndex: -1 });
  reader.content.after(link);
  link.addEventListener('click', () => {
    const { following } = reader;
    if (following) reader.reveal({ ...following, offset: 0 });
    // What is read next begins there.
    reader.viewport.focus({ preventScroll: true });
  });
  return () => {
    const { following } = reader;
    const next = following && reader.doc?.chapters[following.chapter];
    const isAnother = following?.paragraph === 0 && !next?.continues;
    link.hidden = !following;
    link.textContent = isAnother && next?.title ? `下一章：${titleToShow(next)}` : '接着读';
  };
}
